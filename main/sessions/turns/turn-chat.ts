/*
 * Carries a prepared turn through its chat with the agent. A debug trace is opened first, then the
 * text and options are composed, the chat is marked as started, and the orchestrator reads the
 * agent's events until it has a result. That result closes the trace and goes back to the caller;
 * a failure is put on the trace and thrown on. A slash command takes a short way through the
 * composing step, with its text alone.
 */
import { toolMetadataStore } from '../../../platform/agent-sdk/side-files/tool-metadata-store'
import type { ChatOptions, ProviderPromptTrace } from '../../agent/backend/backend-types'
import { type DebugTraceRun, startDebugTraceRun } from '../../agent/observability/debug-trace-run'
import { readUserCommand } from '../../agent/prompt/user-command'
import { shortLogHash } from '../../logging/log-hash'
import { traceOperation } from '../../logging/operation-trace'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import { sessionRuntimeHooks } from '../session-runtime-hooks'
import { type ContentRun, sessionIdentity } from './content-run'
import type { TurnContextAssembler } from './turn-context-assembler'
import type { Turn } from './turn-fields'
import { prepareTurnFiles } from './turn-files'
import type { ChatLoopResult, TurnOrchestrator } from './turn-orchestrator'
import type { PreparedTurn } from './turn-preparation'
import { toolReminders } from './turn-reminders'
import type { TurnState } from './turn-state'
import type { TurnStep } from './turn-step'

/**
 * This object is also handed whole to prepareTurnFiles, so contentRun belongs here although the
 * code below does not call it by name.
 */
export interface ChatServices {
  turnState: TurnState
  turnContext: TurnContextAssembler
  contentRun: ContentRun
  orchestrator: TurnOrchestrator
}

/** Gives the agent the message with all that belongs to it, and follows its events to their end. */
export async function chatWithAgent(
  services: ChatServices,
  session: ManagedSession,
  turn: Turn,
  prepared: PreparedTurn,
  step: TurnStep,
): Promise<ChatLoopResult> {
  const { turnState, orchestrator } = services
  const { agent, span, allowSessionMetadataMutators } = prepared
  // Opened before the try, because the catch reports to it and the composing step takes the
  // provider context from it.
  const trace = startTrace(session, prepared)
  try {
    // Composed inside the try, so that failing connectors or files also end the trace with an
    // error and close the span. The agent has received nothing at that point, and startChat has
    // not been called.
    const { text, options } = await composeChat(services, session, prepared, trace, step)
    span.mark('chat.starting')
    turnState.setCurrentTurn(session, { currentAllowSessionMetadataMutators: allowSessionMetadataMutators })
    turnState.startChat(session)
    traceChat(session, prepared, text, options)
    const events = agent.chat(text, options)
    const result = await orchestrator.runChatEventLoop(session, turn, {
      agent,
      events,
      recordEvent: event => trace.event(event),
    })
    const { kind, disposition } = result
    sessionLog.info(`Chat of session ${session.id} ended: ${kind}, ${disposition}`)
    // Usage comes with the completing event, so a turn of another kind is traced without it.
    // Session id and message count are read after the loop and show the session as the turn left
    // it.
    trace.end({
      status: disposition,
      usage: result.kind === 'complete' ? result.event.usage : undefined,
      sdkSessionId: session.sdkSessionId,
      messageCount: session.messages.length,
    })
    return result
  } catch (error) {
    trace.error(error)
    throw error
  } finally {
    span.end()
  }
}

