import { programOf } from '../../../platform/commands/shell/executables'
import { hasCriticalTarget, isDevice, isDiskDevice, isRawDiskTarget } from './critical-targets'

const HELP_OR_DRY_RUN = /^(?:--help|-h|-\?|\/\?|help|--version|-whatif)$/i

/** Whether a program, with these arguments, would erase a disk or stop the machine. */
export function isCatastrophicSystemCommand(
  word: string,
  args: readonly string[],
  folders: readonly string[],
): boolean {
  const { formats, overwrites, endsMachine } = programOf(word)
  if (!formats && !overwrites && !endsMachine) return false
  const isHalt = (arg: string) => /shutdown/i.test(word) && /^-h$/i.test(arg)
  if (args.some(arg => HELP_OR_DRY_RUN.test(arg) && !isHalt(arg))) return false
  return (
    endsMachine?.(args) ||
    formats?.(args).some(arg => isRawDiskTarget(arg, folders)) ||
    overwrites?.(args).some(arg => isDiskDevice(arg, folders)) ||
    false
  )
}

/** Whether it would remove, move away or lock the system or a home folder. */
export function isCatastrophicRemoval(word: string, args: readonly string[], folders: readonly string[]): boolean {
  const { ruins, writesDevices, searchesBelow, runsForFound } = programOf(word)
  const emptied = removesFiles(runsForFound?.(args) ?? []) ? searchesBelow?.(args) : undefined
  return (
    hasCriticalTarget([...(ruins?.(args) ?? []), ...(emptied ?? [])], folders) ||
    (writesDevices?.(args).some(path => isDevice(path, folders)) ?? false)
  )
}

/** Whether a command, run for each file that a search finds, leaves none. */
function removesFiles([name = '', ...args]: readonly string[]): boolean {
  const { removesFiles: removes = false, shell } = programOf(name)
  return (
    removes ||
    (shell !== undefined &&
      args
        .join(' ')
        .split(/\s+/)
        .some(word => programOf(word).removesFiles))
  )
}
