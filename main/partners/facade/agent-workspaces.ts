/*
 * Creates workspaces at a folder, carries their configuration along when the folder changes, and
 * finds them again by id, name or root folder. Creation runs in a fixed order: copy the old
 * configuration, register the folder, merge the defaults, add the official connector, and reload
 * the sessions if there was a move.
 */
import type { Workspace, WorkspaceDefaults } from '../../../common/config/stored-config'
import { loadWorkspaceConfig, saveWorkspaceConfig } from '../../config/workspace-config'
import { addWorkspace, normalizeWorkspaceRootKey } from '../../config/workspaces'
import type { SessionRegistry } from '../../sessions/registry/session-registry'
import { expandPath } from '../../store/paths'
import type { OfficialConnector } from './official-connector'

/** The workspaces in which agent sessions run. */
export class AgentWorkspaces {
  constructor(
    private readonly registry: Pick<SessionRegistry, 'getWorkspaces' | 'reloadSessions'>,
    private readonly officialConnector: OfficialConnector,
  ) {}

  /** A folder that is a workspace already keeps its configuration and takes the defaults. */
  createWorkspaceAtPath(
    name: string,
    givenRootPath: string,
    defaults: WorkspaceDefaults = {},
    workspaceId?: string,
  ): Workspace {
    if (!givenRootPath.trim()) throw new Error('Workspace rootPath is required')
    const rootPath = expandPath(givenRootPath.trim())
    // Has to come before `addWorkspace`: a folder that is already registered counts as not moved,
    // and the old configuration would not be copied.
    const isMoved = this.move(workspaceId, rootPath)
    const workspace = addWorkspace({ name, rootPath, ...(workspaceId && { id: workspaceId }) })
    const config = loadWorkspaceConfig(workspace.rootPath)
    if (config && Object.keys(defaults).length > 0) {
      // Given defaults win over stored ones with the same key; the other stored ones stay.
      saveWorkspaceConfig(workspace.rootPath, { ...config, defaults: { ...config.defaults, ...defaults } })
    }
    this.officialConnector.ensureOfficialConnectorSource(workspace.rootPath)
    if (isMoved) this.registry.reloadSessions()
    return workspace
  }

  /** A workspace that lay in another folder until now keeps its sessions and settings. */
  private move(workspaceId: string | undefined, rootPath: string): boolean {
    const workspaces = this.registry.getWorkspaces()
    // Compares normalised keys, so a trailing slash doesn't make the same folder look like a new
    // one.
    const rootKey = normalizeWorkspaceRootKey(rootPath)
    if (workspaces.some(workspace => normalizeWorkspaceRootKey(workspace.rootPath) === rootKey)) return false
    const moved = workspaces.find(({ id }) => id === workspaceId)
    const config = moved && loadWorkspaceConfig(moved.rootPath)
    // Copies into the new folder and leaves the old one untouched. Without an id that is known, or
    // without a configuration, nothing counts as moved.
    if (config) saveWorkspaceConfig(rootPath, config)
    return Boolean(config)
  }

  getWorkspaceOrThrow(workspace: string): Workspace {
    // The first workspace that matches in any of the three ways wins. The root folder is compared
    // exactly as written, without normalising.
    const found = this.registry
      .getWorkspaces()
      .find(({ id, name, rootPath }) => id === workspace || name === workspace || rootPath === workspace)
    if (!found) throw new Error(`Workspace not found: ${workspace}`)
    return found
  }
}
