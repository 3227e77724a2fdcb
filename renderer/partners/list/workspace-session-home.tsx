/*
 * Connects the partner list with the router. The query of the address tells whether another page
 * sent the user here with an action, and that action travels on into the path of the chosen
 * partner's chat.
 */
import { useCallback } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { addressEditRequest } from '../../shell/agent-hand-off'
import { buildWorkspaceChatPath, buildWorkspaceManagePath } from '../../shell/paths'
import { getPendingWorkspaceConversationAction } from './pending-action'
import { WorkspaceListPage } from './workspace-list-page'

/** The home of the user's partners. */
export function WorkspaceSessionHome() {
  const { search } = useLocation()
  const navigate = useNavigate()
  const action = getPendingWorkspaceConversationAction(search)
  const openWorkspace = useCallback(
    (wkpCode: string, options?: { replace: boolean }) => {
      // Comes before the navigation, so the request is already addressed to this partner when the
      // chat opens.
      if (action === 'edit-agent') addressEditRequest(wkpCode)
      void navigate(buildWorkspaceChatPath(wkpCode, action), options)
    },
    [action, navigate],
  )
  // Stable like `openWorkspace`, because both end up as props of memoized cards.
  const openManage = useCallback((wkpCode: string) => void navigate(buildWorkspaceManagePath(wkpCode)), [navigate])
  return (
    <WorkspaceListPage
      pendingConversationAction={action}
      onOpenWorkspace={openWorkspace}
      onOpenWorkspaceManage={openManage}
      onRecruit={() => navigate('/discover/partners')}
    />
  )
}
