import { errorText } from '../../common/error-text'
import { DEFAULT_MODEL } from '../../common/model-catalogue'
import type { ResponseBlock } from '../agent-sdk/messages-api'
import type { ProgramOptions } from '../agent-sdk/protocol'
import type { SdkResultMessage, SdkUserMessage } from '../agent-sdk/types'
import { ApiFailure, streamResponse } from './api-client'
import { BackgroundWork } from './background-work'
import { compactConversation, compactWhenFull } from './compaction'
import { configFolderOf, helperModel, resolveModel, setting } from './environment'
import { offeredTools } from './offered-tools'
import type { ParentLink } from './parent-link'
import { installProviderRecorder } from './provider-recorder'
import { type Conversation, type QueryScope, UsageTotals } from './query-scope'
import type { RemoteServers } from './remote-servers'
import { buildRequest } from './request-body'
import { sendError } from './response-relay'
import { openSession, SessionStore } from './session-store'
import { loadPluginSkills } from './skills'
import { systemPromptOf } from './system-prompt'
import type { NestedConversation, SideRequest } from './tools/tool-types'
import { MAX_PAUSES, runTurnLoop, SHORTFALLS } from './turn-loop'

const GO_ON = "The turn was interrupted. Go on with the user's latest message."

export interface QueryStart {
  parent: ParentLink
  options: ProgramOptions
  env: NodeJS.ProcessEnv
  servers: Promise<RemoteServers>
  /** Aborted when the application is gone. */
  signal: AbortSignal
}

type QueryEnd = Pick<SdkResultMessage, 'subtype' | 'is_error' | 'result' | 'errors' | 'structured_output'>

const success = (result: string): QueryEnd => ({ subtype: 'success', is_error: false, result })
const failure = (...errors: string[]): QueryEnd => ({ subtype: 'error_during_execution', is_error: true, errors })

/** Answers one user message, from `init` to `result`. */
export async function runQuery(start: QueryStart, message: SdkUserMessage): Promise<void> {
  const { parent, options, env, signal } = start
  const model = resolveModel(env, options.model?.trim() || setting(env, 'ANTHROPIC_MODEL') || DEFAULT_MODEL)
  const usage = new UsageTotals(model, env)
  const finish = (end: QueryEnd) =>
    parent.send({ type: 'result', ...end, usage: usage.total, model_usage: usage.byModel })

  const configFolder = configFolderOf(env)
  const session = openSession(configFolder, options)
  if (!session) return finish(failure(`No conversation found with session ID: ${options.resume}`))
  parent.sessionId = session.id

  const background = new BackgroundWork((job, end) =>
    parent.send({ type: 'system', subtype: 'task_notification', task_id: job.id, output_file: job.outputFile, ...end }),
  )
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
    runConversation: nested => runNested(scope, conversation, nested),
  }
  const conversation: Conversation = {
    store: session.store,
    systemPrompt: systemPromptOf(options.systemPrompt),
    model,
    tools: offeredTools(scope),
    parentToolUseId: null,
    signal,
  }
  await parent.send({ type: 'system', subtype: 'init', tools: [...conversation.tools.keys()] })
  if (!session.isForkPointFound) {
    return finish(failure(`No message found with message.uuid of: ${options.resumeSessionAt}`))
  }

  let end: QueryEnd
  try {
    end = await answer(scope, conversation, message.message.content)
  } catch (error) {
    signal.throwIfAborted()
    // Nobody is left to use what they find.
    background.stopAll({ shells: false })
    if (error instanceof ApiFailure) end = { ...success(`API Error: ${error.text}`), is_error: true }
    else end = failure(errorText(error))
  }
  // A subagent ends with this program. What it found has to be there before the application stops reading.
  await background.subagentsEnded()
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
    if (!interrupted.aborted) await new Promise(resolve => interrupted.addEventListener('abort', resolve))
    return success('')
  }
  const compact = /^\/compact(?:\s+(.*))?$/is.exec(text ?? '')
  if (compact) {
    if (!store.isEmpty) await compactNow(scope, conversation, compact[1])
    return success('')
  }

  await compactWhenFull(scope, conversation)
  const { promptId } = scope.options
  // An application that stopped listening before it heard of this, or was killed, sends the message again.
  if (!promptId || !store.holdsPrompt(promptId)) store.addUserMessage(content, promptId)
  else if (!store.openQuestion) store.addUserMessage(GO_ON)
  if (promptId) await scope.parent.send({ type: 'system', subtype: 'prompt_stored', prompt_ids: [promptId] })
  const end = await runTurnLoop(scope, conversation)
  if (end.shortfall === 'max_turns') {
    return {
      subtype: 'error_max_turns',
      is_error: true,
      errors: [`Reached maximum number of turns (${scope.options.maxTurns})`],
    }
  }
  if (end.shortfall) {
    const message = SHORTFALLS[end.shortfall]
    installProviderRecorder().logError(scope.sessionId, { error: { type: end.shortfall, message } })
    await sendError(scope, conversation, end.shortfall, message)
  }
  return { ...success(end.text), structured_output: end.structuredOutput }
}

async function compactNow(scope: QueryScope, conversation: Conversation, wishes: string | undefined): Promise<void> {
  try {
    await compactConversation(scope, conversation, wishes)
  } catch (error) {
    if (error instanceof ApiFailure && !error.details.isHtmlPage) {
      await sendError(scope, conversation, error.code, error.text)
    }
    throw error
  }
}

/** A request that leaves no trace in the conversation. */
async function askBeside(scope: QueryScope, mainModel: string, request: SideRequest): Promise<ResponseBlock[]> {
  const { env, sessionId, signal, usage } = scope
  const model = request.model ? resolveModel(env, request.model) : (helperModel(env) ?? mainModel)
  const messages = [...request.messages]
  const blocks: ResponseBlock[] = []
  for (let pauses = 0; ; pauses++) {
    const { system, tools, maxTokens } = request
    const content = { model, system, messages, tools }
    const response = await streamResponse(buildRequest(content, { maxTokens }, env), { env, sessionId, signal })
    usage.add(model, response.usage)
    blocks.push(...response.content)
    if (response.stop_reason !== 'pause_turn' || pauses === MAX_PAUSES) return blocks
    messages.push({ role: 'assistant', content: response.content })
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
  const tools = new Map([...main.tools].filter(([name]) => (wanted ? wanted.includes(name) : name !== 'Task')))
  try {
    const conversation = { store, systemPrompt, tools, parentToolUseId, signal }
    const end = await runTurnLoop(scope, {
      ...conversation,
      model: model ? resolveModel(scope.env, model) : main.model,
    })
    return { text: end.text, isError: false }
  } catch (error) {
    if (error instanceof ApiFailure) return { text: `API Error: ${error.text}`, isError: true }
    throw error
  }
}
