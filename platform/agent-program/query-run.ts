/*
 * Answers one user message: checks the options, opens the session, builds the scope and the
 * conversation, announces `init`, runs the turn loop and sends a `result`. Tools reach back
 * through two functions in the scope, one for a side request that isn't stored and one for a
 * subagent with its own transcript. Side requests, subagents and the main loop share the scope,
 * and `runQuery` sends its usage totals with the result. Failures become a result message, except
 * when the application is gone: then the error is thrown on.
 */
import { errorText } from '../../common/error-text'
import { DEFAULT_MODEL } from '../../common/model-catalogue'
import { failureOf, type ModelFailure } from '../../common/sessions/typed-error'
import type { ResponseBlock } from '../agent-sdk/messages-api'
import type { ProgramOptions } from '../agent-sdk/protocol'
import type { SdkResultMessage, SdkUserMessage } from '../agent-sdk/types'
import { ApiFailure, streamResponse } from './api-client'
import { BackgroundWork } from './background-work'
import { compactConversation, compactWhenFull } from './compaction'
import { configFolderOf, helperModel, resolveModel, setting } from './environment'
import { pausedResponse } from './history'
import { offeredTools } from './offered-tools'
import type { ParentLink } from './parent-link'
import { installProviderRecorder } from './provider-recorder'
import { type Conversation, type QueryScope, UsageTotals } from './query-scope'
import type { RemoteServers } from './remote-servers'
import { buildRequest } from './request-body'
import { openSession, SessionStore } from './session-store'
import { loadPluginSkills } from './skills'
import { findStartProblem } from './start-problem'
import { noteUnreadAnswers } from './subagents'
import { systemPromptOf } from './system-prompt'
import type { NestedConversation, SideRequest } from './tools/tool-types'
import { MAX_PAUSES, runTurnLoop } from './turn-loop'

const GO_ON = "The turn was interrupted. Go on with the user's latest message."

export interface QueryStart {
  parent: ParentLink
  options: ProgramOptions
  env: NodeJS.ProcessEnv
  servers: Promise<RemoteServers>
  /** Aborted when the application is gone. */
  signal: AbortSignal
}

type QueryEnd = Pick<SdkResultMessage, 'subtype' | 'is_error' | 'result' | 'failure' | 'structured_output'>

const success = (result: string): QueryEnd => ({ subtype: 'success', is_error: false, result })
const failed = (failure: ModelFailure): QueryEnd => ({ subtype: 'error_during_execution', is_error: true, failure })

/** Answers one user message, from `init` to `result`. */
export async function runQuery(start: QueryStart, message: SdkUserMessage): Promise<void> {
  const { parent, options, env, signal } = start
  const model = resolveModel(env, options.model?.trim() || setting(env, 'ANTHROPIC_MODEL') || DEFAULT_MODEL)
  const usage = new UsageTotals(model, env)
  // Reads the totals when it is called, so it has to come after the work whose usage should count.
  const finish = (end: QueryEnd) =>
    parent.send({ type: 'result', ...end, usage: usage.total, model_usage: usage.byModel })

  const problem = findStartProblem(options, env)
  if (problem) return finish(failed(failureOf(problem)))
  const configFolder = configFolderOf(env)
  const session = openSession(configFolder, options)
  if (!session) return finish(failed(failureOf('conversation_lost')))
  // `send` stamps this id on each message, so it has to be set before `init` goes out.
  parent.sessionId = session.id

  const background = new BackgroundWork((job, end) =>
    parent.send({ type: 'system', subtype: 'task_notification', task_id: job.id, output_file: job.outputFile, ...end }),
  )
  // With the application gone, shells are stopped too; the failure path below leaves them running.
  signal.addEventListener('abort', () => background.stopAll({ shells: true }))
  const scope: QueryScope = {
    options,
    env,
    configFolder,
    sessionId: session.id,
    parent,
    servers: await start.servers,
    skills: await loadPluginSkills(options.plugins),
    background,
    usage,
    signal,
    ask: request => askBeside(scope, model, request),
    // `conversation` is declared further down. That works because this function runs later;
    // calling it before the declaration was reached would throw.
    runConversation: nested => runNested(scope, conversation, nested),
  }
  // Built after `scope`, since `offeredTools` reads the skills and servers from it.
  const conversation: Conversation = {
    store: session.store,
    systemPrompt: systemPromptOf(options.systemPrompt),
    model,
    tools: offeredTools(scope),
    parentToolUseId: null,
    signal,
  }
  await parent.send({ type: 'system', subtype: 'init', tools: [...conversation.tools.keys()] })
  // Checked after `init`, so the application has learnt the session id and the tools before it
  // hears of the failure.
  if (!session.isForkPointFound) return finish(failed(failureOf('branch_point_lost')))

  let end: QueryEnd
  try {
    end = await answer(scope, conversation, message.message.content)
  } catch (error) {
    // An aborted signal throws here, so no result is sent to an application that is gone.
    signal.throwIfAborted()
    // Nobody is left to use what they find.
    background.stopAll({ shells: false })
    const { cleanText } = installProviderRecorder()
    const failure =
      error instanceof ApiFailure
        ? error.toModelFailure(cleanText)
        : failureOf('unknown_error', { reason: cleanText(errorText(error)) })
    end = failed(failure)
  }
  // A subagent ends with this program. What it found has to be there before the application stops reading.
  await background.subagentsEnded()
  // Has to wait for the subagents, and comes before the result, after which the application reads
  // nothing more.
  await noteUnreadAnswers(session.store, background.subagents)
  await finish(end)
}

