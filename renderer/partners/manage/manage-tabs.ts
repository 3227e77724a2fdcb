export const WORKSPACE_MANAGE_TAB_SPECS = [
  { value: 'role-identity', label: '角色与人设' },
  { value: 'workspace-assets', label: '工作区资产' },
] as const

export type WorkspaceManageTabKey = (typeof WORKSPACE_MANAGE_TAB_SPECS)[number]['value']

const DEFAULT_WORKSPACE_MANAGE_TAB = 'role-identity'
const ASSET_TABS = ['workspace-assets', 'knowledge', 'materials']
const LEGACY_TABS_REDIRECT_TO_CHAT = ['apps', 'agents', 'connectors', 'scheduled-tasks']

/** The tab that an address asks for. What some tabs of older versions showed now lives on the chat page. */
export function resolveLegacyWorkspaceManageTab(type: string | null): WorkspaceManageTabKey | 'chat' {
  if (LEGACY_TABS_REDIRECT_TO_CHAT.includes(type ?? '')) return 'chat'
  return ASSET_TABS.includes(type ?? '') ? 'workspace-assets' : DEFAULT_WORKSPACE_MANAGE_TAB
}
