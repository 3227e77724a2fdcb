/*
 * Turns changes of the open conversation in the task store into calls on the stores of one
 * partner's page. A switch to another conversation first tidies up after the old one and points
 * the deliveries at the new one; then the new task's fields are passed on. A change within the
 * same conversation passes on just the fields that differ. With no conversation left, the
 * remembered one is forgotten.
 */
import { isValidThinkingLevel } from '../../../../common/config/thinking-levels'
import { useAITaskStore } from '../../../conversation/store/task-store'
import type { AITask } from '../../../shell/bridge/task-records'
import { clearLastSessionId, writeLastSessionId } from '../model/last-session'
import type { AgentRunsStore } from './agent-runs'
import type { ConnectorsStore } from './connectors'
import type { DeliveriesStore } from './deliveries'
import type { PartnerStore } from './partner'
import type { PreviewsStore } from './previews'
import type { Sending } from './sending'
import type { ViewMarksStore } from './view-marks'

interface Followed {
  wkpCode: string
  sending: Sending
  partner: PartnerStore
  connectors: ConnectorsStore
  runs: AgentRunsStore
  marks: ViewMarksStore
  deliveries: DeliveriesStore
  previews: PreviewsStore
}

/** Carries out what belongs to each change of the open conversation, until the returned function is called. */
export function followConversation(chat: Followed): () => void {
  // Zustand calls this on changes, not for the state at the time of subscribing.
  return useAITaskStore.subscribe(({ currentTask }, before) => {
    if (currentTask === before.currentTask) return
    // A task record is replaced on updates too, so the id tells a switch from an update. Going
    // from s1 to none counts as a switch.
    const isOther = currentTask?.id !== before.currentTask?.id
    if (isOther) {
      // Must come before `followChange`, or the clearing would undo the runs and the credential
      // request set up for the new conversation.
      leaveConversation(chat)
      chat.deliveries.follow(currentTask?.sessionId)
    }
    if (currentTask) followChange(chat, currentTask, isOther ? null : before.currentTask)
    else clearLastSessionId(chat.wkpCode)
  })
}

function leaveConversation({ sending, marks, runs, connectors, previews }: Followed) {
  previews.closeAll()
  sending.forgetAcceptedPlan()
  marks.write()
  runs.follow(undefined)
  connectors.showRequested(undefined)
}

/** `before` is the same conversation as it was, or nothing when it was just opened. */
function followChange(chat: Followed, task: AITask, before: AITask | null) {
  const { wkpCode, partner, marks, runs, connectors } = chat
  const { id, sessionId, updatedAt, thinkingLevel, model, permissionMode, authRequest } = task
  if (updatedAt !== before?.updatedAt) {
    marks.markViewed(task)
    runs.follow(sessionId)
  }
  if (thinkingLevel !== before?.thinkingLevel && isValidThinkingLevel(thinkingLevel)) {
    partner.setThinkingLevel(thinkingLevel)
  }
  if (model && model !== before?.model) partner.selectModel(model)
  // Compares ids, not objects: an update that repeats request r1 doesn't reopen a dialog the user
  // has closed, while r1 followed by none closes it.
  if (authRequest?.requestId !== before?.authRequest?.requestId) connectors.showRequested(authRequest)
  // What follows is done once per opening, so a permission mode changed later in the same
  // conversation stays.
  if (before) return
  // Whoever talks with a partner here wants it to act.
  if (permissionMode !== 'allow-all') void allowAll(sessionId)
  writeLastSessionId(wkpCode, id)
}

async function allowAll(sessionId: string) {
  try {
    await useAITaskStore.getState().setTaskPermissionMode(sessionId, 'allow-all')
  } catch (error) {
    console.error('Failed to normalize session permission mode:', error)
  }
}
