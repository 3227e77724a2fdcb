import { isDeepStrictEqual } from 'node:util'
import type { ApiMessage, ResponseBlock, StopReason, ToolUseBlock } from '../agent-sdk/messages-api'
import type { SdkToolResultBlock } from '../agent-sdk/types'
import { ApiFailure, type StreamSurroundings, streamResponse } from './api-client'
import { changeConversation, compactWhenFull, waysToMakeRoom } from './compaction'
import { isToolUse, type SessionEntry, type Withdrawal } from './history'
import { apiTools } from './offered-tools'
import { installProviderRecorder } from './provider-recorder'
import type { Conversation, QueryScope } from './query-scope'
import { buildRequest, type RequestContent } from './request-body'
import type { ReceivedResponse } from './response-assembly'
import { ANSWER_TOOL, ResponseRelay } from './response-relay'
import { failed, INTERRUPTED, runToolCalls } from './tool-calls'
import { sparingTheQuestion, withdrawalsFor } from './withdrawals'

/** Endpoints run their own tools, such as a search, in pieces. */
export const MAX_PAUSES = 5

/** Why a turn may end before its answer is complete. */
export const SHORTFALLS = {
  max_output_tokens: 'The answer reached the limit for output tokens.',
  context_window_exceeded: "The answer reached the end of the model's context window.",
  refusal: 'The model declined to answer.',
  empty_answer: 'The model ended its turn without an answer.',
  max_turns: 'The turn may take no further response.',
}

export interface TurnEnd {
  /** The text of the last response. */
  text: string
  structuredOutput?: unknown
  shortfall?: keyof typeof SHORTFALLS
}

const SHORTFALL_OF: Partial<Record<StopReason, TurnEnd['shortfall']>> = {
  max_tokens: 'max_output_tokens',
  model_context_window_exceeded: 'context_window_exceeded',
  refusal: 'refusal',
}

/** Asks the model and runs the tools that it wants, until it wants no more. */
export async function runTurnLoop(scope: QueryScope, conversation: Conversation): Promise<TurnEnd> {
  // A subagent works as long as it needs.
  const maxTurns = (conversation.parentToolUseId === null && scope.options.maxTurns) || Number.POSITIVE_INFINITY
  let pauses = 0
  for (let turn = 1; ; turn++) {
    const response = await nextResponse(scope, conversation)
    if (!response) return { text: '' }
    const text = textOf(response.content)
    const calls = response.content.filter(isToolUse)
    const faultOf = (call: ToolUseBlock) => response.inputFaults.get(response.content.indexOf(call))
    const answer = calls.find(call => call.name === ANSWER_TOOL && !faultOf(call))
    if (answer) return { text, structuredOutput: answer.input }

    const cut = SHORTFALL_OF[response.stop_reason ?? 'end_turn']
    if (calls.length === 0) {
      // The endpoint goes on when it gets back what it has said so far.
      const isPaused = response.stop_reason === 'pause_turn'
      if (isPaused && ++pauses <= MAX_PAUSES) continue
      return { text, shortfall: cut ?? (text.trim() && !isPaused ? undefined : 'empty_answer') }
    }
    const shortfall = cut ?? (turn >= maxTurns ? 'max_turns' : undefined)
    await answerCalls(scope, conversation, calls, call => {
      if (shortfall) return `The call has not been run. ${SHORTFALLS[shortfall]}`
      if (scope.parent.interrupted.aborted) return INTERRUPTED
      const fault = faultOf(call)
      return fault && `The call has not been run: its arguments are no valid JSON (${fault}). Send it again.`
    })
    // What was said on the way to the tools is no answer.
    if (!cut && scope.parent.interrupted.aborted) return { text: '' }
    if (shortfall) return { text, shortfall }
    await compactWhenFull(scope, conversation)
  }
}

