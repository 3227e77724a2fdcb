import { posix } from 'node:path'
import { host } from '../../../platform/commands/host'
import { MAX_PATH_LENGTH } from '../../../platform/real-path'
import { compileShellPathComponentPattern, hasShellPathPattern } from './shell-path-patterns'

/** Only these folders themselves, not what lies in them. The second line has those that others lead to. */
const CRITICAL_SYSTEM_PATHS = [
  '/applications /bin /boot /dev /etc /home /lib /lib32 /lib64 /libx32 /library /opt /private /proc /root /run /sbin',
  '/private/etc /private/var /usr/bin /usr/lib /usr/lib32 /usr/lib64 /usr/libx32 /usr/sbin',
  '/sys /system /users /usr /usr/local /usr/share /var /var/lib /volumes c:/users c:/windows',
]
  .flatMap(paths => paths.split(' '))
  .concat('c:/program files', 'c:/program files (x86)')
  .map(path => path.split('/'))

const HOME = /^~(?=$|[/\\])|\$(?:HOME|(?:env:)?USERPROFILE)(?!\w)|\$\{HOME\}|%USERPROFILE%/gi

/** The home folder of the named user, or everything in it. */
const NAMED_HOME = /^~[A-Za-z_][\w.-]*(?:[/\\][.*]*)*$/

/** A path with slashes, its ".." and the home folder resolved; relative when the folder is not known. */
export function normalizeTarget(text: string, folder: string): string {
  const slashed = text
    .replace(HOME, () => host.homeDir())
    // The shell puts the current folder in their place.
    .replace(/^(?:~\+|\$PWD|\$\{PWD\})(?=$|\/)/, '.')
    .replaceAll('\\', '/')
  // Git Bash calls the drives /c, /d and so on.
  const path = host.platform === 'win32' ? slashed.replace(/^(?:\/cygdrive)?\/([a-z])(?=$|\/)/i, '$1:') : slashed
  if (path.length > MAX_PATH_LENGTH) return path
  const isAbsolute = /^(?:\/|[A-Za-z]:)/.test(path)
  return posix.normalize(isAbsolute || folder === '' ? path : `${folder}/${path}`).replace(/^\/\//, '/')
}

/**
 * Whether one of a command's arguments is the root of the file system, a drive, a system folder, a home folder or one
 * around it, or everything in one of them.
 */
export function hasCriticalTarget(args: readonly string[], folders: readonly string[]): boolean {
  const home = host.homeDir().replaceAll('\\', '/').replace(/\/+$/, '').split('/')
  const aroundHome = home.slice(2).map((_, index) => home.slice(0, index + 2))
  const criticalPaths = [...CRITICAL_SYSTEM_PATHS, ...aroundHome, home]
  return [...new Set(args)].some(arg => {
    const target = arg.trim().replace(/^,+|,+$/g, '')
    if (NAMED_HOME.test(target)) return true
    return folders.some(folder => isCriticalPath(normalizeTarget(target, folder), criticalPaths))
  })
}

function isCriticalPath(path: string, criticalPaths: readonly string[][]): boolean {
  if (!/^(?:\/|[A-Za-z]:)/.test(path)) return false
  const components = path.replace(/(?<=.)\/$/, '').split('/')
  while (/^[.?*]*$/.test(components.at(-1) ?? '-')) components.pop()
  if (components.length <= 1) return true
  return criticalPaths.some(
    names => names.length === components.length && names.every((name, index) => matches(components[index] ?? '', name)),
  )
}

const matches = (component: string, name: string): boolean =>
  hasShellPathPattern(component)
    ? compileShellPathComponentPattern(component)(name)
    : component.toLowerCase() === name.toLowerCase()

const DISK_DEVICE = /^\/dev\/(?:r?disk|sd|hd|vd|xvd|nvme|mmcblk|mapper\/)/i

/** Whether an argument is the file behind which a disk lies. */
export const isDiskDevice = (argument: string, folders: readonly string[]): boolean =>
  /^[/\\]+\.[/\\]?physicaldrive/i.test(argument) ||
  folders.some(folder => DISK_DEVICE.test(normalizeTarget(argument, folder)))

/** The same, or a whole drive of Windows. */
export const isRawDiskTarget = (argument: string, folders: readonly string[]): boolean =>
  isDiskDevice(argument, folders) || folders.some(folder => /^[A-Za-z]:\/?$/.test(normalizeTarget(argument, folder)))

/** The same, or anything else below "/dev". */
export const isDevice = (path: string, folders: readonly string[]): boolean =>
  isRawDiskTarget(path, folders) ||
  folders.some(folder => normalizeTarget(path, folder).toLowerCase().startsWith('/dev/'))
