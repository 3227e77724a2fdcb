import { statSync } from 'node:fs'
import { isAbsolute, posix, resolve } from 'node:path'
import type { FilePermissionMode } from '../../../common/config/permission-modes'
import type { TrustedDirectory } from '../../../common/config/permissions'
import { placeInRoom, temporaryFolderIn } from '../../../platform/agent-program/room'
import type { Room } from '../../../platform/agent-sdk/types'
import { host } from '../../../platform/commands/host'
import { resolveRealPath } from '../../../platform/real-path'
import { escapeRegexLiteral } from '../../config/regex-safety'
import { getApplicationFolders } from './closed-places'
import type { FenceResolution } from './fence-types'

const DRIVE_PATH = /^[A-Za-z]:[/\\]/

let room: Room | undefined

/** Has a check take a path below the temporary folders for the file that the turn's commands find there. */
export function inRoom<T>(ofTurn: Room | undefined, check: () => T): T {
  const outer = room
  room = ofTurn
  try {
    return check()
  } finally {
    room = outer
  }
}

export const hasFullFileAccess = (mode: FilePermissionMode | undefined): boolean => mode === 'full-access'

/** The folders that belong to the application. */
export function getInjectedRoots(): string[] {
  const roots = remembered?.injectedRoots ?? uniqueRootPaths(getApplicationFolders())
  if (remembered) remembered.injectedRoots = roots
  return roots
}

