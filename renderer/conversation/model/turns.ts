import { shouldStagePendingStreamText } from '../../shell/bridge/stream-text'
import type { ConversationTimelineView, ConversationTurnView, TimelineItemKind } from './timeline-types'
import { getLatestTodosFromTimeline } from './todos'
import { appendActivityItem, flattenHiddenProcessItems } from './tool-groups'

/** The main process writes it into the transcript of a turn that was stopped. */
export const INTERRUPTION_NOTICE = 'Response interrupted'

const ACTIVITY_KINDS: ReadonlySet<TimelineItemKind> = new Set(['reasoning', 'thought', 'tool', 'agent-run', 'system'])

interface TurnFlags {
  /** The conversation rests. */
  isTerminal: boolean
  /** It rests because the user stopped it. */
  isInterrupted: boolean
}

interface KnownTurn extends TurnFlags {
  items: readonly ConversationTimelineView[]
  turn: ConversationTurnView
}

/** The turns that were built last, by their first items. */
const known = new WeakMap<ConversationTimelineView, KnownTurn>()

/** Parts a timeline into turns. Each begins with a message of the user; one whose items are the same is the same object. */
export function buildConversationTurns(
  items: readonly ConversationTimelineView[],
  { isTerminal = false, isInterrupted = false }: Partial<TurnFlags> = {},
): ConversationTurnView[] {
  const starts: number[] = []
  for (const [index, item] of items.entries()) if (index === 0 || item.kind === 'user') starts.push(index)
  return starts.map((start, position) => {
    const isLast = position === starts.length - 1
    const flags = { isTerminal: isTerminal || !isLast, isInterrupted: isInterrupted && isLast }
    return getTurn(items.slice(start, starts[position + 1]), flags)
  })
}

function getTurn(items: readonly ConversationTimelineView[], flags: TurnFlags): ConversationTurnView {
  const [first] = items
  if (!first) throw new Error('A turn has at least one item')
  const last = known.get(first)
  if (last && isSameTurn(last, items, flags)) return last.turn
  const turn = buildTurn(first, items, flags)
  known.set(first, { ...flags, items, turn })
  return turn
}

const isSameTurn = (last: KnownTurn, items: readonly ConversationTimelineView[], flags: TurnFlags): boolean =>
  last.isTerminal === flags.isTerminal &&
  last.isInterrupted === flags.isInterrupted &&
  last.items.length === items.length &&
  last.items.every((item, index) => item === items[index])

function buildTurn(
  first: ConversationTimelineView,
  items: readonly ConversationTimelineView[],
  { isTerminal, isInterrupted }: TurnFlags,
): ConversationTurnView {
  const turn: ConversationTurnView = {
    id: `turn-${first.id}`,
    user: first.kind === 'user' ? first : undefined,
    activities: [],
    responses: [],
    errors: [],
    todos: [],
    artifactAnchorKeys: [...new Set(items.flatMap(getAnchorKeys))],
    isArchived: isTerminal,
    isReview: false,
    // A message that was written after the stop is not stopped by it.
    isInterrupted: (isInterrupted && items.length > 1) || items.some(isInterruptionNotice),
  }
  turn.liveAnswer = findLiveAnswer(items)
  for (const [index, item] of items.entries()) {
    if (item !== turn.liveAnswer) placeItem(turn, item, items, index)
  }
  turn.isReview = isTerminal && turn.responses.length > 0
  // Nothing goes on in a turn that has ended, whatever the agent forgot to tick off.
  const interrupted = isTerminal || turn.isInterrupted
  turn.todos = getLatestTodosFromTimeline(flattenHiddenProcessItems(turn.activities), { interrupted })
  return turn
}

const getAnchorKeys = ({ id, turnId, toolUseId }: ConversationTimelineView): string[] =>
  [id, turnId, toolUseId].flatMap(key => key || [])

const isInterruptionNotice = ({ kind, content }: ConversationTimelineView): boolean =>
  kind === 'system' && content === INTERRUPTION_NOTICE

function placeItem(
  turn: ConversationTurnView,
  item: ConversationTimelineView,
  items: readonly ConversationTimelineView[],
  index: number,
): void {
  if (item.kind === 'user' || isInterruptionNotice(item)) return
  if (item.kind === 'error') turn.errors.push(item)
  else if (isActivityTimelineItem(item)) appendActivityItem(turn.activities, item)
  else if (item.kind === 'assistant' && shouldRenderAssistantAsActivity(item, items, index)) {
    appendActivityItem(turn.activities, { ...item, kind: 'reasoning' })
  } else turn.responses.push(item)
}

/** The text written last is taken for the answer until a step of the same model response follows it. */
function findLiveAnswer(items: readonly ConversationTimelineView[]): ConversationTimelineView | undefined {
  const index = items.findLastIndex(({ kind, isPending }) => kind === 'assistant' && isPending)
  const item = items[index]
  if (!item || item.isIntermediate || item.parentToolUseId) return undefined
  return hasFollowingProcessItemInSameTurn(items, index, item) ? undefined : item
}

export const isActivityTimelineItem = ({ kind }: ConversationTimelineView): boolean => ACTIVITY_KINDS.has(kind)

/** Whether a text is a step on the way and not the answer. */
export const shouldRenderAssistantAsActivity = (
  item: ConversationTimelineView,
  items: readonly ConversationTimelineView[],
  index: number,
): boolean =>
  shouldStagePendingStreamText(item.streamState) ||
  Boolean(item.isIntermediate || item.parentToolUseId) ||
  Boolean(item.isPending && hasFollowingProcessItemInSameTurn(items, index, item))

/** Looks as far as the next message of the user, or the next answer of another model response. */
export function hasFollowingProcessItemInSameTurn(
  items: readonly ConversationTimelineView[],
  index: number,
  { turnId }: ConversationTimelineView,
): boolean {
  if (!turnId) return false
  for (let next = index + 1; next < items.length; next += 1) {
    const item = items[next]
    if (!item || item.kind === 'user') return false
    const isSameResponse = item.turnId === turnId
    if (item.kind === 'assistant' && !isSameResponse) return false
    if (isSameResponse && isActivityTimelineItem(item)) return true
  }
  return false
}
