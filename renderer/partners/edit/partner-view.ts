import {
  DEFAULT_WORKSPACE_ICON_ID,
  DEFAULT_WORKSPACE_ICON_URL,
  getWorkspaceIconId,
  resolveWorkspaceIconUrl,
} from '../../shell/preset-icons'
import type { WorkspaceItem } from '../../shell/stores/workspace-store'

/** What people can change of a partner. */
export interface WorkspaceView {
  wkpCode: string
  /** For changing the partner in the cloud. */
  code: string | null
  name: string
  remark: string
  /** The preset picture whose address is `iconUrl`, else the default one. */
  iconId: string
  iconUrl: string
}

/** The role's own name, text and picture come before those of its workspace. */
export function mapWorkspaceItemToWorkspace(item: WorkspaceItem): WorkspaceView {
  const icon = item.avatar || item.wkpIcon
  return {
    wkpCode: item.wkpCode,
    code: item.code || null,
    name: item.displayName || item.name || item.wkpName,
    // An empty description was chosen; only a missing one gives way.
    remark: item.description ?? item.remark,
    iconId: getWorkspaceIconId(icon),
    iconUrl: resolveWorkspaceIconUrl(icon),
  }
}

export const BLANK_WORKSPACE: WorkspaceView = {
  wkpCode: '',
  code: null,
  name: '',
  remark: '',
  iconId: DEFAULT_WORKSPACE_ICON_ID,
  iconUrl: DEFAULT_WORKSPACE_ICON_URL,
}
