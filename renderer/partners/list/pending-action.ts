import type { WorkspaceChatAction } from '../../shell/paths'

const EDIT_REQUEST_KEY = 'ai-session:auto-edit-agent'

/** What another page sent the user here for, to choose the partner for it. */
export function getPendingWorkspaceConversationAction(search: string): WorkspaceChatAction | undefined {
  const query = new URLSearchParams(search)
  if (query.get('createAgent') === '1') return 'create-agent'
  return query.get('editAgent') === '1' ? 'edit-agent' : undefined
}

/** Tells the partner's chat page, which reads the request, that it is meant. */
export function addressEditRequest(wkpCode: string) {
  const stored = sessionStorage.getItem(EDIT_REQUEST_KEY)
  if (!stored) return
  try {
    const request: { slug?: string } | null = JSON.parse(stored)
    if (request?.slug) sessionStorage.setItem(EDIT_REQUEST_KEY, JSON.stringify({ ...request, wkpCode }))
  } catch {
    sessionStorage.removeItem(EDIT_REQUEST_KEY)
  }
}
