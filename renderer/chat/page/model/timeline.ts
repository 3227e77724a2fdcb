/*
 * Builds the timeline from messages, runs and agents, and remembers the last result for the whole
 * module. Callers with the same three objects get the same array back.
 */
import type { AgentRun, RunnableAgent } from '../../../../common/partners/runnable-agent'
import { buildConversationTimelineViews } from '../../../conversation/model/timeline'
import type { ConversationTimelineView } from '../../../conversation/model/timeline-types'
import type { AITaskMessage } from '../../../shell/bridge/task-records'

type Inputs = [
  messages: readonly AITaskMessage[] | undefined,
  runs: readonly AgentRun[],
  agents: readonly RunnableAgent[],
]

let inputs: Inputs | undefined
let items: ConversationTimelineView[] = []

/** The open conversation's timeline. All regions of the page share one computation for each change. */
export function timelineOf(...next: Inputs): ConversationTimelineView[] {
  // Inputs are compared by identity, so a list changed in place would go unnoticed; a change needs
  // a new array.
  if (next.some((value, place) => value !== inputs?.[place])) {
    const [messages = [], runs, agents] = next
    items = buildConversationTimelineViews(messages, runs, agents)
    inputs = next
  }
  return items
}
