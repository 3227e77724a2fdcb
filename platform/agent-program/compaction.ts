import type { ApiMessage, RequestBlock } from '../agent-sdk/messages-api'
import { ApiFailure } from './api-failure'
import { installProviderRecorder } from './provider-recorder'
import type { Conversation, QueryScope } from './query-scope'
import { roomForConversation } from './request-body'

const SYSTEM =
  'You write summaries with which another assistant goes on with a conversation. Answer with the summary only.'

const REQUEST = `Above is the record of a conversation between a user and an assistant with tools. It has become too long and will be replaced by your summary. Write down what is needed to go on as if nothing had happened:

1. What the user wants, in their own words where they matter, with every rule and preference they gave.
2. What has been done: files, commands, sources and their results, with full paths and names.
3. What was found out or decided, and why. Errors, and how they were solved.
4. What is going on right now, what is left to do, and the next step.

Write in the language of the conversation.`

const CONTINUATION = `This conversation goes on from an earlier part that became too long. Its summary:

`

/** Long results matter less than what was made of them. */
const MAX_RESULT_CHARS = 4_000

/** Replaces the conversation so far by a summary of it. */
export async function compactConversation(
  scope: QueryScope,
  { store, model, parentToolUseId }: Conversation,
  wishes = '',
): Promise<void> {
  const isMain = parentToolUseId === null
  if (isMain) await scope.parent.send({ type: 'system', subtype: 'status', status: 'compacting' })
  const record = store.messages(model).map(retell).join('\n\n')
  const blocks = await scope.ask({
    system: SYSTEM,
    // As a text of its own the record needs neither the tools nor the reasoning that belong to it.
    messages: [{ role: 'user', content: `${record}\n\n---\n\n${REQUEST}${wishes && `\n\nAlso mind: ${wishes}`}` }],
  })
  const summary = blocks.flatMap(block => (block.type === 'text' ? [block.text] : [])).join('')
  if (!summary.trim()) throw new ApiFailure('The model gave no summary.', { errorType: 'api_error' })
  store.replaceBySummary(CONTINUATION + summary.trim())
  if (isMain) await scope.parent.send({ type: 'system', subtype: 'compact_boundary' })
}

/** Makes room before the next request. Without a summary the conversation goes on as it is, as long as it fits. */
export async function compactWhenFull(scope: QueryScope, conversation: Conversation): Promise<void> {
  const room = roomForConversation(conversation.model, scope.options, scope.env)
  if (conversation.store.contextTokens < room) return
  try {
    await compactConversation(scope, conversation)
  } catch (error) {
    if (!(error instanceof ApiFailure)) throw error
  }
}

/**
 * For a request that was refused as too long: nobody knows the windows of all models. False when it would not help.
 */
export async function makeRoom(scope: QueryScope, conversation: Conversation): Promise<boolean> {
  const { store, model } = conversation
  if (store.messages(model).length < 2) return false
  const question = store.openQuestion
  if (question) store.withdrawLastUserMessage()
  try {
    await compactConversation(scope, conversation)
    installProviderRecorder().forgetFailure()
    return true
  } catch (error) {
    if (!(error instanceof ApiFailure)) throw error
    return false
  } finally {
    if (question) store.addUserMessage(question)
  }
}

function retell({ role, content }: ApiMessage): string {
  const text = typeof content === 'string' ? content : content.map(retellBlock).filter(Boolean).join('\n')
  return `<${role}>\n${text}\n</${role}>`
}

function retellBlock(block: RequestBlock): string {
  switch (block.type) {
    case 'text':
      return block.text
    case 'image':
      return '[Image]'
    case 'tool_use':
      return `[Calls ${block.name} with ${shortened(JSON.stringify(block.input))}]`
    case 'tool_result': {
      const { content } = block
      const text = typeof content === 'string' ? content : content.map(retellBlock).join('\n')
      return `[${block.is_error ? 'Failure' : 'Result'}: ${shortened(text)}]`
    }
    default:
      return ''
  }
}

const shortened = (text: string): string =>
  text.length <= MAX_RESULT_CHARS
    ? text
    : `${text.slice(0, MAX_RESULT_CHARS / 2)}\n[…]\n${text.slice(-MAX_RESULT_CHARS / 2)}`
