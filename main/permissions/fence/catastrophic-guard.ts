import { executableName, getShellSegmentExecutableIndex } from '../shell/executables'
import { tokenizeShellSegment } from '../shell/segments'
import { hasCriticalTarget, isRawDiskTarget, normalizeTarget } from './critical-targets'
import { type CommandReading, type PlacedCommand, readPlacedCommands, substituteVariables } from './placed-commands'

export interface CatastrophicCommandViolation {
  /** For the model. */
  reason: string
}

const REASON =
  '已阻止可能破坏系统、磁盘或整个用户目录的命令。请把操作限制在当前工作区的明确子目录内；此类整机级操作不能由 AI 执行。'

/**
 * The one fence that no mode and no approval lifts: whatever would erase a disk, stop the machine or wipe the system or
 * the user's home folder. It knows commands by their text and never looks at files.
 */
export function getCatastrophicCommandViolation(command: string): CatastrophicCommandViolation | undefined {
  // Windows programs take these backslashes as they are, while the shell would drop them.
  const text = command.replace(/(?:\b[A-Za-z]:|~|%USERPROFILE%|\$env:USERPROFILE)\\[^\s'"]*/gi, path =>
    path.replaceAll('\\', '/'),
  )
  const reading = readPlacedCommands(text, {
    start: '',
    enter: (folder, target) => normalizeTarget(target, folder),
    exists: () => false,
  })
  const isCatastrophic =
    reading.isExcessive ||
    reading.commands.some(placed => isCatastrophicPlacedCommand(placed, reading.variables)) ||
    reading.unread.some(({ text: unread, folders }) => isCatastrophicCommand(tokenizeShellSegment(unread), folders))
  return isCatastrophic ? { reason: REASON } : undefined
}

function isCatastrophicPlacedCommand(command: PlacedCommand, variables: CommandReading['variables']): boolean {
  const { words, texts, executableIndex, redirects, folders, input } = command
  if (redirects.some(({ operator, target }) => operator.includes('>') && isRawDiskTarget(target.text, folders)))
    return true
  // "xargs" hands on what the command before it prints.
  const isFedByInput = input && texts.slice(0, executableIndex).some(text => executableName(text) === 'xargs')
  const inputs = isFedByInput ? input.texts.slice(input.executableIndex + 1) : []
  if (isCatastrophicCommand([...texts, ...inputs], folders)) return true
  if (words.every(word => word.expansions.length === 0)) return false
  const substituted = words.flatMap(word => {
    const values = substituteVariables(word, variables)
    return values.length > 0 ? values.flatMap(value => value.split(/\s+/)) : [word.text]
  })
  return isCatastrophicCommand([...substituted, ...inputs], folders)
}

function isCatastrophicCommand(words: readonly string[], folders: readonly string[]): boolean {
  const index = getShellSegmentExecutableIndex(words)
  const name = executableName(words[index] ?? '')
  const args = words.slice(index + 1)
  // The words behind such a switch are a command again, with blanks that a joined text would lose.
  const switchAt = /^(?:cmd|powershell|pwsh)$/.test(name)
    ? args.findIndex(arg => /^(?:-c|-command|\/[ck])$/i.test(arg))
    : -1
  if (switchAt !== -1) return isCatastrophicCommand(args.slice(switchAt + 1), folders)
  if (isCatastrophicSystemCommand(name, args, folders) || isCatastrophicRemoval(name, args, folders)) return true
  // A name that only the shell knows, or a program that may run what stands behind it, such as "strace".
  if (/[$`]/.test(name)) return isCatastrophicRemoval('rm', args, folders)
  const removalAt = PRINTS_ITS_WORDS.test(name) ? -1 : args.findIndex(arg => /(?:^|[/\\])rm$/i.test(arg))
  return removalAt !== -1 && isCatastrophicRemoval('rm', args.slice(removalAt + 1), folders)
}

const PRINTS_ITS_WORDS = /^(?:echo|printf)$/

const HELP_OR_DRY_RUN = /^(?:--help|-h|-\?|\/\?|help|--version|-whatif)$/i
const SHUTDOWN_NOW = /^(?:now|-[hrp]|--halt|--poweroff|--reboot|\/[srph])$/i
const PARTED_CHANGE = /^(?:mklabel|mktable|mkpart|rm|resizepart|rescue|set|name)$/i

function isCatastrophicSystemCommand(name: string, args: readonly string[], folders: readonly string[]): boolean {
  const hasRawDisk = () => args.some(arg => isRawDiskTarget(arg, folders))
  const isHaltFlag = (arg: string) => name === 'shutdown' && /^-h$/i.test(arg)
  if (args.some(arg => HELP_OR_DRY_RUN.test(arg) && !isHaltFlag(arg))) return false
  if (name === 'mkfs' || name.startsWith('mkfs.')) return hasRawDisk()
  switch (name) {
    case 'fdisk':
      return !args.some(arg => /^(?:-l|--list)$/i.test(arg)) && hasRawDisk()
    case 'parted':
      return args.some(arg => PARTED_CHANGE.test(arg)) && hasRawDisk()
    case 'format':
    case 'format.com':
      return hasRawDisk()
    case 'format-volume':
    case 'clear-disk':
    case 'initialize-disk':
      return args.length > 0
    case 'shutdown':
      return args.length === 0 || args.some(arg => SHUTDOWN_NOW.test(arg))
    case 'diskpart':
    case 'reboot':
    case 'halt':
    case 'poweroff':
    case 'stop-computer':
    case 'restart-computer':
      return true
    default:
      return false
  }
}

function isCatastrophicRemoval(name: string, args: readonly string[], folders: readonly string[]): boolean {
  const isCritical = () => hasCriticalTarget(args, folders)
  const has = (pattern: RegExp) => args.some(arg => pattern.test(arg))
  switch (name) {
    case 'rm':
      return hasUnixFlag(args, 'r', '--recursive') && hasUnixFlag(args, 'f', '--force') && isCritical()
    case 'remove-item':
    case 'ri':
      return has(/^-r(?:ecurse)?$/i) && has(/^-f(?:orce)?$/i) && isCritical()
    case 'rd':
    case 'rmdir':
    case 'del':
    case 'erase':
      return has(/^\/s$/i) && has(/^\/q$/i) && isCritical()
    case 'chmod':
    case 'chown':
    case 'chgrp':
      return hasUnixFlag(args, 'r', '--recursive') && isCritical()
    case 'find':
      return has(/^-delete$/i) && isCritical()
    case 'dd':
      return args.some(arg => /^of=/i.test(arg) && isDevice(arg.slice(3), folders))
    case 'diskutil':
      return has(/^erase(?:disk|volume)$/i)
    default:
      return false
  }
}

const isDevice = (path: string, folders: readonly string[]): boolean =>
  isRawDiskTarget(path, folders) ||
  folders.some(folder => normalizeTarget(path, folder).toLowerCase().startsWith('/dev/'))

/** A long option may be cut short. */
const hasUnixFlag = (args: readonly string[], letter: string, long: string): boolean =>
  args.some(arg => {
    const flag = arg.toLowerCase()
    if (flag.startsWith('--')) return flag.length > 2 && long.startsWith(flag)
    return flag.startsWith('-') && (flag.slice(1).split('-')[0] ?? '').includes(letter)
  })
