import { existsSync, readdirSync } from 'node:fs'
import { resolve } from 'node:path'
import type { AppStorageLayout } from '../../store/storage-layout'
import { resolveWorkspaceChromeUserDataPath } from '../workspaces/workspace-paths'

/** The folders that hold a profile of the program's window or of a partner's Chrome, and nothing of the user's. */
export function findBrowserProfiles(
  { windowProfileDir, workspacesDir }: Pick<AppStorageLayout, 'windowProfileDir' | 'workspacesDir'>,
  workspaceRoot: string,
): string[] {
  // A root that the user has chosen can be any folder, such as the one with their documents.
  const moved = resolve(workspaceRoot) === resolve(workspacesDir) ? [] : profilesBelow(workspaceRoot)
  return [windowProfileDir, workspacesDir, ...moved]
}

function profilesBelow(root: string): string[] {
  try {
    return readdirSync(root)
      .map(name => resolveWorkspaceChromeUserDataPath(name, root))
      .filter(existsSync)
  } catch {
    // Its disk may be away.
    return []
  }
}
