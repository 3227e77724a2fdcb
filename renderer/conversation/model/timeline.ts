import type { AgentRun, RunnableAgent } from '../../../common/partners/runnable-agent'
import type { AITaskMessage } from '../../shell/bridge/task-records'
import { buildAgentRunTrackerViews } from './agent-run-views'
import { formatToolDisplayTitle } from './file-tool-title'
import { getVisibleText, summarizeToolContent } from './short-text'
import type { ConversationTimelineView, TimelineItemKind } from './timeline-types'
import { isHiddenMainTimelineTool, isWrittenForModel } from './tool-names'
import { sanitizeUserVisibleMessageContent } from './user-text'

/**
 * What the user sees of a conversation, in order. While an answer streams this runs 30 times a second, so the item of an
 * unchanged message is the same object as before.
 */
export function buildConversationTimelineViews(
  messages: readonly AITaskMessage[],
  agentRuns: readonly AgentRun[] = [],
  runnableAgents: readonly Pick<RunnableAgent, 'slug' | 'manifest'>[] = [],
): ConversationTimelineView[] {
  const items: ConversationTimelineView[] = []
  for (const message of dedupeToolMessages(messages)) {
    const item = viewOf(message)
    if (item) items.push(item)
  }
  const ordered = orderWithinResponses(items)
  if (agentRuns.length === 0) return ordered
  return insertByTime(ordered, behindTheirMessages(buildAgentRunTrackerViews(agentRuns, runnableAgents), ordered))
}

const views = new WeakMap<AITaskMessage, ConversationTimelineView | null>()

function viewOf(message: AITaskMessage): ConversationTimelineView | null {
  let view = views.get(message)
  if (view === undefined) {
    view = isVisible(message) ? makeView(message) : null
    views.set(message, view)
  }
  return view
}

function isVisible(message: AITaskMessage): boolean {
  const { type, content } = message
  if (type === 'tool') return !isHiddenMainTimelineTool(message)
  // The result of an app run is handed to the model in the user's place.
  if (type === 'user') return !content.includes('<workspace_app_run_result')
  // A model can take back what it has begun to say.
  return (type !== 'assistant' && type !== 'reasoning') || content.trim() !== ''
}

function makeView(message: AITaskMessage): ConversationTimelineView {
  const { id, type, content, timestamp, turnId, parentToolUseId } = message
  const { isIntermediate, isPending, streamState, status } = message
  const common = { id, kind: type, timestamp, time: Date.parse(timestamp) || 0, turnId, parentToolUseId }
  switch (type) {
    case 'user': {
      const { attachments } = message
      return { ...common, content: sanitizeUserVisibleMessageContent(content), isIntermediate, isPending, attachments }
    }
    case 'assistant':
      return { ...common, content, isIntermediate, isPending, streamState, status }
    case 'reasoning': {
      const { reasoningLoading } = message
      return { ...common, content, isIntermediate: true, isPending, streamState, reasoningLoading }
    }
    case 'thought':
      return { ...common, content, isIntermediate, isPending, redactedThinking: message.redactedThinking }
    case 'plan':
      return { ...common, content, status, planPath: message.planPath }
    case 'system':
      return { ...common, content, status }
    case 'error':
      return { ...common, content, status: 'error' }
    case 'tool':
      return { ...common, ...describeTool(message) }
  }
}

const LONGEST_ERROR = 600

function describeTool(message: AITaskMessage): Partial<ConversationTimelineView> {
  const { toolUseId, toolName, canonicalToolName, toolInput, toolIntent, toolDisplayMeta } = message
  const status = message.status ?? getToolStatus(message.content)
  // Until it has ended, the message holds what the tool was called with.
  const result = status === 'error' || status === 'loading' ? undefined : message.content
  return {
    toolUseId,
    toolName,
    canonicalToolName,
    toolInput,
    toolIntent,
    toolDisplayMeta,
    status,
    title: formatToolDisplayTitle({ displayName: toolName, canonicalToolName, fallback: toolName, output: result }),
    description:
      result && !isWrittenForModel(canonicalToolName || toolName || '', result)
        ? summarizeToolContent(result)
        : undefined,
    content: result,
    error: status === 'error' ? getVisibleText(message.content, LONGEST_ERROR) : undefined,
  }
}

const getToolStatus = (content: string): 'error' | 'success' => (/^\s*error:/i.test(content) ? 'error' : 'success')

const merged = new WeakMap<AITaskMessage, { first: AITaskMessage; message: AITaskMessage }>()

