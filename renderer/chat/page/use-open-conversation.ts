import { useMemo } from 'react'
import { buildConversationTimelineViews } from '../../conversation/model/timeline'
import { useAITaskStore } from '../../conversation/store/task-store'
import { usePageState } from '../../shell/stores/page-store'
import { timelineOf } from './model/timeline'
import type { PartnerChat } from './state/partner-chat'

/** Whether nothing has been said yet. */
export const useIsNewConversation = (): boolean =>
  useAITaskStore(({ currentTask, preparing }) => currentTask === null && preparing === null)

/** Whoever calls this draws again with each piece of an answer. */
export function useTimeline({ runs, agents }: Pick<PartnerChat, 'runs' | 'agents'>) {
  const messages = useAITaskStore(({ currentTask }) => currentTask?.messages)
  const prepared = useAITaskStore(({ preparing }) => (preparing?.isInternal ? undefined : preparing?.shown))
  const agentRuns = usePageState(runs, state => state.agentRuns)
  const runnableAgents = usePageState(agents, state => state.agents)
  const items = timelineOf(messages, agentRuns, runnableAgents)
  // It keeps its place when it is sent.
  return useMemo(
    () => (prepared ? [...items, ...buildConversationTimelineViews([prepared])] : items),
    [items, prepared],
  )
}
