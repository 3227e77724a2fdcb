/*
 * Connects the context sidebar to the page's stores and to the actions on files. The outer
 * component passes on tabs, files and callbacks, while the run panel is a component of its own
 * that subscribes to the timeline. That split keeps the frequent changes of a running answer out
 * of the outer one. Opening a waiting conversation either switches within this partner or leads to
 * another partner's page.
 */
import { useNavigate } from 'react-router'
import { getLatestTodosFromTimeline } from '../../conversation/model/todos'
import { useAITaskStore } from '../../conversation/store/task-store'
import { aiBridge } from '../../shell/bridge/ai-bridge'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { buildWorkspaceChatPath } from '../../shell/paths'
import { usePageState } from '../../shell/stores/page-store'
import { CapabilityPanel } from '../capabilities/capability-panel'
import { buildAwaitingItems } from '../runs/awaiting-items'
import { RunPanel } from '../runs/run-panel'
import { ContextSidebar } from '../sidebar/context-sidebar'
import { handleArtifactAddToDialog, handleArtifactModifyInDialog } from './artifact-actions'
import type { PartnerChat } from './state/partner-chat'
import { useTimeline } from './use-open-conversation'

/** The sidebar with what the page knows. It reads nothing that changes while an answer is written. */
export function SidebarArea({ chat }: { chat: PartnerChat }) {
  const { previews, deliveries, materials, partner } = chat
  const { isSidebarOpen, tabs, activeTabId } = usePageState(previews)
  // Without a material library the callback for adding to it is undefined, not a function that
  // does nothing.
  const hasLibrary = usePageState(materials, state => state.enabled)
  // An added material is passed on with the conversation that is open at this render; without an
  // open task the id is undefined.
  const sessionId = useAITaskStore(({ currentTask }) => currentTask?.sessionId)
  // This counts conversations, not single requests, and one that waits for both kinds counts
  // twice: permissions in A and B and a question in A give 3.
  const awaiting = useAITaskStore(
    state =>
      Object.keys(state.permissionRequestBySessionId).length + Object.keys(state.userInputRequestsBySessionId).length,
  )
  return (
    <ContextSidebar
      open={isSidebarOpen}
      onClose={() => previews.setSidebarOpen(false)}
      capabilityPanel={<CapabilityPanel chat={chat} />}
      runPanel={<OpenRunPanel chat={chat} />}
      runBadgeCount={awaiting}
      sessionArtifacts={usePageState(deliveries, state => state.artifacts)}
      workspacePath={usePageState(partner, state => state.folder)}
      previewTabs={tabs}
      activePreviewTabId={activeTabId}
      onArtifactPreview={artifact => previews.open(artifact)}
      onPreviewTabActivate={tabId => previews.activate(tabId)}
      onPreviewTabClose={tabId => previews.close(tabId)}
      onArtifactAddToDialog={artifact => handleArtifactAddToDialog(chat, artifact)}
      onArtifactModifyInDialog={artifact => handleArtifactModifyInDialog(chat, artifact)}
      onArtifactAddToMaterialLibrary={hasLibrary ? artifact => materials.add(artifact, sessionId) : undefined}
      onArtifactDelete={artifact => materials.remove(artifact)}
    />
  )
}

/** What waits for the user in any conversation, and the to-dos of this one. */
function OpenRunPanel({ chat }: { chat: PartnerChat }) {
  const navigate = useNavigate()
  // Subscribing here means that a new timeline renders this panel again without the rest of the
  // sidebar.
  const items = useTimeline(chat)
  const interrupted = useAITaskStore(({ currentTask }) => currentTask?.status === 'interrupted')
  // Both maps are keyed by session and cover every conversation, so the panel may list one that is
  // not among this partner's tasks.
  const permissions = useAITaskStore(state => state.permissionRequestBySessionId)
  const questions = useAITaskStore(state => state.userInputRequestsBySessionId)
  const tasks = useAITaskStore(state => state.tasks)
  const skillNames = usePageState(chat.skills, state => state.skillNameBySlug)

  // A session among the loaded tasks opens in place. For others the task is loaded first, because
  // its partner code is needed to build the path; if no task is found, the page stays as it is.
  const openSession = async (sessionId: string) => {
    if (tasks.some(task => task.sessionId === sessionId)) return chat.openConversation(sessionId)
    try {
      // Another partner asks.
      const task = await aiBridge.loadTaskById(sessionId, chat.wkpCode)
      if (task) await navigate(`${buildWorkspaceChatPath(task.wkpCode)}?sessionId=${encodeURIComponent(sessionId)}`)
    } catch (error) {
      // Covers a failed load as well as a failed navigation.
      appToast.error(failureText(error, '打开任务失败'))
    }
  }

  return (
    <RunPanel
      awaiting={buildAwaitingItems(permissions, questions, tasks, skillNames)}
      todos={getLatestTodosFromTimeline(items, { interrupted })}
      onOpenSession={openSession}
    />
  )
}
