/*
 * Turns one turn of the timeline into what the turn card draws: a list of activity rows and one
 * response. The last response is the primary one unless the caller names another. Responses that
 * the card's answer text leaves out, such as words before a plan, are slotted among the tool rows
 * by time. Depths come last, because they need the finished list of rows.
 */
import { normalizeImagePreviewMarkdown } from '../artifacts/image-answer'
import type { ConversationTimelineView, ConversationTurnView } from '../model/timeline-types'
import { flattenHiddenProcessItems } from '../model/tool-groups'
import type { TurnActivity, TurnResponse } from '../turn-card/types'

// What the turn card gets of a turn whose live answer stands at its place (`usePlacedAnswer`).

const MAX_DEPTH = 10

type Row = Omit<TurnActivity, 'depth'>

/** The answer or plan that the turn has come to. */
export const getPrimaryResponseItem = ({ responses }: ConversationTurnView): ConversationTimelineView | undefined =>
  responses.at(-1)

export function buildTurnCardActivities(
  turn: ConversationTurnView,
  primary = getPrimaryResponseItem(turn),
): TurnActivity[] {
  const rows = flattenHiddenProcessItems(turn.activities).map(toTurnCardActivity)
  // Puts a text before the first row that is later than it, so rows with an equal time stay above
  // it. Among rows at 10, 20 and 30, a text at 20 goes to index 2. With no later row it goes to
  // the end.
  const addText = (item: ConversationTimelineView, fields: Pick<Row, 'type' | 'status' | 'toolName'>) => {
    const { id, content = '', time } = item
    const later = rows.findIndex(({ timestamp }) => timestamp > time)
    rows.splice(later < 0 ? rows.length : later, 0, {
      ...fields,
      id,
      content,
      messageId: id,
      timestamp: time || rows.length,
    })
  }
  // What was said before a plan led to it.
  if (primary?.kind === 'plan') {
    // For a plan, `getTurnCardResponseText` returns the plan's own content and nothing else, so
    // the other responses would be lost without these rows.
    for (const item of turn.responses) {
      if (item.kind === 'plan') continue
      addText(item, {
        type: 'intermediate',
        status: item.isPending ? 'running' : 'completed',
        toolName: '过程说明',
      })
    }
  }
  // The answer text skips plans, so one that isn't the primary response is shown as a row instead.
  for (const item of turn.responses) {
    if (item.kind === 'plan' && item !== primary) addText(item, { type: 'plan', status: 'completed', toolName: 'Plan' })
  }
  return withTurnCardActivityDepths(rows)
}

/** `position` takes the place of a time that can't be read. */
export function toTurnCardActivity(item: ConversationTimelineView, position: number): Row {
  const type = toTurnCardActivityType(item)
  const status = toTurnCardActivityStatus(item)
  const { title } = item
  return {
    id: item.id,
    type,
    status,
    toolName: getTurnCardActivityName(item),
    toolUseId: item.toolUseId,
    toolInput: item.toolInput,
    content: status === 'error' && type !== 'thinking' ? undefined : getTurnCardActivityContent(item),
    intent: item.toolIntent || item.description,
    displayName: title && title !== item.canonicalToolName && title !== item.toolName ? title : undefined,
    toolDisplayMeta: item.toolDisplayMeta,
    timestamp: item.time || position,
    parentId: item.parentToolUseId,
    error: item.error,
    redacted: item.redactedThinking,
    messageId: item.kind === 'reasoning' ? item.id : undefined,
  }
}

function toTurnCardActivityType({ kind }: ConversationTimelineView): Row['type'] {
  if (kind === 'thought') return 'thinking'
  if (kind === 'system') return 'status'
  return kind === 'reasoning' ? 'intermediate' : 'tool'
}

function toTurnCardActivityStatus(item: ConversationTimelineView): Row['status'] {
  // Running is tested first: an item marked as an error that is still pending counts as running.
  if (item.status === 'loading' || item.reasoningLoading || item.isPending) return 'running'
  return item.status === 'error' || item.status === 'abort' ? 'error' : 'completed'
}

export function getTurnCardActivityName(item: ConversationTimelineView): string {
  switch (item.kind) {
    case 'agent-run':
      return item.agentRun?.name || item.title || '智能体运行'
    case 'reasoning':
      return '过程说明'
    case 'thought':
      return '思考过程'
    default:
      return item.canonicalToolName || item.toolName || item.title || '工具调用'
  }
}

const getTurnCardActivityContent = ({ agentRun, content, description, title }: ConversationTimelineView) =>
  agentRun ? agentRun.error || description || content : content || description || title

/** How many tool calls enclose each row. */
export function withTurnCardActivityDepths(rows: readonly Row[]): TurnActivity[] {
  const byToolUseId = new Map(rows.map(row => [row.toolUseId, row]))
  return rows.map(row => {
    let depth = 0
    // Climbs from parent to parent: with A around B around C, the row C counts B, then A, and gets
    // 2. A parent that isn't in the list counts once and ends the climb, and ids that form a
    // circle end it at 10.
    for (let parent = row.parentId; parent && depth < MAX_DEPTH; parent = byToolUseId.get(parent)?.parentId) depth += 1
    return { ...row, depth }
  })
}

export function getTurnCardResponseText(turn: ConversationTurnView, primary: ConversationTimelineView): string {
  if (primary.kind === 'plan') return normalizeImagePreviewMarkdown(primary.content ?? '')
  // Pieces that are empty after trimming drop out, so no stray blank lines come between the
  // others. If no text is left at all, the content of the primary response is used as it is.
  const texts = turn.responses.flatMap(({ kind, content }) =>
    kind === 'plan' ? [] : normalizeImagePreviewMarkdown(content ?? '').trim() || [],
  )
  return texts.join('\n\n') || (primary.content ?? '')
}

export function toTurnCardResponse(
  turn: ConversationTurnView,
  primary = getPrimaryResponseItem(turn),
): TurnResponse | undefined {
  // The live answer is recognised as an object, not by its id: a copy of it would count as
  // finished.
  return (
    primary && {
      text: getTurnCardResponseText(turn, primary),
      // A finished answer stays finished, whatever else the conversation waits for.
      isStreaming: primary === turn.liveAnswer,
      streamStartTime: primary === turn.liveAnswer ? primary.time : undefined,
      isPlan: primary.kind === 'plan',
      messageId: primary.id,
      timestamp: primary.timestamp,
    }
  )
}

/** The plan that can still be accepted: nothing but steps has followed it. */
export function getLatestActionablePlanId(items: readonly ConversationTimelineView[]): string | undefined {
  // Tool calls are passed over, so a plan followed by one still counts, while a later user message
  // or answer gives `undefined`.
  const last = items.findLast(({ kind }) => kind === 'plan' || kind === 'user' || kind === 'assistant')
  return last?.kind === 'plan' ? last.id : undefined
}
