import type { WorkspaceChatAction } from '../../shell/paths'

/** What another page sent the user here for, to choose the partner for it. */
export function getPendingWorkspaceConversationAction(search: string): WorkspaceChatAction | undefined {
  const query = new URLSearchParams(search)
  if (query.get('createAgent') === '1') return 'create-agent'
  return query.get('editAgent') === '1' ? 'edit-agent' : undefined
}
