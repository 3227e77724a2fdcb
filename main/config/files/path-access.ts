import { realpath } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { isAbsolute, normalize, parse, sep } from 'node:path'
import type { Workspace } from '../../../common/config/stored-config'
import { traceOperation } from '../../logging/operation-trace'
import { loadWorkspaceConfig } from '../workspace-config'
import { getWorkspaceByNameOrId } from '../workspaces'

const MAX_FILE_NAME_LENGTH = 200
const OUTSIDE_MESSAGE = 'Access denied: file path is outside allowed directories'

const SENSITIVE_FILES = [
  /\.ssh[/\\]/,
  /\.gnupg[/\\]/,
  /\.aws[/\\]credentials/,
  /\.env$/,
  /\.env\./,
  /credentials\.json$/,
  /secrets?\./i,
  /\.pem$/,
  /\.key$/,
]

/** The real path of a file that pages and agent tools may read; fails for every other one. */
export async function validateFilePath(filePath: string, additionalDirs: readonly string[] = []): Promise<string> {
  const path = normalize(filePath).replace(/^~/, homedir)
  if (!isAbsolute(path)) return refuse('relative', path, 'Only absolute file paths are allowed')
  if (isStrangeNetworkPath(filePath, additionalDirs)) return refuse('outside', path, OUTSIDE_MESSAGE)
  const allowedDirs = withOwnDirs(additionalDirs)
  const realPath = await realPathIfExists(path)
  // The home or temporary folder itself may be reached through a link.
  const realDirs = await Promise.all(allowedDirs.map(realPathIfExists))
  if (![...allowedDirs, ...realDirs].some(folder => isSameOrBelow(realPath, folder))) {
    return refuse('outside', realPath, OUTSIDE_MESSAGE)
  }
  // The program's own secrets lie below the home folder, too.
  const secrets = process.env.KORVANE_SECURITY_HOME
  const isSecret = secrets && isSameOrBelow(realPath, await realPathIfExists(secrets))
  if (isSecret || SENSITIVE_FILES.some(pattern => pattern.test(realPath))) {
    return refuse('sensitive', realPath, 'Access denied: cannot read sensitive files')
  }
  traceOperation('file', 'validate.ok', { path: realPath })
  return realPath
}

/**
 * A network path outside the allowed folders. Windows signs in at the path's host as soon as the path is looked at, so
 * this judges the path as it is written.
 */
export const isStrangeNetworkPath = (filePath: string, additionalDirs: readonly string[]): boolean =>
  /^[/\\]{2}/.test(filePath) && !withOwnDirs(additionalDirs).some(folder => isSameOrBelow(filePath, folder))

const withOwnDirs = (additionalDirs: readonly string[]): string[] =>
  [homedir(), tmpdir(), ...additionalDirs].filter(Boolean)

function refuse(outcome: string, path: string, message: string): never {
  traceOperation('file', `validate.${outcome}`, { path })
  throw new Error(message)
}

const realPathIfExists = (path: string): Promise<string> => realpath(path).catch(() => path)

function isSameOrBelow(path: string, folder: string): boolean {
  const inner = comparablePath(path)
  const outer = comparablePath(folder)
  return inner === outer || inner.startsWith(outer.endsWith(sep) ? outer : outer + sep)
}

/** The form in which paths are compared: without trailing separators, which only a root keeps. */
export function comparablePath(path: string): string {
  let text = normalize(path)
  while (text.endsWith(sep) && text !== parse(text).root) text = text.slice(0, -1)
  return process.platform === 'win32' ? text.toLowerCase() : text
}

/** The folders that a workspace's files may come from. Nothing for a workspace that doesn't exist. */
export function getWorkspaceAllowedDirs(nameOrId: string | undefined): string[] {
  const workspace = nameOrId ? getWorkspaceByNameOrId(nameOrId) : null
  return workspace ? workspaceDirs(workspace) : []
}

/** The folders of every workspace, then those of files that the user selected. */
export const getAllowedDirs = (
  sessionManager: { getWorkspaces(): Workspace[] },
  selectedDirs: readonly string[] = [],
): string[] => [...sessionManager.getWorkspaces().flatMap(workspaceDirs), ...selectedDirs]

const workspaceDirs = ({ rootPath }: Workspace): string[] =>
  [rootPath, loadWorkspaceConfig(rootPath)?.defaults.workingDirectory ?? ''].filter(Boolean)

/** A name that every file system takes. */
export function sanitizeFileName(name: string): string {
  const safe = name
    .replace(/[\u0000-\u001f]/g, '')
    .replace(/[/\\<>:"|?*]/g, '_')
    .replace(/\.{2,}/g, '.')
    .replace(/^[.\s]+|[.\s]+$/g, '')
    .slice(0, MAX_FILE_NAME_LENGTH)
  return safe || 'unnamed'
}
