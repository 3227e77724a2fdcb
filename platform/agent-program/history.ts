import type { ApiMessage, RequestBlock, ResponseBlock, ToolResultBlock, ToolUseBlock } from '../agent-sdk/messages-api'

/** One line of a stored conversation. */
export type SessionEntry =
  | { type: 'user'; uuid: string; content: RequestBlock[] }
  /** A model response, as received. */
  | { type: 'assistant'; id: string; model: string; content: ResponseBlock[]; contextTokens: number }
  /** The endpoint refuses this user entry, and would refuse every request that holds it. */
  | { type: 'withdrawn'; uuid: string }
  /** Stands for everything before it. */
  | { type: 'summary'; text: string }

interface Message extends ApiMessage {
  content: RequestBlock[]
}

const INTERRUPTED = 'The call was interrupted before it gave a result.'

/**
 * The conversation as the API accepts it: user and model take turns, every tool call is answered,
 * and no text is empty.
 */
export function apiMessages(entries: readonly SessionEntry[], model: string): ApiMessage[] {
  const withdrawn = new Set(entries.flatMap(entry => (entry.type === 'withdrawn' ? [entry.uuid] : [])))
  const summary = entries.findLastIndex(entry => entry.type === 'summary')
  const messages: Message[] = []
  for (const entry of entries.slice(Math.max(summary, 0))) {
    if (entry.type === 'summary') add(messages, 'user', [{ type: 'text', text: entry.text }])
    if (entry.type === 'user' && !withdrawn.has(entry.uuid)) add(messages, 'user', entry.content)
    if (entry.type === 'assistant') {
      // Reasoning is signed for the model that did it.
      const isForeign = entry.model !== model
      add(messages, 'assistant', isForeign ? entry.content.filter(block => !isReasoning(block)) : entry.content)
    }
  }
  return answerOpenCalls(messages)
}

export const isToolUse = (block: RequestBlock): block is ToolUseBlock => block.type === 'tool_use'
const isToolResult = (block: RequestBlock): block is ToolResultBlock => block.type === 'tool_result'
const isReasoning = (block: RequestBlock): boolean => block.type === 'thinking' || block.type === 'redacted_thinking'

function add(messages: Message[], role: ApiMessage['role'], content: readonly RequestBlock[]): void {
  const blocks = content.filter(block => block.type !== 'text' || block.text.trim() !== '')
  if (blocks.length === 0) return
  const last = messages.at(-1)
  if (last?.role === role) last.content.push(...blocks)
  else messages.push({ role, content: blocks })
}

function answerOpenCalls(messages: Message[]): Message[] {
  const answered: Message[] = []
  for (const [index, message] of messages.entries()) {
    answered.push(message)
    const calls = message.role === 'assistant' ? message.content.filter(isToolUse) : []
    if (calls.length === 0) continue
    let next = messages[index + 1]
    if (!next) {
      next = { role: 'user', content: [] }
      answered.push(next)
    }
    const results = next.content.filter(isToolResult)
    const missing = calls.filter(call => !results.some(result => result.tool_use_id === call.id))
    next.content = [
      ...results,
      ...missing.map(
        (call): ToolResultBlock => ({
          type: 'tool_result',
          tool_use_id: call.id,
          content: INTERRUPTED,
          is_error: true,
        }),
      ),
      ...next.content.filter(block => !isToolResult(block)),
    ]
  }
  return answered
}
