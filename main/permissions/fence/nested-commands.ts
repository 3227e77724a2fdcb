import { executableName, getNestedShellText } from '../shell/executables'
import { quoteShellArgument } from '../shell/quote'
import type { PlacedCommand } from './placed-commands'

/** Programs that hand an argument with blanks to a shell, as it stands or behind "name=". */
const TEXT_RUNNERS = new Set(
  ['alias', 'flock', 'npx', 'parallel', 'rsync', 'screen', 'script'].concat(['ssh', 'tar', 'tmux', 'trap', 'watch']),
)
const BEFORE_TEXT = /^(?:-S|(?:-{0,2}[\w.-]+=)+!?)/

/** The texts among a command's words that a shell will read again. */
export function findNestedCommands({ texts, executableIndex }: PlacedCommand): string[] {
  const name = executableName(texts[executableIndex] ?? '')
  if (name === 'find') return executedByFind(texts.slice(executableIndex + 1))
  const nested = getNestedShellText(texts, executableIndex)
  const handedOn = texts.filter((text, index) => {
    if (!/\s/.test(text)) return false
    if (index < executableIndex) return /^(?:-S|--split-string)/.test(text) || /^-S$/.test(texts[index - 1] ?? '')
    return TEXT_RUNNERS.has(name) || (name === 'git' && texts[index - 1] === '-c')
  })
  return [...(nested ? [nested] : []), ...new Set(handedOn.flatMap(text => [text, text.replace(BEFORE_TEXT, '')]))]
}

/** The command that "find" runs, with the folders in which it looks in the place of what it finds. */
function executedByFind(args: readonly string[]): string[] {
  const at = args.findIndex(arg => /^-(?:exec|execdir|ok|okdir)$/.test(arg))
  if (at === -1) return []
  const starts = args.slice(
    0,
    args.findIndex(arg => /^[-(!]/.test(arg)),
  )
  const command = args.slice(at + 1)
  const end = command.findIndex(arg => arg === ';' || arg === '+')
  const found = command.indexOf('{}')
  const words = command
    .slice(0, end === -1 ? undefined : end)
    .flatMap((arg, index) => (index === found ? starts : [arg.replaceAll('{}', () => starts[0] ?? '.')]))
  return [words.map(quoteShellArgument).join(' ')]
}