/** Puts the home folder and `$TMPDIR` in their places. What only the shell can expand has no certain meaning and fails. */
export function expandShellPathForFence(path: string): FenceResolution {
  const fail = (problem: string): FenceResolution => ({ ok: false, message: `Path uses ${problem}: ${path}` })
  const trimmed = path.trim()
  if (/^~[^/\\]/.test(trimmed)) return fail('unsupported home-directory expansion and cannot be safely resolved')
  const temporaryFolder = room && temporaryFolderIn(room)
  const expanded = trimmed
    .replace(/^(?:~|\$\{HOME\}|\$HOME(?=$|[/\\]))/, () => host.homeDir())
    .replace(/^(?:\$\{TMPDIR\}|\$TMPDIR(?=$|[/\\]))/, name => temporaryFolder ?? name)
  if (/\$(?:[A-Za-z_]|\{)/.test(expanded)) {
    return fail('shell variable expansion and cannot be safely resolved by the workspace fence')
  }
  if (/\$\(|`/.test(expanded)) {
    return fail('shell command substitution and cannot be safely resolved by the workspace fence')
  }
  return { ok: true, path: expanded }
}

/** Git Bash writes C:\Users as /c/Users. Where no root has a drive letter, such a path is what it says. */
export function normalizeMsysAbsolutePathForFence(path: string, workspaceRoot: string, base?: string): string {
  const [, drive, rest = ''] = /^(?:\/cygdrive)?\/([A-Za-z])(?:\/(.*))?$/s.exec(path) ?? []
  if (!drive || ![workspaceRoot, base, ...getInjectedRoots()].some(root => root && DRIVE_PATH.test(root))) return path
  return `${drive.toUpperCase()}:/${rest}`
}

export const isAbsoluteFencePath = (path: string): boolean => isAbsolute(path) || DRIVE_PATH.test(path)

/** The absolute path that a tool means. Relative ones start at the base, or at the workspace. */
export function resolveWorkspaceFencePath(path: string, workspaceRoot: string, base?: string): FenceResolution {
  const expansion = expandShellPathForFence(path)
  return expansion.ok ? { ok: true, path: resolvePlainPath(expansion.path, workspaceRoot, base) } : expansion
}

/** The same for a path in which nothing is left to expand. */
export function resolvePlainPath(path: string, workspaceRoot: string, base = workspaceRoot): string {
  const plain = normalizeMsysAbsolutePathForFence(path, workspaceRoot, base)
  if (isAbsoluteFencePath(plain)) return DRIVE_PATH.test(plain) ? normalizeDrivePath(plain) : resolve(plain)
  return DRIVE_PATH.test(base) ? normalizeDrivePath(`${base}/${plain}`) : resolve(base, plain)
}

const normalizeDrivePath = (path: string): string =>
  path.slice(0, 2) + posix.normalize(path.slice(2).replaceAll('\\', '/'))

/** The form in which paths are compared. */
export function normalizePathForFence(path: string): string {
  const known = remembered?.comparableForms.get(path)
  if (known !== undefined) return known
  const isDrivePath = DRIVE_PATH.test(path)
  const slashed = path.replaceAll('\\', '/')
  const absolute = isDrivePath ? normalizeDrivePath(slashed) : resolve(slashed).replaceAll('\\', '/')
  const trimmed = absolute.replace(/(?<=[^:/])\/+$/, '')
  const isCaseless = isDrivePath || host.platform === 'win32' || host.platform === 'darwin'
  const comparable = isCaseless ? trimmed.toLowerCase() : trimmed
  remembered?.comparableForms.set(path, comparable)
  return comparable
}

/** Whether the target is the root or lies below it, by name only. */
export const isPathWithinFence = (root: string, target: string): boolean =>
  isComparableWithin(normalizePathForFence(root), normalizePathForFence(target))

export const isComparableWithin = (root: string, target: string): boolean =>
  target === root || target.startsWith(root.endsWith('/') ? root : `${root}/`)

/** In comparable form; empty for the root itself, undefined outside. */
export function toWorkspaceFenceRelativePath(root: string, target: string): string | undefined {
  const comparableRoot = normalizePathForFence(root)
  const comparableTarget = normalizePathForFence(target)
  if (!isComparableWithin(comparableRoot, comparableTarget)) return undefined
  return comparableTarget.slice(comparableRoot.length).replace(/^\//, '')
}

let remembered:
  | {
      realPaths: Map<string, string>
      comparableForms: Map<string, string>
      canonicalForms: Map<string, readonly string[]>
      injectedRoots?: string[]
    }
  | undefined

/** Looks every path up once while the check runs, which must not wait for anything. */
export function withRealPathsRemembered<T>(check: () => T): T {
  if (remembered) return check()
  remembered = { realPaths: new Map(), comparableForms: new Map(), canonicalForms: new Map() }
  try {
    return check()
  } finally {
    remembered = undefined
  }
}

/** The path behind all links; what does not exist yet keeps its name. Undefined when the file system refuses. */
export function resolveRealFencePath(path: string): string | undefined {
  if (path === '' || (process.platform !== 'win32' && DRIVE_PATH.test(path))) return undefined
  try {
    return resolveRealPath(path, remembered?.realPaths, absolute => placeInRoom(absolute, room))
  } catch {
    return undefined
  }
}

/** The same for people: what lies in the room keeps the name by which commands know it. */
export function showRealPath(path: string): string {
  try {
    return resolveRealPath(path)
  } catch {
    return path
  }
}

const realOrSame = (path: string): string => resolveRealFencePath(path) ?? path

/** The path and, where it differs, its real path. */
export function getCanonicalFencePaths(path: string): readonly string[] {
  const known = remembered?.canonicalForms.get(path)
  if (known) return known
  const realPath = realOrSame(path)
  const isSame = realPath === path || normalizePathForFence(realPath) === normalizePathForFence(path)
  const forms = isSame ? [path] : [path, realPath]
  remembered?.canonicalForms.set(path, forms)
  return forms
}

export const isPathWithinCanonicalFence = (root: string, target: string): boolean =>
  isPathWithinFence(realOrSame(root), realOrSame(target))

export function uniqueRootPaths(paths: readonly (string | undefined)[]): string[] {
  const byComparable = new Map<string, string>()
  for (const path of paths) {
    const trimmed = path?.trim()
    if (!trimmed) continue
    const comparable = normalizePathForFence(trimmed)
    if (!byComparable.has(comparable)) byComparable.set(comparable, trimmed)
  }
  return [...byComparable.values()]
}

/** Where the agent may write without asking. */
export const getEffectiveWriteRoots = (
  workspaceRoot: string,
  workingDirectory?: string,
  trustedDirectories: readonly TrustedDirectory[] = [],
  sessionWriteRoots: readonly (string | undefined)[] = [],
): string[] =>
  uniqueRootPaths([
    workspaceRoot,
    ...withoutPlantedLinks(
      [
        workingDirectory,
        room?.folder,
        ...sessionWriteRoots,
        ...trustedDirectories.filter(({ access }) => access === 'read-write').map(({ path }) => path),
      ],
      workspaceRoot,
    ),
  ])

/**
 * Commands write in these folders and in those of their runs. One that lies in another may be a link by now, which a
 * command has put there, and would open whatever that leads to.
 */
export function withoutPlantedLinks(folders: readonly (string | undefined)[], ...around: string[]): string[] {
  const paths = uniqueRootPaths(folders)
  const outerFolders = uniqueRootPaths([...around, ...paths, process.env.KORVANE_RUNTIME_HOME])
  const isInItsPlace = (path: string, outer: string) => {
    const place = toWorkspaceFenceRelativePath(outer, path)
    return place === undefined || toWorkspaceFenceRelativePath(realOrSame(outer), realOrSame(path)) === place
  }
  return paths.filter(path => outerFolders.every(outer => isInItsPlace(path, outer)))
}

export function isExistingFolder(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false
  } catch {
    return false
  }
}

export const findContainingRoot = (roots: readonly string[], target: string): string | undefined =>
  roots.find(root => isPathWithinCanonicalFence(root, target))

/** With slashes and in its letter case; undefined for the root itself and outside. */
export function getWorkspaceRelativePath(
  path: string,
  workspaceRoot: string,
  workingDirectory?: string,
): string | undefined {
  const root = `${resolve(workspaceRoot).replaceAll('\\', '/').replace(/\/$/, '')}/`
  const absolute = resolve(workingDirectory ?? workspaceRoot, path).replaceAll('\\', '/')
  return absolute.startsWith(root) ? absolute.slice(root.length) : undefined
}

/** A scope is a path, a folder with everything below it ("labels/**"), or a path with "*" for parts of names. */
export function matchesPathScope(relativePath: string, scope: string): boolean {
  if (scope.endsWith('/**')) {
    const folder = scope.slice(0, -3)
    return relativePath === folder || relativePath.startsWith(`${folder}/`)
  }
  if (!scope.includes('*')) return relativePath === scope
  return new RegExp(`^${scope.split('*').map(escapeRegexLiteral).join('[^/]+')}$`).test(relativePath)
}
