import { useMemo } from 'react'
import type { AgentRun, RunnableAgent } from '../../../common/partners/runnable-agent'
import type { AITaskMessage } from '../../shell/bridge/task-records'
import { useAITaskStore } from '../store/task-store'
import { buildConversationTimelineViews } from './timeline'
import type { ConversationTimelineView } from './timeline-types'

const NO_MESSAGES: AITaskMessage[] = []

/** The open conversation as its column shows it. Whoever calls this draws again with each piece of an answer. */
export function useConversationTimeline(
  agentRuns?: readonly AgentRun[],
  runnableAgents?: readonly RunnableAgent[],
): ConversationTimelineView[] {
  const messages = useAITaskStore(({ currentTask }) => currentTask?.messages) ?? NO_MESSAGES
  return useMemo(
    () => buildConversationTimelineViews(messages, agentRuns, runnableAgents),
    [messages, agentRuns, runnableAgents],
  )
}
