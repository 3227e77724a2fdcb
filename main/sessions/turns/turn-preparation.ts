/*
 * Takes one message from its entry to the point where an agent can be given it. prepareTurn
 * settles which message the turn answers, waits for the earlier stream, marks the turn as started,
 * enables the sources it needs and connects them to the agent. A new user message is recorded and
 * published before that wait, while the fields of the new turn are set only after it. The result
 * is a PreparedTurn for the caller to send.
 */
import { normalizeOfficialToolSlugs } from '../../../common/official-tools'
import type { SessionMessage } from '../../../common/sessions/session-types'
import type { AgentBackend } from '../../agent/backend/backend-types'
import { traceOperation } from '../../logging/operation-trace'
import { type PerfSpan, perf } from '../../logging/perf'
import type { SessionAgents } from '../agents/session-agents'
import { shouldExposeSessionMetadataMutators } from '../creation/metadata-tool-intent'
import type { SessionTitles } from '../creation/session-titles'
import type { EventProcessor } from '../events/event-processor'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import { labelByMessage } from '../labels/auto-labels'
import type { ManagedSession } from '../records/managed-session'
import { generateMessageId, getLastFinalAssistantMessageId } from '../records/message-records'
import type { MessageClock } from '../registry/message-clock'
import type { SessionPersistence } from '../registry/session-persistence'
import type { Transcript } from '../registry/transcript'
import { sessionLog } from '../session-platform'
import type { SessionPreferences } from '../settings/session-preferences'
import { tellOfSources } from '../sources/source-notices'
import type { TurnContextAssembler } from './turn-context-assembler'
import type { QueuedMessage } from './turn-fields'
import type { TurnState } from './turn-state'
import type { TurnStep } from './turn-step'

/**
 * The whole bundle also goes on to labelByMessage and tellOfSources, so a member that no function
 * below reads, such as clock, may still be needed there.
 */
export interface PreparationServices {
  clock: MessageClock
  transcript: Transcript
  persistence: SessionPersistence
  publisher: SessionEventPublisher
  turnState: TurnState
  events: EventProcessor
  turnContext: TurnContextAssembler
  agents: SessionAgents
  titles: SessionTitles
  preferences: SessionPreferences
}

/** A turn whose agent is ready for its message. */
export interface PreparedTurn {
  /**
   * The entry as the caller gave it. A new message gets its id during the preparation, and that id
   * is in userMessageId, not here.
   */
  entry: QueuedMessage
  agent: AgentBackend
  userMessageId: string
  selectedOfficialToolSlugs: string[]
  allowSessionMetadataMutators: boolean
  span: PerfSpan
}

/** Whether the tools that change the session's labels and status are offered together with this message. */
export const offersMetadataTools = (session: ManagedSession, { message, options = {} }: QueuedMessage): boolean =>
  shouldExposeSessionMetadataMutators(message, {
    explicitlyAllowed: options.allowSessionMetadataMutators,
    startedByAutomation: session.triggeredBy !== undefined,
  })

