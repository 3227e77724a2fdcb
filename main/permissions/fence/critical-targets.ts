import { posix } from 'node:path'
import { host } from '../host'
import { compileShellPathComponentPattern, hasShellPathPattern } from './shell-path-patterns'

/** Only these folders themselves, not what lies in them. */
const CRITICAL_SYSTEM_PATHS = [
  '/applications',
  '/bin',
  '/etc',
  '/home',
  '/library',
  '/opt',
  '/sbin',
  '/system',
  '/users',
  '/usr',
  '/var',
  'c:/program files',
  'c:/program files (x86)',
  'c:/users',
  'c:/windows',
]

const HOME = /^(?:~(?=$|[/\\])|(?:\$HOME|\$\{HOME\}|\$env:USERPROFILE|%USERPROFILE%)(?=$|[/\\*]))/i

/** A path with slashes, its ".." and the home folder resolved; relative when the folder is not known. */
export function normalizeTarget(text: string, folder: string): string {
  const path = text.replace(HOME, () => host.homeDir()).replaceAll('\\', '/')
  const isAbsolute = /^(?:\/|[A-Za-z]:)/.test(path)
  return posix.normalize(isAbsolute || folder === '' ? path : `${folder}/${path}`).replace(/^\/\//, '/')
}

/**
 * Whether one of a command's arguments is the root of the file system, a drive, the home folder, a system folder, or
 * everything in one of them.
 */
export function hasCriticalTarget(args: readonly string[], folders: readonly string[]): boolean {
  const home = host.homeDir().replaceAll('\\', '/').replace(/\/+$/, '')
  const criticalPaths = [...CRITICAL_SYSTEM_PATHS, home].map(path => path.split('/'))
  return args.some(arg =>
    folders.some(folder => isCriticalPath(normalizeTarget(arg.trim().replace(/^,+|,+$/g, ''), folder), criticalPaths)),
  )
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

const RAW_DISK = /^(?:\/dev\/(?:r?disk|sd|hd|vd|xvd|nvme|mmcblk|mapper\/)|[A-Za-z]:\/?$)/i

export const isRawDiskTarget = (argument: string, folders: readonly string[]): boolean =>
  /^[/\\]+\.[/\\]?physicaldrive/i.test(argument) ||
  folders.some(folder => RAW_DISK.test(normalizeTarget(argument, folder)))
