/*
 * Drives one turn: it asks the model, answers the tool calls in the response and asks again, until
 * a response ends the turn or a limit does. The loop decides what each response means, while the
 * functions below it run the calls, guard a single request and rebuild one that the endpoint
 * refuses. The rounds are linked by the conversation's store: results and notes are written there,
 * and the next request is built from it. Every call therefore needs its result in the store before
 * the model is asked again.
 */
import { isDeepStrictEqual } from 'node:util'
import { strangersText } from '../../common/strangers-text'
import type { ApiMessage, ResponseBlock, StopReason, ToolUseBlock } from '../agent-sdk/messages-api'
import type { SdkToolResultBlock } from '../agent-sdk/types'
import { ApiFailure, type StreamSurroundings, streamResponse } from './api-client'
import { changeConversation, compactWhenFull, waysToMakeRoom } from './compaction'
import { isToolUse, type SessionEntry, type Withdrawal } from './history'
import { apiTools } from './offered-tools'
import type { Conversation, QueryScope } from './query-scope'
import { Repetition } from './repetition'
import { buildRequest, type RequestContent } from './request-body'
import type { ReceivedResponse } from './response-assembly'
import { ANSWER_TOOL, ResponseRelay } from './response-relay'
import { failed, INTERRUPTED, runToolCalls } from './tool-calls'
import { sparingTheQuestion, withdrawalsFor } from './withdrawals'

/** Endpoints run their own tools, such as a search, in pieces. */
export const MAX_PAUSES = 5

/** Why a turn may end before its answer is complete, as the model reads it. */
const SHORTFALLS = {
  answer_too_long: 'The answer reached the limit for output tokens.',
  context_full: "The answer reached the end of the model's context window.",
  answer_refused: 'The model declined to answer.',
  empty_answer: 'The model ended its turn without an answer.',
  max_turns: 'The turn may take no further response.',
  going_in_circles: 'The model made the same calls with the same results again and again.',
}

const ANSWER_REMINDER = `<system-reminder>
Your last response held nothing that the user can read. Answer now, or say in a sentence or two what you have done. Write no <think> tags.
</system-reminder>`

export interface TurnEnd {
  /** The text of the last response. */
  text: string
  structuredOutput?: unknown
  /**
   * Left out when the turn ended as it should, and also when it was interrupted.
   */
  shortfall?: keyof typeof SHORTFALLS
}

const SHORTFALL_OF: Partial<Record<StopReason, TurnEnd['shortfall']>> = {
  max_tokens: 'answer_too_long',
  model_context_window_exceeded: 'context_full',
  refusal: 'answer_refused',
}

