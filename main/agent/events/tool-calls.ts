import { isRecord } from '../../../common/is-record'
import type { ResponseBlock, ToolUseBlock } from '../../../platform/agent-sdk/messages-api'
import type { ToolMetadata } from '../../../platform/agent-sdk/side-files/session-side-files'
import { toolMetadataStore } from '../../../platform/agent-sdk/side-files/tool-metadata-store'
import type { SdkToolResultsMessage } from '../../../platform/agent-sdk/types'
import { debug } from '../../logging/debug-logger'
import type { AgentEvent, AgentEventOf } from './agent-event'

/** Tools whose calls are subagents, with tool calls of their own. */
export const PARENT_TASK_TOOLS: readonly string[] = ['Task', 'Agent']

export interface ToolCall {
  name: string
  input: Record<string, unknown>
}

/** The tool calls of a turn by their ids. */
export class ToolIndex {
  readonly #calls = new Map<string, ToolCall>()

  get size(): number {
    return this.#calls.size
  }

  /** The first sighting counts, unless it came before the call's input. */
  register(toolUseId: string, name: string, input: Record<string, unknown>): void {
    const known = this.#calls.get(toolUseId)
    if (!known || (isEmpty(known.input) && !isEmpty(input))) this.#calls.set(toolUseId, { name, input })
  }

  has = (toolUseId: string): boolean => this.#calls.has(toolUseId)
  getEntry = (toolUseId: string): ToolCall | undefined => this.#calls.get(toolUseId)
  getName = (toolUseId: string): string | undefined => this.#calls.get(toolUseId)?.name
  getInput = (toolUseId: string): Record<string, unknown> | undefined => this.#calls.get(toolUseId)?.input
}

/** What a turn remembers of its tool calls. */
export class TurnToolCalls {
  readonly index = new ToolIndex()
  readonly startedIds = new Set<string>()
  /** Running subagents, with the response that started each. */
  readonly #parentTasks = new Map<string, number>()
  #response = 0

  /** The calls that come from now on belong to a later response. */
  endResponse(): void {
    this.#response += 1
  }