/** The text for the model, and the options of the turn. */
async function composeChat(
  services: ChatServices,
  session: ManagedSession,
  { entry, userMessageId, selectedOfficialToolSlugs, allowSessionMetadataMutators }: PreparedTurn,
  trace: DebugTraceRun,
  step: TurnStep,
): Promise<{ text: string; options: ChatOptions }> {
  const { message } = entry
  // The slugs settled during preparation replace those the message came with, so the reminders and
  // the agent's options work from the same list.
  const options = { ...entry.options, selectedOfficialToolSlugs }
  const { internal } = options
  // What a command needs as well: the ids that tie provider calls to this turn, and the callbacks
  // for delivery and prompts.
  const shared = {
    clientTurnId: userMessageId,
    observabilityContext: trace.providerCallContext,
    onDelivered: (messageIds: string[]) => services.turnState.noteDelivered(session, messageIds),
    onProviderPrompt: (prompt: ProviderPromptTrace) => trace.providerPrompt(prompt),
  }
  // A command must reach the agent without reminders, connectors or files around it. Returning
  // here also skips assembleChatContext, so the mark of an interrupted answer stays for the next
  // ordinary message.
  const command = readUserCommand(message)
  if (command) return { text: command, options: shared }

  const connectors = (await step(sessionRuntimeHooks().getConnectorContext(sessionIdentity(session)))) || undefined
  // Internal messages bring no files, and the empty object then adds nothing to the options below.
  // If this step fails, the interrupted mark has not been cleared yet.
  const files = internal ? {} : await prepareTurnFiles(services, session, entry, userMessageId, step)
  // Last, because it forgets that the answer before was cut off.
  const context = services.turnContext.assembleChatContext(session, message, options)
  toolMetadataStore.setSessionDir(context.toolMetadataSessionDir)
  return {
    text: [context.effectiveMessage, connectors].filter(Boolean).join('\n\n'),
    options: {
      ...shared,
      isToldAgain: entry.activationRetry,
      routingMessage: message,
      internal,
      allowSessionMetadataMutators,
      selectedOfficialToolSlugs,
      toolReminders: toolReminders(options),
      ...files,
    },
  }
}

/**
 * Records the message as it came in, including its full text and the tool slugs that were asked
 * for, before preparation's choice replaces them. Attachments are reduced to name, type and size,
 * which leaves out their stored paths. Request, turn and message share one id, so entries can be
 * joined by any of the three.
 */
function startTrace(session: ManagedSession, { entry, agent, userMessageId }: PreparedTurn): DebugTraceRun {
  const { message, storedAttachments = [], options = {} } = entry
  const { id, workspace, businessWorkspaceCode, agentId } = session
  return startDebugTraceRun(
    {
      name: 'agent.sendMessage',
      inputs: {
        message,
        messageLength: message.length,
        attachments: storedAttachments.map(({ name, type, mimeType, size }) => ({ name, type, mimeType, size })),
        internal: options.internal,
        skillSlugs: options.skillSlugs,
        selectedOfficialToolSlugs: options.selectedOfficialToolSlugs,
      },
      metadata: {
        sessionId: id,
        requestId: userMessageId,
        turnId: userMessageId,
        userMessageId,
        workspaceId: workspace.id,
        workspaceName: workspace.name,
        workspaceRootPath: workspace.rootPath,
        workspaceRootHash: shortLogHash(workspace.rootPath),
        businessWorkspaceCode,
        agentId,
        model: agent.getModel(),
        configuredModel: session.model,
        llmConnection: session.llmConnection,
        enabledSourceSlugs: session.enabledSourceSlugs,
        hasSystemPromptAppend: Boolean(session.systemPromptAppend),
        source: session.source,
        permissionMode: session.permissionMode,
      },
    },
    { logger: sessionLog },
  )
}

/**
 * Notes the start in two places, neither of which gets the text itself. The operation trace has
 * the length of the composed text, reminders included; the log has the length and hash of the
 * message as it was sent.
 */
function traceChat(session: ManagedSession, { entry, agent }: PreparedTurn, text: string, options: ChatOptions): void {
  const { message, storedAttachments = [] } = entry
  // For a command the options hold the shared part alone, so the flags read from them are
  // undefined here, while localKnowledgeFirst comes from the entry and still shows.
  const details = {
    traceId: options.observabilityContext?.traceId,
    sessionId: session.id,
    workspaceId: session.workspace.id,
    textLength: text.length,
    attachmentCount: storedAttachments.length,
    internal: options.internal,
    localKnowledgeFirst: entry.options?.localKnowledgeFirst,
    selectedOfficialToolSlugs: options.selectedOfficialToolSlugs,
    fileResourceOperation: options.fileResourceOperation,
    allowSessionMetadataMutators: options.allowSessionMetadataMutators,
  }
  traceOperation('terminal', 'session.agentChat.start', details)
  const summary = { messageLength: message.length, messageHash: shortLogHash(message), model: agent.getModel() }
  sessionLog.info(`Starting chat for session: ${session.id}`, summary)
}
