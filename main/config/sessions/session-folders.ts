import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { StoredSession } from '../../../common/sessions/session-types'
import { expandPath } from '../../store/paths'
import { loadWorkspaceConfig } from '../workspace-config'
import { sanitizeSessionId } from './session-id'

/** Where a session keeps the files that its messages refer to. */
export const CONTENT_FOLDERS = ['attachments', 'large-responses', 'downloads']

export const getKorvaneRuntimeHome = (): string => requireFolder('KORVANE_RUNTIME_HOME')
export const getKorvaneContentHome = (): string => requireFolder('KORVANE_CONTENT_HOME')

function requireFolder(variable: string): string {
  const folder = process.env[variable]?.trim()
  if (!folder) throw new Error(`${variable} is required`)
  return expandPath(folder)
}

/** The folder with the session's files. Session ids are unique, so all workspaces share one parent folder. */
export const getSessionPath = (_workspaceRootPath: string, sessionId: string): string =>
  join(getKorvaneContentHome(), 'sessions', sanitizeSessionId(sessionId))

/** Where the session's agent puts its results. */
export function getSessionDataPath(workspaceRootPath: string, sessionId: string): string {
  const workspace = loadWorkspaceConfig(workspaceRootPath)
  if (!workspace) throw new Error(`Workspace config not found: ${workspaceRootPath}`)
  return join(getKorvaneRuntimeHome(), 'work', workspace.id, sanitizeSessionId(sessionId), 'conversation', 'outputs')
}

/** Creates what is missing of the session's folder and gives its path. */
export function ensureSessionDirForPersistence(session: Pick<StoredSession, 'id' | 'workspaceRootPath'>): string {
  const folder = getSessionPath(session.workspaceRootPath, session.id)
  for (const name of CONTENT_FOLDERS) mkdirSync(join(folder, name), { recursive: true })
  return folder
}
