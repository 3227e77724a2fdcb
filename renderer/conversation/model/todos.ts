/*
 * Reads to-do lists out of the tool calls of a conversation. A call is recognised by its tool
 * name, its input is turned into entries under several possible field names, and the search goes
 * from the end of the timeline so that the newest list with entries wins. The timeline items are
 * left as they are.
 */
import { isRecord } from '../../../common/is-record'
import { firstNonEmptyString } from '../../shell/cloud/read-fields'
import type { ConversationTimelineView, TodoEntry } from './timeline-types'

/** As models write them; capitals count. */
const STATUS_BY_WORD: Partial<Record<string, TodoEntry['status']>> = {
  completed: 'completed',
  complete: 'completed',
  done: 'completed',
  interrupted: 'interrupted',
  cancelled: 'interrupted',
  canceled: 'interrupted',
  in_progress: 'in_progress',
  'in-progress': 'in_progress',
  running: 'in_progress',
}

/**
 * A server prefix must end in two underscores: "mcp__x__todo_write" matches, "my_todo_write" does
 * not.
 */
export const isTodoToolName = (name: string | undefined): boolean =>
  /^(?:.*__)?(?:todowrite|todo_write|update_plan)$/i.test(name?.trim() ?? '')

/**
 * The own-property check keeps a word such as "constructor" from reaching the prototype; it counts
 * as pending, like "Completed" with its capital.
 */
export const normalizeStatus = (value: unknown): TodoEntry['status'] =>
  (typeof value === 'string' && Object.hasOwn(STATUS_BY_WORD, value) && STATUS_BY_WORD[value]) || 'pending'

export function extractTodosFromToolInput(input: Record<string, unknown> | undefined): TodoEntry[] {
  const list = [input?.todos, input?.plan, input?.items].find(Array.isArray) ?? []
  return list.flatMap((entry: unknown) => {
    const record = isRecord(entry) ? entry : {}
    const content = firstNonEmptyString(record.content, record.step, record.text, record.title)
    if (!content) return []
    const activeForm = firstNonEmptyString(record.activeForm, record.active_form)
    return [{ content, status: normalizeStatus(record.status), ...(activeForm && { activeForm }) }]
  })
}

/** The list that the agent wrote last. After an interruption nothing in it is in progress any more. */
export function getLatestTodosFromTimeline(
  items: readonly ConversationTimelineView[],
  { interrupted = false }: { interrupted?: boolean } = {},
): TodoEntry[] {
  // By their order in the conversation: calls of one response can have the same time.
  for (const { kind, canonicalToolName, toolName, toolInput } of items.toReversed()) {
    if (kind !== 'tool' || !(isTodoToolName(canonicalToolName) || isTodoToolName(toolName))) continue
    const todos = extractTodosFromToolInput(toolInput)
    // A call without a readable entry is passed over, and the list before it stays visible.
    if (todos.length > 0) return interrupted ? todos.map(endTodo) : todos
  }
  return []
}

const endTodo = (todo: TodoEntry): TodoEntry =>
  todo.status === 'in_progress' ? { ...todo, status: 'interrupted' } : todo
