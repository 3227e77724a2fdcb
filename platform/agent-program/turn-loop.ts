import type { ApiResponse, RequestBlock, ResponseBlock, ToolUseBlock } from '../agent-sdk/messages-api'
import type { SdkToolResultBlock } from '../agent-sdk/types'
import { ApiFailure, streamResponse } from './api-client'
import { compactWhenFull, makeRoom } from './compaction'
import { isToolUse } from './history'
import { apiTools } from './offered-tools'
import type { Conversation, QueryScope } from './query-scope'
import { buildRequest, type RequestContent } from './request-body'
import { ANSWER_TOOL, ResponseRelay } from './response-relay'
import { failed, INTERRUPTED, runToolCalls } from './tool-calls'

export interface TurnEnd {
  /** The text of the last response. */
  text: string
  structuredOutput?: unknown
  /** Why the turn ended before its answer was complete. */
  limit?: 'output_tokens' | 'turns'
}

/** Asks the model and runs the tools that it wants, until it wants no more. */
export async function runTurnLoop(scope: QueryScope, conversation: Conversation): Promise<TurnEnd> {
  const { store, parentToolUseId } = conversation
  // A subagent works as long as it needs.
  const maxTurns = (parentToolUseId === null && scope.options.maxTurns) || Number.POSITIVE_INFINITY
  for (let turn = 1; ; turn++) {
    const response = await nextResponse(scope, conversation)
    const text = textOf(response.content)
    const calls = response.content.filter(isToolUse)
    const answer = calls.find(call => call.name === ANSWER_TOOL)
    if (answer) return { text, structuredOutput: answer.input }

    const limit = response.stop_reason === 'max_tokens' ? 'output_tokens' : turn >= maxTurns ? 'turns' : undefined
    if (calls.length > 0) {
      const content = limit
        ? calls.map(call => failed(call, LIMIT_TEXTS[limit]))
        : await answerCalls(scope, conversation, calls)
      store.addUserMessage(content.map(withoutStructuredContent))
      await scope.parent.send({ type: 'user', message: { role: 'user', content }, parent_tool_use_id: parentToolUseId })
    }
    if (limit === 'output_tokens') return { text, limit }
    if (calls.length === 0) return { text }
    // What was said on the way to the tools is no answer.
    if (scope.parent.interrupted.aborted) return { text: '' }
    if (limit) return { text, limit }
    await compactWhenFull(scope, conversation)
  }
}

const LIMIT_TEXTS = {
  output_tokens: 'The call was cut off by the limit for the length of an answer and has not been run.',
  turns: 'The call has not been run, because the turn may take no further response.',
}

const answerCalls = async (scope: QueryScope, conversation: Conversation, calls: ToolUseBlock[]) =>
  scope.parent.interrupted.aborted
    ? calls.map(call => failed(call, INTERRUPTED))
    : runToolCalls(scope, conversation, calls)

async function nextResponse(scope: QueryScope, conversation: Conversation, mayMakeRoom = true): Promise<ApiResponse> {
  const { env, sessionId, options, usage } = scope
  const { model, store, signal, parentToolUseId } = conversation
  const relay = new ResponseRelay(scope, conversation)
  const keepPart = () => relay.keepPart()
  process.once('exit', keepPart)
  try {
    const request = buildRequest(requestContent(scope, conversation), options, env)
    const response = await streamResponse(request, { env, sessionId, signal }, event => relay.take(event))
    usage.add(model, response.usage)
    return await relay.finish(response)
  } catch (error) {
    keepPart()
    if (!(error instanceof ApiFailure)) throw error
    if (mayMakeRoom && error.isTooLong && (await makeRoom(scope, conversation))) {
      return await nextResponse(scope, conversation, false)
    }
    if (error.isAboutContent) store.withdrawLastUserMessage()
    // What a proxy's page says is no error of the API; the result alone tells it.
    if (parentToolUseId === null && !error.details.isHtmlPage) await relay.fail(error.code, error.text)
    throw error
  } finally {
    process.off('exit', keepPart)
  }
}

function requestContent({ options, env }: QueryScope, conversation: Conversation): RequestContent {
  const { model, store, systemPrompt, parentToolUseId } = conversation
  const tools = apiTools(conversation.tools.values(), env)
  const content = {
    model,
    system: systemPrompt,
    messages: store.messages(model),
    // Marking what is asked only once would cost more than it saves.
    isContinued: options.maxTurns !== 1,
  }
  const { outputFormat } = options
  if (!outputFormat || parentToolUseId !== null) return { ...content, tools }
  const answerTool = { name: ANSWER_TOOL, description: 'Gives the answer.', input_schema: outputFormat.schema }
  return {
    ...content,
    tools: [...tools, answerTool],
    toolChoice: tools.length > 0 ? { type: 'any' } : { type: 'tool', name: ANSWER_TOOL },
  }
}

const textOf = (content: readonly ResponseBlock[]): string =>
  content.flatMap(block => (block.type === 'text' ? [block.text] : [])).join('')

function withoutStructuredContent(block: SdkToolResultBlock | RequestBlock): RequestBlock {
  if (!('structuredContent' in block)) return block
  const { structuredContent: _, ...result } = block
  return result
}
