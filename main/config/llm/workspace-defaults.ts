import type { Workspace, WorkspaceConfig } from '../../../common/config/stored-config'
import { log } from '../../logging/product-log'
import { loadWorkspaceConfig, saveWorkspaceConfig } from '../workspace-config'

/** Saves each workspace that the change answers true for. A failure is logged: it must not keep the program from starting. */
export function changeWorkspaceConfigs(
  workspaces: readonly Workspace[],
  failureText: string,
  change: (config: WorkspaceConfig) => boolean,
): void {
  for (const { rootPath } of workspaces) {
    try {
      const config = loadWorkspaceConfig(rootPath)
      if (config && change(config)) saveWorkspaceConfig(rootPath, config)
    } catch (error) {
      log.error(failureText, error)
    }
  }
}