/** Each result is stored as it comes: a stop or a crash must not make finished work look undone. */
async function answerCalls(
  scope: QueryScope,
  conversation: Conversation,
  calls: ToolUseBlock[],
  obstacleTo: (call: ToolUseBlock) => string | undefined,
): Promise<void> {
  const { store, parentToolUseId } = conversation
  const results = new Map<string, SdkToolResultBlock>()
  const keep = (result: SdkToolResultBlock) => {
    const { structuredContent: _, ...forModel } = result
    store.addUserMessage([forModel])
    results.set(result.tool_use_id, result)
  }
  for (const call of calls) {
    const obstacle = obstacleTo(call)
    if (obstacle) keep(failed(call, obstacle))
  }
  const open = calls.filter(({ id }) => !results.has(id))
  const notes = await runToolCalls(scope, conversation, open, keep)
  const texts = notes.map(({ text }) => ({ type: 'text' as const, text }))
  const promptIds = notes.flatMap(note => note.promptIds)
  store.addNotes(texts, promptIds)
  if (promptIds.length > 0) await scope.parent.send({ type: 'system', subtype: 'prompt_stored', prompt_ids: promptIds })
  const content = [...calls.flatMap(({ id }) => results.get(id) ?? []), ...texts]
  await scope.parent.send({ type: 'user', message: { role: 'user', content }, parent_tool_use_id: parentToolUseId })
}

/** Nothing when the turn was interrupted while it waited for another attempt. */
async function nextResponse(scope: QueryScope, conversation: Conversation): Promise<ReceivedResponse | undefined> {
  const { model, signal, parentToolUseId } = conversation
  const relay = new ResponseRelay(scope, conversation)
  const keepPart = () => relay.keepPart()
  process.once('exit', keepPart)
  try {
    const response = await askAsAccepted(scope, conversation, relay)
    scope.usage.add(model, response.usage)
    return await relay.finish(response)
  } catch (error) {
    keepPart()
    const isAbort = error instanceof Error && error.name === 'AbortError'
    if (isAbort && scope.parent.interrupted.aborted && !signal.aborted) return undefined
    if (!(error instanceof ApiFailure)) throw error
    // What a proxy's page says is no error of the API; the result alone tells it.
    if (parentToolUseId === null && !error.details.isHtmlPage) await relay.fail(error.code, error.text)
    throw error
  } finally {
    process.off('exit', keepPart)
  }
}

/** Asks again without what the endpoint refuses, as long as that leaves the user's question. */
async function askAsAccepted(
  scope: QueryScope,
  conversation: Conversation,
  relay: ResponseRelay,
): Promise<ReceivedResponse> {
  const { store, model } = conversation
  const ways = waysToMakeRoom(scope, conversation)
  const leftOut: Withdrawal[] = []
  let planned: SessionEntry[] = []
  for (;;) {
    const messages = store.messages(model, planned)
    const request = buildRequest(requestContent(scope, conversation, messages), scope.options, scope.env)
    try {
      return await streamResponse(request, surroundingsOf(scope, conversation), event => {
        if (planned.length > 0) {
          void changeConversation(scope, conversation, planned.splice(0))
          installProviderRecorder().forgetFailure()
        }
        relay.take(event)
      })
    } catch (error) {
      if (!(error instanceof ApiFailure)) throw error
      const way = error.isTooLong ? await ways.next() : undefined
      if (way && !way.done) {
        planned = way.value
        continue
      }
      const refused = withdrawalsFor(error, store, messages)
      const more = sparingTheQuestion(refused, store).filter(
        one => !leftOut.some(known => isDeepStrictEqual(known, one)),
      )
      if (more.length === 0) {
        store.append(...refused)
        throw error
      }
      leftOut.push(...more)
      planned = [...planned, ...more]
    }
  }
}

const surroundingsOf = ({ env, sessionId, parent }: QueryScope, { signal }: Conversation): StreamSurroundings => ({
  env,
  sessionId,
  signal,
  interrupted: parent.interrupted,
  onWait: seconds => void parent.send({ type: 'system', subtype: 'retry_wait', wait_seconds: seconds }),
})

function requestContent(
  { options, env }: QueryScope,
  conversation: Conversation,
  messages: ApiMessage[],
): RequestContent {
  const { model, systemPrompt, parentToolUseId } = conversation
  const tools = apiTools(conversation.tools.values(), env)
  const content = {
    model,
    system: systemPrompt,
    systemChangesAt: options.systemPromptChangesAt,
    messages,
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