/** Takes the message into the transcript and gets the agent ready. `earlierStream` ends with the turn before. */
export async function prepareTurn(
  services: PreparationServices,
  session: ManagedSession,
  entry: QueuedMessage,
  earlierStream: Promise<void>,
  step: TurnStep,
): Promise<PreparedTurn> {
  const { turnContext, agents, titles } = services
  const { message, options = {}, messageId } = entry
  const { internal = false, skillSlugs = [], requiredSources = [] } = options
  // A user message that waited in the queue got its id and its transcript record in
  // handleProcessingMessage, so it is looked up here; appending it again would show it twice.
  const isNew = !messageId && !internal
  const userMessage = isNew ? acceptUserMessage(services, session, entry) : findUserMessage(session, entry)
  if (isNew) await step(titles.nameAfterFirstMessage(session, userMessage))
  if (!internal) labelByMessage(session, message, services)

  // The earlier stream can still add answers to the transcript, and startTurn reads the last final
  // one from it, so the turn must not start before this.
  await step(earlierStream)
  await step(turnContext.prepareRuntimePolicyForTurn(session, message, internal))
  // An internal message is noted without an id, since the generated one names nothing in the
  // transcript; the guard still gets it through the last argument.
  startTurn(services, session, { ...entry, messageId: internal ? undefined : userMessage.id }, userMessage.id)
  if (skillSlugs.length + requiredSources.length > 0) {
    await step(enableRequiredSources(services, session, skillSlugs, requiredSources))
  }

  // Begins after the wait for the earlier stream, so the measured time leaves that wait out.
  const span = perf.span('session.sendMessage', { sessionId: session.id })
  const agent = await step(agents.getOrCreateAgent(session))
  span.mark('agent.ready')
  traceOperation('terminal', 'session.agent.ready', { sessionId: session.id, workspaceId: session.workspace.id })
  const connecting = step(turnContext.applySourceRuntime(session, agent, span))
  // The connecting is already under way here. For a user's message its promise goes on to
  // tellOfSources; an internal turn just waits for it.
  await (internal ? connecting : tellOfSources(services, session, connecting))
  return {
    entry,
    agent,
    userMessageId: userMessage.id,
    selectedOfficialToolSlugs: internal ? [] : normalizeOfficialToolSlugs(options.selectedOfficialToolSlugs),
    allowSessionMetadataMutators: offersMetadataTools(session, entry),
    span,
  }
}

function acceptUserMessage(
  { transcript, persistence, publisher, turnState, events }: PreparationServices,
  session: ManagedSession,
  entry: QueuedMessage,
): SessionMessage {
  // Has to come before the append, because an answer held back so far belongs above the new
  // message.
  events.releaseWithheldAnswer(session)
  const { message: content, storedAttachments: attachments, options } = entry
  const message = transcript.append(session, { role: 'user', content, attachments, badges: options?.badges })
  // A stop gives back only texts whose entry has an id, so the one that append has just made is
  // added here.
  turnState.noteSending(session, { ...entry, messageId: message.id })
  persistence.persistNow(session)
  const { optimisticMessageId } = options ?? {}
  publisher.send(session, { type: 'user_message', message, status: 'accepted', optimisticMessageId })
  return message
}

/** Messages of the program itself stand in no transcript; only their id is used. */
function findUserMessage(session: ManagedSession, { messageId, message }: QueuedMessage): SessionMessage {
  if (!messageId) return { id: generateMessageId(), role: 'user', content: message, timestamp: Date.now() }
  const found = session.messages.findLast(({ id }) => id === messageId)
  // Reached when the message has left the transcript since it was queued; the preparation then
  // fails before the turn is started.
  if (!found) throw new Error(`Existing message ${messageId} not found`)
  return found
}

function startTurn(
  { turnState }: PreparationServices,
  session: ManagedSession,
  lastSent: QueuedMessage,
  userMessageId: string,
): void {
  const guard = session.finalFileDeliveryGuard
  // Both must hold: a user's message that comes while a continuation is queued gives false.
  const continuation = lastSent.options?.internal === true && guard.hasQueuedContinuation()
  turnState.start(session, {
    lastSent,
    currentClientTurnId: guard.beginTurn(userMessageId, { continuation }),
    turnStartFinalMessageId: getLastFinalAssistantMessageId(session.messages),
  })
}

/** A source that can't be switched on costs the turn only that source. */
async function enableRequiredSources(
  { turnContext, publisher }: PreparationServices,
  session: ManagedSession,
  skillSlugs: readonly string[],
  sourceSlugs: readonly string[],
): Promise<void> {
  try {
    const { toEnable, skipped } = await turnContext.prepareSkillSourcePreload(session, skillSlugs, sourceSlugs)
    if (skipped.length > 0) {
      sessionLog.warn(`Skill requires sources that are not usable (missing or unauthenticated): ${skipped.join(', ')}`)
    }
    if (toEnable.length === 0) return
    sessionLog.info(`Pre-enabled sources for skill invocation: ${toEnable.join(', ')}`)
    // Carries the session's whole list, not only the slugs in toEnable.
    publisher.send(session, { type: 'sources_changed', enabledSourceSlugs: session.enabledSourceSlugs ?? [] })
  } catch (error) {
    sessionLog.warn(`Failed to pre-enable skill sources for session ${session.id}:`, error)
  }
}
