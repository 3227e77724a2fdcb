import { expandShellBraceCandidates } from '../../../platform/commands/shell/brace-expansion'
import {
  executableName,
  getShellSegmentExecutableIndex,
  PRINTS_ITS_WORDS,
  programOf,
} from '../../../platform/commands/shell/executables'
import { tokenizeShellSegment } from '../../../platform/commands/shell/segments'
import type { LexedShell } from '../../../platform/commands/shell/tokens'
import { isCatastrophicRemoval, isCatastrophicSystemCommand } from './catastrophic-commands'
import { hasCriticalTarget, isDiskDevice, normalizeTarget } from './critical-targets'
import type { PlacedCommand } from './fence-types'
import { type CommandReading, readPlacedCommands } from './placed-commands'
import { foldersSearchedBy } from './shell-variables'

export interface CatastrophicCommandViolation {
  /** For the model. */
  reason: string
}

const REASON =
  '已阻止可能破坏系统、磁盘或整个用户目录的命令。请把操作限制在当前工作区的明确子目录内；此类整机级操作不能由 AI 执行。'
const TOO_LONG = 'The command is too long or too deeply nested to be checked. Split it into smaller commands.'

/**
 * The one fence that no mode and no approval lifts: whatever would erase a disk, stop the machine or wipe the system or
 * the user's home folder. It knows commands by their text and never looks at files. The folder is the one in which the
 * command will run, if that is known.
 */
