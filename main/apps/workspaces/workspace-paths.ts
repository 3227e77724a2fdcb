import hostRules, { win32 } from 'node:path'
import { workspaceFolderName } from '../../../common/apps/workspace-folder'

/** A Windows path keeps its own rules whatever system this process runs on. */
const rulesOf = (path: string) => (/^([A-Za-z]:[\\/]|\\\\)/.test(path) ? win32 : hostRules)

/** The last part of a partner's folder, by which its folder for the user is named. */
export function workspaceDirectoryName(ownerDir: string): string {
  const name = workspaceFolderName(ownerDir)
  if (!name) throw new Error('Workspace owner directory is not safe for a user-visible directory')
  return name
}

/** The partner's own folder below the workspace root. It holds the Chrome profile, not the user's files. */
export function resolveWorkspaceLocalPath(ownerDir: string, workspaceRootPath: string): string {
  const folder = ownerDir.trim()
  if (!folder) return ''
  const rules = rulesOf(folder)
  const root = workspaceRootPath.trim()
  if (rules.isAbsolute(folder) || !root) return rules.normalize(folder)
  return rulesOf(root).join(root, folder)
}

/** The folder in which the user finds the partner's files. */
export function resolveUserVisibleWorkspacePath(ownerDir: string, deliveryRoot: string): string {
  const root = deliveryRoot.trim()
  if (!ownerDir.trim() || !root) return ''
  return rulesOf(root).join(root, workspaceDirectoryName(ownerDir))
}

export function resolveWorkspaceChromeUserDataPath(ownerDir: string, workspaceRootPath: string): string {
  const folder = resolveWorkspaceLocalPath(ownerDir, workspaceRootPath)
  return folder && rulesOf(folder).join(folder, 'chromeUserData')
}
