import { useMemo } from 'react'
import type { ConversationTimelineView } from '../../conversation/model/timeline-types'
import { sanitizeUserVisibleMessageContent } from '../../conversation/model/user-text'
import { useAITaskStore } from '../../conversation/store/task-store'
import { usePageState } from '../../shell/stores/page-store'
import { timelineOf } from './model/timeline'
import type { PartnerChat } from './state/partner-chat'
import type { OutgoingMessage, Sending } from './state/sending'

/** The message that still waits for its place in the conversation on screen. */
function useOutgoing(sending: Sending): OutgoingMessage | null {
  const outgoing = usePageState(sending, state => state.outgoing)
  const openId = useAITaskStore(({ currentTask }) => currentTask?.id)
  return outgoing?.taskId === openId ? outgoing : null
}

/** Whether nothing has been said yet. */
export function useIsNewConversation(sending: Sending): boolean {
  const outgoing = useOutgoing(sending)
  const isOpen = useAITaskStore(({ currentTask }) => currentTask !== null)
  return !isOpen && !outgoing
}

/** Whoever calls this draws again with each piece of an answer. */
export function useTimeline({ sending, runs, agents }: Pick<PartnerChat, 'sending' | 'runs' | 'agents'>) {
  const messages = useAITaskStore(({ currentTask }) => currentTask?.messages)
  const agentRuns = usePageState(runs, state => state.agentRuns)
  const runnableAgents = usePageState(agents, state => state.agents)
  const items = timelineOf(messages, agentRuns, runnableAgents)
  const outgoing = useOutgoing(sending)
  return useMemo(() => (outgoing ? [...items, toTimelineView(outgoing)] : items), [items, outgoing])
}

const toTimelineView = ({ text, timestamp }: OutgoingMessage): ConversationTimelineView => ({
  id: `outgoing-${timestamp}`,
  kind: 'user',
  content: sanitizeUserVisibleMessageContent(text),
  timestamp,
  time: Date.parse(timestamp),
})
