/*
 * Feeds the message panel from the open task, the timeline and the partner's stores, and carries
 * the user's answers back. Permission and input replies go to the task store, accepted plans to
 * sending, and previews, mentions and run details to their own parts of the chat. Task status and
 * preparation are merged into one loading flag, which also holds back the panel's end states.
 */
import { useDeferredValue, useMemo } from 'react'
import { isInterruptedTaskStatus, isTerminalTaskStatus } from '../../conversation/model/task-status'
import { ConversationMessagePanel } from '../../conversation/panel/message-panel'
import { useAITaskStore } from '../../conversation/store/task-store'
import { usePageState } from '../../shell/stores/page-store'
import { handleArtifactAddToDialog } from './artifact-actions'
import { describePreparation } from './model/conversation-labels'
import { placePresentedArtifactsInTimeline } from './model/presented-artifacts'
import type { PartnerChat } from './state/partner-chat'
import { useTimeline } from './use-open-conversation'

/** The open conversation. Only this part of the page draws again while an answer is written. */
export function ConversationArea({ chat }: { chat: PartnerChat }) {
  const { sending, partner, runs, skills, deliveries, previews } = chat
  const items = useTimeline(chat)
  // Without a task the panel counts as loading, which fits a first message whose task does not
  // exist yet.
  const status = useAITaskStore(({ currentTask }) => currentTask?.status ?? 'running')
  // Gives null, not an empty text, when nothing is being prepared; the loading check on the next
  // line relies on that.
  const preparation = useAITaskStore(({ preparing }) => preparing && describePreparation(preparing))
  // Wins over the end states below. When a follow-up to a completed task is being prepared, this
  // is true and `isTerminal` is false, so the panel doesn't show the conversation as ended while a
  // message is on its way.
  const isLoading = status === 'running' || preparation !== null
  const partnerFolder = usePageState(partner, state => state.folder)
  // A task without a folder, or with an empty one, falls back to the partner's folder.
  const workingDirectory = useAITaskStore(({ currentTask }) => currentTask?.workingDirectory)
  // Read without subscribing, since the two functions are needed only as callbacks and shouldn't
  // cause a render.
  const { respondToPermission, respondToUserInput } = useAITaskStore.getState()
  // Many may come at once. Drawing them gives way to what the user does.
  const artifacts = useDeferredValue(usePageState(deliveries, state => state.artifacts))
  // Recomputed when either side changes. As the artifacts are deferred, new items may for a moment
  // be matched with the previous artifacts; the deferred render that follows brings the rest.
  const placements = useMemo(() => placePresentedArtifactsInTimeline({ artifacts, items }), [artifacts, items])

  return (
    <ConversationMessagePanel
      // Its column stays above the composer, with and without a scroll bar.
      className="[&>section]:[scrollbar-gutter:stable_both-edges]"
      items={items}
      isLoading={isLoading}
      preparation={preparation ?? undefined}
      isTerminal={!isLoading && isTerminalTaskStatus(status)}
      isInterrupted={!isLoading && isInterruptedTaskStatus(status)}
      workspacePath={workingDirectory || partnerFolder}
      permissionRequest={useAITaskStore(state => state.permissionRequest)}
      userInputRequest={useAITaskStore(state => state.userInputRequest)}
      onPermissionApprove={({ taskId, requestId }, { alwaysAllow }) =>
        respondToPermission({ taskId, requestId, decision: 'allow', alwaysAllow })
      }
      onPermissionReject={({ taskId, requestId }) => respondToPermission({ taskId, requestId, decision: 'deny' })}
      onUserInputRespond={({ sessionId, requestId }, response) => respondToUserInput(sessionId, requestId, response)}
      acceptedPlanId={usePageState(sending, state => state.acceptedPlanId)}
      onAcceptPlan={plan => sending.handleAcceptPlan(plan)}
      conversationArtifactPlacements={placements}
      onArtifactPreview={artifact => previews.open(artifact)}
      onArtifactAddToDialog={artifact => handleArtifactAddToDialog(chat, artifact)}
      sessionId={useAITaskStore(({ currentTask }) => currentTask?.sessionId)}
      onAgentRunClick={runId => void runs.openAgentRunDetail(runId)}
      skillNameBySlug={usePageState(skills, state => state.skillNameBySlug)}
    />
  )
}