/** Asks the model and runs the tools that it wants, until it wants no more. */
export async function runTurnLoop(scope: QueryScope, conversation: Conversation): Promise<TurnEnd> {
  // A subagent works as long as it needs.
  const maxTurns = (conversation.parentToolUseId === null && scope.options.maxTurns) || Number.POSITIVE_INFINITY
  const repetition = new Repetition()
  let pauses = 0
  let hasAskedAgain = false
  let hasWorked = false
  // Every response counts as a turn, including one that paused or held nothing.
  for (let turn = 1; ; turn++) {
    // Pauses are counted over the whole turn and never reset, so from the fifth on the relay is
    // told that no more may follow.
    const response = await nextResponse(scope, conversation, pauses < MAX_PAUSES)
    if (!response) return { text: '' }
    const text = textOf(response.content)
    const calls = response.content.filter(isToolUse)
    // Faults are filed by the position of the block in the response, not by the id of the call.
    const faultOf = (call: ToolUseBlock) => response.inputFaults.get(response.content.indexOf(call))
    // An answer with broken arguments does not count. It goes on as an ordinary call and gets the
    // fault as its result.
    const answer = calls.find(call => call.name === ANSWER_TOOL && !faultOf(call))
    // The answer ends the turn at once, so other calls in the same response are not run.
    if (answer) return { text, structuredOutput: answer.input }

    const cut = SHORTFALL_OF[response.stop_reason ?? 'end_turn']
    if (calls.length === 0) {
      // The endpoint goes on when it gets back what it has said so far.
      if (response.stop_reason === 'pause_turn') {
        pauses++
        continue
      }
      if (cut || text.trim()) return { text, shortfall: cut }
      // Finished work is no failure, even if the model finds no word for it.
      if (hasAskedAgain || turn >= maxTurns) return { text: '', shortfall: hasWorked ? undefined : 'empty_answer' }
      hasAskedAgain = true
      if (!hasWorked) await tellAskingAgain(scope, conversation)
      conversation.store.addNotes([{ type: 'text', text: ANSWER_REMINDER }])
      continue
    }
    // Calls in a response that was cut off, or in the last one allowed, are not run. They still
    // get a result that says why.
    const shortfall = cut ?? (turn >= maxTurns ? 'max_turns' : undefined)
    const results = await answerCalls(scope, conversation, calls, call => {
      if (shortfall) return `The call has not been run. ${SHORTFALLS[shortfall]}`
      if (scope.parent.interrupted.aborted) return INTERRUPTED
      const fault = faultOf(call)
      return fault && `The call has not been run: its arguments are no valid JSON (${fault}). Send it again.`
    })
    // What was said on the way to the tools is no answer.
    if (!cut && scope.parent.interrupted.aborted) return { text: '' }
    if (shortfall) return { text, shortfall }
    if (repetition.note(calls, results)) return { text, shortfall: 'going_in_circles' }
    // One result without an error is enough. If all calls failed, a later silence still counts as
    // an empty answer.
    hasWorked ||= results.some(({ is_error }) => !is_error)
    // Done between two rounds, when every call of the last response has been answered.
    await compactWhenFull(scope, conversation)
  }
}

/** Each result is stored as it comes: a stop or a crash must not make finished work look undone. */
async function answerCalls(
  scope: QueryScope,
  conversation: Conversation,
  calls: ToolUseBlock[],
  obstacleTo: (call: ToolUseBlock) => string | undefined,
): Promise<SdkToolResultBlock[]> {
  const { store, parentToolUseId } = conversation
  const results = new Map<string, SdkToolResultBlock>()
  // The store gets a copy for the model, without the structured content and with its text passed
  // through `strangersText`. The map keeps the result as it came, for the application and for the
  // check on repetition.
  const keep = (result: SdkToolResultBlock) => {
    const { structuredContent: _, ...forModel } = result
    store.addUserMessage([{ ...forModel, content: forPrompt(forModel.content) }])
    results.set(result.tool_use_id, result)
  }
  for (const call of calls) {
    const obstacle = obstacleTo(call)
    if (obstacle) keep(failed(call, obstacle))
  }
  // Calls that met an obstacle already have their result and must not run.
  const open = calls.filter(({ id }) => !results.has(id))
  const notes = await runToolCalls(scope, conversation, open, keep)
  const texts = notes.map(({ text }) => ({ type: 'text' as const, text }))
  const promptIds = notes.flatMap(note => note.promptIds)
  store.addNotes(texts, promptIds)
  // Sent only after the notes are stored, so that the application is not told of a prompt that
  // could still be lost.
  if (promptIds.length > 0) await scope.parent.send({ type: 'system', subtype: 'prompt_stored', prompt_ids: promptIds })
  // Results arrive as the tools finish. If calls a, b and c finish as c, a, b, they are still
  // passed on as a, b, c.
  const inOrder = calls.flatMap(({ id }) => results.get(id) ?? [])
  const content = [...inOrder, ...texts]
  await scope.parent.send({ type: 'user', message: { role: 'user', content }, parent_tool_use_id: parentToolUseId })
  return inOrder
}

/** What a tool found is the work of others. The application shows it as it came. */
const forPrompt = (content: SdkToolResultBlock['content']): SdkToolResultBlock['content'] =>
  typeof content === 'string'
    ? strangersText(content)
    : content.map(block => (block.type === 'text' ? { ...block, text: strangersText(block.text) } : block))

async function tellAskingAgain({ parent }: QueryScope, { parentToolUseId }: Conversation): Promise<void> {
  if (parentToolUseId === null) await parent.send({ type: 'system', subtype: 'status', status: 'asking_again' })
}