export function getCatastrophicCommandViolation(
  command: string,
  folder = '',
): CatastrophicCommandViolation | undefined {
  // Windows programs take these backslashes as they are, while the shell would drop them.
  const text = command
    .replace(/(?:\b[A-Za-z]:|~|%USERPROFILE%|\$env:USERPROFILE)\\[^\s'"]*/gi, path => path.replaceAll('\\', '/'))
    // Where the output goes doesn't matter here, and shells differ on "&>".
    .replace(/[<>]&(?:\d+|-)/g, ' ')
    .replaceAll('&>', ' >')
  const reading = readPlacedCommands(text, {
    start: folder,
    enter: (from, target) => normalizeTarget(target, from),
    exists: () => false,
  })
  if (reading.isExcessive) return { reason: TOO_LONG }
  const isCatastrophic =
    reading.variables.isFunction(FORK_BOMB.exec(command)?.[1] ?? '') ||
    reading.commands.some(placed => isCatastrophicPlacedCommand(placed, reading.variables)) ||
    reading.unread.some(({ text: unread, folders }) => isCatastrophicText(unread, folders))
  if (isCatastrophic) return { reason: REASON }
  return reading.variables.isExhausted ? { reason: TOO_LONG } : undefined
}

/** A function that starts itself twice, as in ":(){ :|:& };:". */
const FORK_BOMB = /(?<![\w.:-])([\w.:-]{1,50})\s{0,9}(?:\(\s{0,9}\))?\s{0,9}\{\s{0,9}\1\s{0,9}\|\s{0,9}\1\s{0,9}&/

/** Of a command that can't be read with certainty the quotes may hide something, and the variables may be empty. */
function isCatastrophicText(text: string, folders: readonly string[]): boolean {
  const readings = new Set([text, text.replace(/['"\\`()]|\$\{?[\w@*]*\}?/g, '')])
  return [...readings].some(reading => isCatastrophicCommand(tokenizeShellSegment(reading), folders))
}

function isCatastrophicPlacedCommand(command: PlacedCommand, variables: CommandReading['variables']): boolean {
  const { words, texts, redirects, folders } = command
  const endsMachine = (path: string) => isDiskDevice(path, folders) || path === '/proc/sysrq-trigger'
  if (redirects.some(({ operator, target }) => operator.includes('>') && endsMachine(target.text))) return true
  if (removesWhatIsFound(command, variables)) return true
  const inputs = readPrintedArguments(command)
  if (isCatastrophicCommand([...texts, ...inputs], folders)) return true
  if (words.every(word => word.expansions.length === 0)) return false
  return [variables.substitute, variables.substituteUnsetAsEmpty].some(substitute => {
    const substituted = words.flatMap(word => {
      const values = substitute.call(variables, word)
      const texts = values.length > 0 ? values.flatMap(value => value.split(/\s+/)) : [word.text]
      return texts.flatMap(value => expandShellBraceCandidates(value) ?? [value])
    })
    return isCatastrophicCommand([...substituted, ...inputs], folders)
  })
}

/** As in "find / | xargs rm", "rm $(find /)" and "find / | while read f; do rm $f; done". */
function removesWhatIsFound(command: PlacedCommand, variables: CommandReading['variables']): boolean {
  const { words, texts, executableIndex, input, folders } = command
  if (!programOf(texts[executableIndex]).removesFiles) return false
  const given = takesArgumentsFromInput(texts, executableIndex) ? foldersSearchedBy(input) : []
  return hasCriticalTarget([...given, ...variables.searchedFolders(words)], folders)
}

const takesArgumentsFromInput = (texts: readonly string[], executableIndex: number): boolean =>
  texts.slice(0, executableIndex + 1).some(text => programOf(text).takesArgumentsFromInput)

/** Arguments that other commands print: some programs take them from there, and the shell puts them into words. */
function readPrintedArguments(command: PlacedCommand): string[] {
  const { words, texts, executableIndex, input, redirects, hereDocuments } = command
  const printed = words.flatMap(word => word.expansions).flatMap(({ inner }) => readPrintedWords(inner))
  if (!takesArgumentsFromInput(texts, executableIndex)) return printed
  const given = redirects.filter(({ operator }) => operator === '<<<').map(({ target }) => target.text)
  const lines = [...hereDocuments, ...given].flatMap(text => text.split(/\s+/))
  return [...printed, ...(input?.texts.slice(input.executableIndex + 1) ?? []), ...lines]
}

function readPrintedWords(lexed: LexedShell | undefined): string[] {
  const [name, ...words] = lexed?.tokens.flatMap(token => (token.kind === 'word' ? token.text : [])) ?? []
  if (name === 'pwd') return ['.']
  // "ls" and "find" print the names that they are given, or what lies below them.
  const isPrinted = name && (PRINTS_ITS_WORDS.test(name) || name === 'ls' || programOf(name).searchesBelow)
  return isPrinted ? words : []
}

function isCatastrophicCommand(words: readonly string[], folders: readonly string[]): boolean {
  const index = getShellSegmentExecutableIndex(words)
  const name = executableName(words[index] ?? '')
  const args = words.slice(index + 1)
  const { shell } = programOf(words[index])
  const switchAt = shell?.takesWords ? args.findIndex(arg => shell.commandSwitch.test(arg)) : -1
  if (switchAt !== -1) return isCatastrophicCommand(args.slice(switchAt + 1), folders)
  if (isCatastrophicSystemCommand(name, args, folders) || isCatastrophicRemoval(name, args, folders)) return true
  // A name that only the shell knows.
  if (/[$`]/.test(name)) return isCatastrophicRemoval('rm', args, folders)
  return !PRINTS_ITS_WORDS.test(name) && runsCatastrophe(args, folders)
}

/** A program that nobody has described may run what stands behind it. Of equal words the first has the most behind it. */
const runsCatastrophe = (args: readonly string[], folders: readonly string[]): boolean =>
  [...new Set(args)].some(word => {
    if (word.startsWith('-')) return false
    const { ruins, formats, overwrites, writesDevices } = programOf(word)
    if (!ruins && !formats && !overwrites && !writesDevices) return false
    const rest = args.slice(args.indexOf(word) + 1)
    return isCatastrophicRemoval(word, rest, folders) || isCatastrophicSystemCommand(word, rest, folders)
  })