async function answer(
  scope: QueryScope,
  conversation: Conversation,
  content: SdkUserMessage['message']['content'],
): Promise<QueryEnd> {
  const { store } = conversation
  const text = typeof content === 'string' ? content.trim() : undefined
  if (text === '') {
    // Only the state of the tool servers is wanted.
    const { interrupted } = scope.parent
    // An interruption that has already happened fires no further event, so waiting for one would
    // never end.
    if (!interrupted.aborted) await new Promise(resolve => interrupted.addEventListener('abort', resolve))
    return success('')
  }
  // Takes `/compact` alone or with instructions: "/compact keep the names" yields "keep the
  // names", while "/compactor" is an ordinary message. The `s` flag lets instructions run over
  // several lines.
  const compact = /^\/compact(?:\s+(.*))?$/is.exec(text ?? '')
  if (compact) {
    if (!store.isEmpty) await compactConversation(scope, conversation, compact[1])
    return success('')
  }

  // Runs before the new message is stored, so the summary can't swallow it.
  await compactWhenFull(scope, conversation)
  const { promptId } = scope.options
  // An application that stopped listening before it heard of this, or was killed, sends the message again.
  if (!promptId || !store.holdsPrompt(promptId)) store.addUserMessage(content, promptId)
  else if (!store.openQuestion) store.addUserMessage(GO_ON)
  // Sent after storing and before the turn loop, so the application knows of it even if the answer
  // fails.
  if (promptId) await scope.parent.send({ type: 'system', subtype: 'prompt_stored', prompt_ids: [promptId] })
  const end = await runTurnLoop(scope, conversation)
  if (end.shortfall === 'max_turns') {
    const reason = `Reached maximum number of turns (${scope.options.maxTurns})`
    // The later `subtype` replaces the one that `failed` sets.
    return { ...failed(failureOf('unknown_error', { reason })), subtype: 'error_max_turns' }
  }
  // What has come of the answer stands.
  if (end.shortfall) return { ...success(end.text), is_error: true, failure: failureOf(end.shortfall) }
  return { ...success(end.text), structured_output: end.structuredOutput }
}

/** A request that leaves no trace in the conversation. */
async function askBeside(scope: QueryScope, mainModel: string, request: SideRequest): Promise<ResponseBlock[]> {
  const { env, signal, usage } = scope
  const model = request.model ? resolveModel(env, request.model) : (helperModel(env) ?? mainModel)
  // A copy, because the loop below changes the list and the caller's must stay as it was.
  const messages = [...request.messages]
  const blocks: ResponseBlock[] = []
  for (let pauses = 0; ; pauses++) {
    const { system, tools, maxTokens } = request
    const content = { model, system, messages, tools }
    const response = await streamResponse(buildRequest(content, { maxTokens }, env), { env, signal })
    usage.add(model, response.usage)
    // Thrown after the usage was added, so a response that filled the window still counts.
    if (response.stop_reason === 'model_context_window_exceeded') throw ApiFailure.windowFull()
    blocks.push(...response.content)
    // At the limit the blocks gathered so far are returned without an error, after `MAX_PAUSES` +
    // 1 requests.
    if (response.stop_reason !== 'pause_turn' || pauses === MAX_PAUSES) return blocks
    // With one message in the request, the first pause removes nothing and inserts at index 1. The
    // next pause removes the entry at index 1 and inserts what is built from all blocks so far, so
    // earlier blocks aren't sent twice.
    messages.splice(request.messages.length, 1, ...pausedResponse(blocks, model))
  }
}

/** A subagent's conversation: its own transcript, its own prompt, and no subagents below it. */
async function runNested(
  scope: QueryScope,
  main: Conversation,
  nested: NestedConversation,
): Promise<{ text: string; isError: boolean }> {
  const { tools: wanted, transcriptPath, systemPrompt, parentToolUseId, signal } = nested
  const model = nested.model ?? setting(scope.env, 'CLAUDE_CODE_SUBAGENT_MODEL')
  const store = new SessionStore(transcriptPath, main.store.knownIds)
  store.addUserMessage(nested.prompt)
  // Without a list of its own, a subagent gets the main conversation's tools except `Task`. With
  // one, names that the main conversation lacks are left out, so the list can't add tools.
  const tools = new Map([...main.tools].filter(([name]) => (wanted ? wanted.includes(name) : name !== 'Task')))
  try {
    const conversation = { store, systemPrompt, tools, parentToolUseId, signal }
    const end = await runTurnLoop(scope, {
      ...conversation,
      model: model ? resolveModel(scope.env, model) : main.model,
    })
    return { text: end.text, isError: false }
  } catch (error) {
    // A failed API call becomes an answer marked as an error, which the caller can handle like any
    // other; other errors are thrown on.
    if (error instanceof ApiFailure) return { text: `API Error: ${error.text}`, isError: true }
    throw error
  }
}