/** Nothing when the turn was interrupted while it waited for another attempt. */
async function nextResponse(
  scope: QueryScope,
  conversation: Conversation,
  mayPause: boolean,
): Promise<ReceivedResponse | undefined> {
  const { model, signal } = conversation
  const relay = new ResponseRelay(scope, conversation, mayPause)
  const keepPart = () => relay.keepPart()
  // Handlers for the exit of the process can do synchronous work only. The function is held in a
  // constant because `off` needs the very same one to remove it.
  process.once('exit', keepPart)
  try {
    const response = await askAsAccepted(scope, conversation, relay)
    // Counted before the relay finishes, so the tokens are on record even if that step fails.
    scope.usage.add(model, response.usage)
    // Awaited here so that a failure in finishing also passes through the catch, and the exit
    // handler stays until the end.
    return await relay.finish(response)
  } catch (error) {
    keepPart()
    const isAbort = error instanceof Error && error.name === 'AbortError'
    // An abort is taken as an interruption only while the conversation's own signal is untouched.
    // Otherwise it goes up as an error.
    if (isAbort && scope.parent.interrupted.aborted && !signal.aborted) return undefined
    if (error instanceof ApiFailure) relay.dropCalls()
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
  // Changes to try with the next request. They are laid over the stored messages and not stored
  // until the endpoint accepts them.
  let planned: SessionEntry[] = []
  for (;;) {
    const messages = store.messages(model, planned)
    const request = buildRequest(requestContent(scope, conversation, messages), scope.options, scope.env)
    try {
      return await streamResponse(request, surroundingsOf(scope, conversation), event => {
        // The first event shows that the request was accepted, so the plan is now made permanent.
        // `splice(0)` empties it in the same step, so later events do not store it again.
        if (planned.length > 0) {
          void changeConversation(scope, conversation, planned.splice(0))
        }
        relay.take(event)
      })
    } catch (error) {
      if (!(error instanceof ApiFailure)) throw error
      const refused = withdrawalsFor(error, store, messages)
      // The endpoint blames the request, but nothing in it could be singled out. The first time
      // this leaves a `refused` entry behind, and if it happens to a conversation already marked
      // so, a summary is tried.
      const isUnexplained = error.isAboutRequest && refused.length === 0
      // A conversation that is refused again and again goes on from a summary, if the endpoint takes that.
      const needsSummary = error.isTooLong || error.lacksReasoning || (isUnexplained && store.wasRefused)
      const way = needsSummary ? await ways.next() : undefined
      if (way && !way.done) {
        // A way to make room replaces the plan, while the withdrawals below are added to it.
        planned = way.value
        continue
      }
      // Only withdrawals that have not been tried yet justify another attempt. Without this check
      // the same refusal could repeat without end.
      const more = sparingTheQuestion(refused, store).filter(
        one => !leftOut.some(known => isDeepStrictEqual(known, one)),
      )
      if (more.length === 0) {
        // Nothing new is left to try, so what was learnt is stored for later requests before the
        // error goes up.
        store.append(...(isUnexplained ? [{ type: 'refused' as const }] : refused))
        throw error
      }
      leftOut.push(...more)
      planned = [...planned, ...more]
    }
  }
}

const surroundingsOf = ({ env, parent }: QueryScope, { signal }: Conversation): StreamSurroundings => ({
  env,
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
  // Only the main conversation owes an answer in the wanted form. Subagents keep their ordinary
  // tools.
  if (!outputFormat || parentToolUseId !== null) return { ...content, tools }
  const answerTool = { name: ANSWER_TOOL, description: 'Gives the answer.', input_schema: outputFormat.schema }
  // With other tools at hand the model must call one of them or give the answer, so it can work
  // first. With none, it is held to the answer tool.
  return {
    ...content,
    tools: [...tools, answerTool],
    toolChoice: tools.length > 0 ? { type: 'any' } : { type: 'tool', name: ANSWER_TOOL },
  }
}

/**
 * Text blocks are joined without a separator, and other kinds drop out.
 */
const textOf = (content: readonly ResponseBlock[]): string =>
  content.flatMap(block => (block.type === 'text' ? [block.text] : [])).join('')