  startParentTask(toolUseId: string): void {
    if (!this.#parentTasks.has(toolUseId)) this.#parentTasks.set(toolUseId, this.#response)
  }

  endParentTask(toolUseId: string): void {
    this.#parentTasks.delete(toolUseId)
  }

  /**
   * The subagent that an unassigned call can only belong to. A call from the response
   * that started the subagent runs beside it, not inside.
   */
  inferParent(toolUseId: string): string | undefined {
    const [task, ...others] = this.#parentTasks
    if (!task || others.length > 0) return undefined
    const [taskId, response] = task
    return taskId === toolUseId || response === this.#response ? undefined : taskId
  }
}

/** Where events come from: the response, and the session whose files describe its tool calls. */
export interface ToolCallOrigin {
  turnId?: string
  /** The subagent's call, when the agent program names it. */
  parentToolUseId?: string
  sessionDir?: string
}

/** The tool calls among the blocks that are new, or about which there is more to say. */
export const extractToolStarts = (
  blocks: readonly ResponseBlock[],
  calls: TurnToolCalls,
  origin: ToolCallOrigin,
): AgentEventOf<'tool_start'>[] =>
  blocks.flatMap(block => (block.type === 'tool_use' ? (toolStartOf(block, calls, origin) ?? []) : []))

function toolStartOf(
  block: ToolUseBlock,
  calls: TurnToolCalls,
  { turnId, parentToolUseId, sessionDir }: ToolCallOrigin,
): AgentEventOf<'tool_start'> | undefined {
  const { id: toolUseId, name: toolName, input } = block
  calls.index.register(toolUseId, toolName, input)
  const parent = parentToolUseId ?? calls.inferParent(toolUseId)
  const { intent, displayName } = extractToolMetadata(block, sessionDir)
  if (calls.startedIds.has(toolUseId) && isEmpty(input) && !intent && !displayName) return undefined

  calls.startedIds.add(toolUseId)
  if (PARENT_TASK_TOOLS.includes(toolName)) calls.startParentTask(toolUseId)
  const { _intent, _displayName, ...shownInput } = input
  return {
    type: 'tool_start',
    toolName,
    toolUseId,
    input: shownInput,
    intent,
    displayName,
    turnId,
    parentToolUseId: parent,
  }
}

/** What the model said the call is for. A shell command's description says it too. */
function extractToolMetadata({ id, name, input }: ToolUseBlock, sessionDir?: string): ToolMetadata {
  const ids = [id, ...(id.includes('|') ? [id.slice(0, id.indexOf('|'))] : [])]
  let metadata = ids.map(toolUseId => toolMetadataStore.get(toolUseId, sessionDir)).find(Boolean)
  if (!metadata) {
    metadata = { intent: textOrNothing(input._intent), displayName: textOrNothing(input._displayName) }
    const { intent, displayName } = metadata
    debug(
      `extractToolMetadata: store miss for ${name} (${ids.join(', ')}), _intent: ${Boolean(intent)}, _displayName: ${Boolean(displayName)}`,
    )
  }
  const description = name === 'Bash' ? textOrNothing(input.description) : undefined
  return { intent: metadata.intent || description, displayName: metadata.displayName }
}

/** The results in a message, each followed by what it says about work in the background. */
export function extractToolResults(
  { message, tool_use_result: value }: Pick<SdkToolResultsMessage, 'message' | 'tool_use_result'>,
  calls: TurnToolCalls,
  { turnId, parentToolUseId }: ToolCallOrigin,
): AgentEvent[] {
  const blocks = typeof message.content === 'string' ? [] : message.content
  const results = blocks.filter(block => block.type === 'tool_result')
  if (results.length > 0) {
    return results.flatMap(block => {
      const isError = block.is_error ?? isToolResultError(block.content)
      return toolResultOf(block.tool_use_id, block.content, isError, block, calls, { turnId, parentToolUseId })
    })
  }
  if (value === undefined) return []
  const toolUseId = parentToolUseId ?? `fallback-${turnId ?? 'unknown'}`
  return toolResultOf(toolUseId, value, isToolResultError(value), value, calls, { turnId })
}

function toolResultOf(
  toolUseId: string,
  content: unknown,
  isError: boolean,
  structured: unknown,
  calls: TurnToolCalls,
  origin: ToolCallOrigin,
): AgentEvent[] {
  const call = calls.index.getEntry(toolUseId)
  const result = serializeResult(content)
  calls.endParentTask(toolUseId)
  return [
    {
      type: 'tool_result',
      toolUseId,
      toolName: call?.name,
      result,
      ...structuredContentFields(structured),
      isError,
      input: call?.input,
      ...origin,
    },
    ...(call ? detectBackgroundEvents(toolUseId, call, result, isError, origin.turnId) : []),
  ]
}

function detectBackgroundEvents(
  toolUseId: string,
  { name, input }: ToolCall,
  result: string,
  isError: boolean,
  turnId?: string,
): AgentEvent[] {
  if (name === 'KillShell') {
    const shellId = textOrNothing(input.shell_id)
    return shellId ? [{ type: 'shell_killed', shellId, turnId }] : []
  }
  if (isError) return []
  const intent = textOrNothing(input._intent)
  if (PARENT_TASK_TOOLS.includes(name) && input.run_in_background === true) {
    const taskId = /agentId:\s*([\w-]+)/.exec(result)?.[1]
    return taskId ? [{ type: 'task_backgrounded', toolUseId, taskId, turnId, intent }] : []
  }
  if (name !== 'Bash') return []
  const shellId = (/shell_id:\s*([\w-]+)/.exec(result) ?? /"backgroundTaskId":\s*"([\w-]+)"/.exec(result))?.[1]
  if (!shellId) return []
  return [
    {
      type: 'shell_backgrounded',
      toolUseId,
      shellId,
      turnId,
      intent: intent ?? textOrNothing(input.description),
      command: textOrNothing(input.command),
    },
  ]
}

/** The machine-readable part of a result, which some tool servers spell differently. */
function structuredContentFields(value: unknown): { structuredContent?: Record<string, unknown> } {
  if (!isRecord(value)) return {}
  const content = value.structuredContent ?? value.structured_content
  return isRecord(content) ? { structuredContent: content } : {}
}

function serializeResult(value: unknown): string {
  if (typeof value === 'string') return value
  if (value === undefined || value === null) return ''
  try {
    return JSON.stringify(value, null, 2)
  } catch {
    return '[Result contains non-serializable data]'
  }
}

const isToolResultError = (value: unknown): boolean =>
  typeof value === 'string'
    ? /^\s*(?:\[ERROR\]|Error:|error:)/.test(value)
    : isRecord(value) && (value.is_error === true || 'error' in value)

const isEmpty = (input: Record<string, unknown>): boolean => Object.keys(input).length === 0
const textOrNothing = (value: unknown): string | undefined => (typeof value === 'string' && value ? value : undefined)
