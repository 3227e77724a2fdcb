/*
 * Lets pages read and change the proxy settings and read the permission rules, both the bundled
 * defaults and those of one workspace.
 */
import { desktopSettings } from '../../../common/ipc/channels/desktop-settings'
import { getShownProxySettings, setNetworkProxySettings } from '../../config/network-proxy'
import {
  getBundledDefaultPermissionsPath,
  loadRawDefaultPermissions,
  loadRawWorkspacePermissions,
} from '../../config/permission-rules/rule-sets'
import { announceProxy } from '../../desktop/announce-proxy'
import { handleFamily } from '../../desktop/handle-family'
import type { AiSessionService } from '../../partners/facade/ai-session-service'

export function registerDesktopSettingsIpc(workspaces: Pick<AiSessionService, 'getWorkspaceOrThrow'>): void {
  handleFamily(desktopSettings, {
    getNetworkProxySettings: () => getShownProxySettings() ?? null,
    setNetworkProxySettings: (_context, settings) => {
      // Saving comes first, so the announcement follows only settings that were stored. If saving
      // throws, nothing is announced.
      setNetworkProxySettings(settings)
      announceProxy()
    },
    getDefaultPermissionsConfig: () => ({
      config: loadRawDefaultPermissions(),
      path: getBundledDefaultPermissionsPath(),
    }),
    // The page names a workspace by its id, and the folder to read from is looked up here rather
    // than taken from the page.
    getWorkspacePermissionsConfig: (_context, workspaceId) =>
      loadRawWorkspacePermissions(workspaces.getWorkspaceOrThrow(workspaceId).rootPath),
  })
}
