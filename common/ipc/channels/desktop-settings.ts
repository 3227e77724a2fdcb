import type { PermissionsConfig } from '../../config/permissions'
import type { NetworkProxySettings } from '../../config/stored-config'
import { request } from '../contract'

/** What the settings area reads and changes beyond one workspace's settings. */
export const desktopSettings = {
  /** Null when none is stored. */
  getNetworkProxySettings: request<[], NetworkProxySettings | null>('desktop-settings:get-network-proxy'),
  /** Counts from each conversation's next turn on. */
  setNetworkProxySettings: request<[settings: NetworkProxySettings], void>('desktop-settings:set-network-proxy'),
  /** The rules of Explore that come with the program, and their file. */
  getDefaultPermissionsConfig: request<[], { config: PermissionsConfig | null; path: string | null }>(
    'desktop-settings:get-default-permissions',
  ),
  /** Null when the workspace has no rules of its own. */
  getWorkspacePermissionsConfig: request<[workspaceId: string], PermissionsConfig | null>(
    'desktop-settings:get-workspace-permissions',
  ),
}
