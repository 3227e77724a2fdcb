import { executableName, getNestedShellText } from '../shell/executables'
import { quoteShellArgument } from '../shell/quote'
import type { PlacedCommand } from './fence-types'

/** Programs that hand an argument with blanks to a shell, as it stands or behind "name=". */
const TEXT_RUNNERS = new Set(
  ['alias', 'flock', 'npx', 'parallel', 'rsync', 'screen', 'script'].concat(['ssh', 'tar', 'tmux', 'trap', 'watch']),
)
const BEFORE_TEXT = /^(?:-S|(?:-{0,2}[\w.-]+=)+!?)/

/** Variables whose value other programs run. */
const COMMAND_VARIABLE = /^\w*(?:BROWSER|COMMAND|EDITOR|PAGER|VISUAL)=./

/** Programs whose arguments can hold a text for the shell, such as system("ls"). */
const INTERPRETERS = /^(?:[gmn]?awk|deno|emacs|ex|lua|node|nvim|perl|php|python[\d.]*|ruby|vim?)$/
const SHELL_CALL = /\b(?:exec\w*|popen|qx|spawn\w*|system)\s*(?:[({]\s*["'`]?|["'`])([^"'`)}]+)|^[:+]+!(.+)/g
const SED_CALL = /(?:^|[\s;{}\d$/])e\s+(.+)/g

/** The texts among a command's words that a shell will read again. */
export function findNestedCommands({ texts, executableIndex }: PlacedCommand): Set<string> {
  const name = executableName(texts[executableIndex] ?? '')
  const args = texts.slice(executableIndex + 1)
  const nested = getNestedShellText(texts, executableIndex)
  const handedOn = texts.filter((text, index) => {
    const previous = texts[index - 1]
    if (!/\s/.test(text)) return false
    if (index < executableIndex) return previous === '-S' || /^(?:-S|--split-string)/.test(text)
    return TEXT_RUNNERS.has(name) || (name === 'git' && previous === '-c')
  })
  const values = texts.filter(text => COMMAND_VARIABLE.test(text))
  return new Set([
    ...(nested ? [nested] : []),
    ...[...handedOn, ...values].flatMap(text => [text, text.replace(BEFORE_TEXT, '')]),
    ...(name === 'find' ? executedByFind(args) : []),
    ...(name === 'sed' ? findCalls(args, SED_CALL) : INTERPRETERS.test(name) ? findCalls(args, SHELL_CALL) : []),
  ])
}

const findCalls = (args: readonly string[], call: RegExp): string[] =>
  args
    .filter(arg => /\s/.test(arg))
    .flatMap(arg => Array.from(arg.matchAll(call), ([, inner, edited]) => inner ?? edited ?? ''))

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