/** One message for each tool call, where the first one stood. */
export function dedupeToolMessages(messages: readonly AITaskMessage[]): readonly AITaskMessage[] {
  const places = new Map<string, number>()
  let result: AITaskMessage[] | undefined
  for (const [index, message] of messages.entries()) {
    const place = message.toolUseId && message.type === 'tool' ? places.get(message.toolUseId) : undefined
    const first = place === undefined ? undefined : (result ?? messages)[place]
    if (first && place !== undefined) {
      result ??= messages.slice(0, index)
      result[place] = mergeToolMessages(first, message)
      continue
    }
    if (message.toolUseId && message.type === 'tool') places.set(message.toolUseId, result?.length ?? index)
    result?.push(message)
  }
  return result ?? messages
}

function mergeToolMessages(first: AITaskMessage, later: AITaskMessage): AITaskMessage {
  const known = merged.get(later)
  if (known?.first === first) return known.message
  const message: AITaskMessage = {
    ...first,
    ...later,
    content: later.content || first.content,
    toolName: later.toolName || first.toolName,
    canonicalToolName: later.canonicalToolName || first.canonicalToolName,
    toolInput: later.toolInput ?? first.toolInput,
    toolIntent: later.toolIntent || first.toolIntent,
    toolDisplayMeta: later.toolDisplayMeta ?? first.toolDisplayMeta,
  }
  merged.set(later, { first, message })
  return message
}

const RANKS: Partial<Record<TimelineItemKind, number>> = { thought: 0, reasoning: 1, assistant: 1, tool: 2 }

/**
 * A model response is read as thoughts, then text, then tool calls. A text is stored when it is complete, which is after
 * the calls that it announces, so a conversation that is opened again would tell another story than it did live. The views
 * keep this order, whatever the times say.
 */
function orderWithinResponses(items: readonly ConversationTimelineView[]): ConversationTimelineView[] {
  const ordered: ConversationTimelineView[] = []
  let response: string | undefined
  /** Where the response's first item of each rank stands. */
  let starts: number[] = []
  for (const item of items) {
    const { turnId, parentToolUseId, kind } = item
    const rank = RANKS[kind]
    // What subagents do carries the id of the response that called them.
    if (rank === undefined || !turnId || parentToolUseId) {
      ordered.push(item)
      continue
    }
    if (turnId !== response) starts = []
    response = turnId
    const place = Math.min(starts[rank + 1] ?? ordered.length, starts[rank + 2] ?? ordered.length)
    if (place < ordered.length) {
      ordered.splice(place, 0, item)
      starts = starts.map(start => (start >= place ? start + 1 : start))
    } else ordered.push(item)
    starts[rank] ??= place
  }
  return ordered
}

const moved = new WeakMap<ConversationTimelineView, ConversationTimelineView>()

/** Unchanged items stay the same objects. */
function withTime(item: ConversationTimelineView, time: number): ConversationTimelineView {
  if (item.time === time) return item
  const known = moved.get(item)
  if (known?.time === time) return known
  const copy = { ...item, time, timestamp: new Date(time).toISOString() }
  moved.set(item, copy)
  return copy
}

/** The record of a run is a little older than the message that it puts into the conversation, and belongs to its turn. */
function behindTheirMessages(
  runs: readonly ConversationTimelineView[],
  items: readonly ConversationTimelineView[],
): ConversationTimelineView[] {
  const times = new Map(items.flatMap(({ kind, id, time }) => (kind === 'user' ? [[id, time]] : [])))
  const place = (run: ConversationTimelineView) => {
    const { id = '', submittedMessageId = '' } = run.agentRun ?? {}
    // Until it is read from the store, the message has the id of the run.
    return withTime(run, Math.max(run.time, times.get(submittedMessageId) ?? times.get(id) ?? 0))
  }
  return runs.map(place).sort((a, b) => a.time - b.time)
}

/**
 * Messages keep their order also when the clock was set back between them; only the runs are looked for a place. At the
 * same time the message comes first.
 */
function insertByTime(
  items: readonly ConversationTimelineView[],
  runs: readonly ConversationTimelineView[],
): ConversationTimelineView[] {
  const result: ConversationTimelineView[] = []
  let next = 0
  for (const item of items) {
    for (let run = runs[next]; run && run.time < item.time; run = runs[next]) {
      result.push(run)
      next += 1
    }
    result.push(item)
  }
  return [...result, ...runs.slice(next)]
}
