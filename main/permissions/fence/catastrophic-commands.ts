import { hasCriticalTarget, isDiskDevice, isRawDiskTarget, normalizeTarget } from './critical-targets'
import { getSources } from './whole-folders'

const HELP_OR_DRY_RUN = /^(?:--help|-h|-\?|\/\?|help|--version|-whatif)$/i
const SHUTDOWN_NOW = /^(?:now|-[hprs]|--halt|--poweroff|--reboot|\/[srph])$/i
const SERVICE_SHUTDOWN = /^(?:halt|kexec|poweroff|reboot)$/i
const PARTED_CHANGE = /^(?:mklabel|mktable|mkpart|rm|resizepart|rescue|set|name)$/i
const LISTING = /^(?:-[dlp]|--dump|--list|--print)$/i
const DISKUTIL_ERASURE =
  /^(?:erase(?:disk|optical|volume)|deletecontainer|partitiondisk|randomdisk|reformat|secureerase|zerodisk)$/i

/** Whether a program, with these arguments, would erase a disk or stop the machine. */
export function isCatastrophicSystemCommand(
  name: string,
  args: readonly string[],
  folders: readonly string[],
): boolean {
  const hasRawDisk = () => args.some(arg => isRawDiskTarget(arg, folders))
  const has = (pattern: RegExp) => args.some(arg => pattern.test(arg))
  const isHaltFlag = (arg: string) => name === 'shutdown' && /^-h$/i.test(arg)
  if (args.some(arg => HELP_OR_DRY_RUN.test(arg) && !isHaltFlag(arg))) return false
  if (name.startsWith('mkfs.')) return hasRawDisk()
  switch (name) {
    case 'format':
    case 'format.com':
    case 'mkfs':
      return hasRawDisk()
    case 'blkdiscard':
    case 'mke2fs':
    case 'mkswap':
    case 'shred':
    case 'tee':
    case 'truncate':
      return args.some(arg => isDiskDevice(arg, folders))
    case 'wipefs':
      return has(/^(?:-[a-z]*[ao]|--all|--offset)/) && hasRawDisk()
    case 'cp':
      return isDiskDevice(args.at(-1) ?? '', folders)
    case 'cfdisk':
    case 'fdisk':
    case 'gdisk':
    case 'sfdisk':
    case 'sgdisk':
      return !has(LISTING) && hasRawDisk()
    case 'parted':
      return has(PARTED_CHANGE) && hasRawDisk()
    case 'format-volume':
    case 'clear-disk':
    case 'initialize-disk':
      return args.length > 0
    case 'shutdown':
      return args.length === 0 || has(SHUTDOWN_NOW)
    case 'systemctl':
    case 'loginctl':
      return SERVICE_SHUTDOWN.test(args.find(arg => !arg.startsWith('-')) ?? '')
    case 'init':
    case 'telinit':
      return has(/^[06]$/)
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

/** Whether it would remove, move away or lock the system or a home folder. */
export function isCatastrophicRemoval(name: string, args: readonly string[], folders: readonly string[]): boolean {
  const isCritical = (targets = args) => hasCriticalTarget(targets, folders)
  const has = (pattern: RegExp) => args.some(arg => pattern.test(arg))
  switch (name) {
    case 'rm':
      return hasUnixFlag(args, 'r', '--recursive') && hasUnixFlag(args, 'f', '--force') && isCritical()
    case 'remove-item':
    case 'ri':
    case 'rd':
    case 'rmdir':
    case 'del':
    case 'erase': {
      // PowerShell takes shortened options; Git Bash needs a second slash in front of those of CMD.
      const isPowerShellWipe = has(/^-r(?:e|ec|ecu|ecur|ecurs|ecurse)?$/i) && has(/^-f(?:o|or|orc|orce)?$/i)
      const isWipe = isPowerShellWipe || (has(/^\/{1,2}s$/i) && has(/^\/{1,2}q$/i))
      return isWipe && isCritical(args.filter(arg => !/^\/{1,2}[a-z]$/i.test(arg)))
    }
    case 'chmod':
    case 'chown':
    case 'chgrp':
      return hasUnixFlag(args, 'r', '--recursive') && isCritical()
    case 'find':
      return has(/^-delete$/i) && isCritical(namesStart(args) ? args : ['.'])
    case 'mv':
      return isCritical(getSources(args))
    case 'rsync':
      return has(/^--del/) && isCritical(args.slice(-1))
    case 'dd':
      return args.some(arg => /^of=/i.test(arg) && isDevice(arg.slice(3), folders))
    case 'diskutil':
      return has(DISKUTIL_ERASURE)
    default:
      return false
  }
}

/** Without a folder in front of its conditions "find" begins in the current one. */
const namesStart = (args: readonly string[]): boolean =>
  !/^[-(!]/.test(args.find(arg => !/^-(?:[HLP]|D.*|O.*)$/.test(arg)) ?? '-')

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
