const LEGACY_PLACEHOLDER_WORKSPACE_CODE = 'default'

/** A partner's code, or nothing: older versions wrote "default" where no partner was chosen. */
export function normalizeWorkspaceSessionCode(value: string | null | undefined): string | undefined {
  const code = value?.trim()
  return code && code.toLowerCase() !== LEGACY_PLACEHOLDER_WORKSPACE_CODE ? code : undefined
}

/** What a user came for who still has to choose, or to open, a partner. */
export type WorkspaceChatAction = 'create-agent' | 'edit-agent'

/** The list of partners, where the user picks the one for the action. */
export const buildWorkspaceConversationEntryPath = (action: WorkspaceChatAction) =>
  `/ai-workspaces?${action === 'create-agent' ? 'createAgent' : 'editAgent'}=1`

export function buildWorkspaceChatPath(wkpCode: string | null | undefined, action?: WorkspaceChatAction): string {
  const code = normalizeWorkspaceSessionCode(wkpCode)
  if (!code) return action ? buildWorkspaceConversationEntryPath(action) : '/ai-workspaces'
  return `/ai-workspaces/${encodeURIComponent(code)}/chat${action === 'create-agent' ? '?createAgent=1' : ''}`
}

export const buildWorkspaceManagePath = (wkpCode: string) => `/ai-workspaces/${encodeURIComponent(wkpCode)}/manage`
