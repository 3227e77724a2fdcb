/*
 * Drives a turn as a chain of attempts. runAttempt checks the message, starts the agent program
 * and relays its events; if the stream fails or closes before the turn has ended, a Recovery is
 * chosen, and recover either ends the turn or returns the next attempt. Attempts share the host,
 * with its conversation id, pending fork and pinned preferences, and the RunningTurn, with its
 * abort signal and error output. Paths that end the turn go through endTurn, and cleanup waits for
 * the finally block.
 */
import { setImmediate as nextLoop } from 'node:timers/promises'
import { NOTICES } from '../../../common/sessions/notices'
import { parseError } from '../../../common/sessions/parse-error'
import { query } from '../../../platform/agent-sdk'
import { formatPartnerPreferences, formatPreferencesForPrompt, getCoAuthorPreference } from '../../config/preferences'
import { getSessionPath } from '../../config/sessions/session-folders'
import { leaveTemporaryFolder } from '../../environments/temporary-folders'
import { log } from '../../logging/product-log'
import { AbortReason, type ChatOptions } from '../backend/backend-types'
import type { AgentEvent } from '../events/agent-event'
import { readUserCommand } from '../prompt/user-command'
import { type Attempt, forgetConversation, prepareRetry, RETRY_NOTICES } from './prepare-retry'
import { describeProgramFailure } from './program-failure'
import { buildQueryOptions } from './query-options'
import { type RunningAttempt, relayEvents } from './relay-events'
import { RunningTurn } from './running-turn'
import { listOwnTools } from './tool-servers'
import { endTurn, leaveTurn, returnSteerMessage } from './turn-end'
import type { PinnedPreferences, TurnHost } from './turn-host'
import { composePrompt, tracePrompt } from './turn-prompt'
import { type AttemptRecord, decideFailure, decideStreamEnd, type Recovery } from './turn-recovery'

/** An attempt ends the turn or gives the next attempt. */
type AttemptEvents = AsyncGenerator<AgentEvent, Attempt | undefined, undefined>

/** Runs a turn to its end. Whatever goes wrong is told as events, and mended by at most one retry. */
export async function* runTurn(
  host: TurnHost,
  message: string,
  options: ChatOptions,
): AsyncGenerator<AgentEvent, void, undefined> {
  const turn = new RunningTurn(options)
  host.currentTurn = turn
  try {
    let attempt: Attempt | undefined = { message, options }
    // The yield* passes the events on and also hands over the attempt's return value; undefined
    // ends the loop.
    while (attempt) attempt = yield* runAttempt(host, turn, attempt)
  } catch (error) {
    log.error('[claude-agent] The turn could not be prepared:', error)
    // After an abort the error is most likely just its consequence, so it is logged but not shown.
    // The turn is still closed below.
    if (!turn.abortController.signal.aborted) yield { type: 'typed_error', error: parseError(error) }
    yield* endTurn(host, turn)
  } finally {
    // Runs also when the consumer stops reading early. The temporary folder isn't waited for, and
    // a failure to remove it is only logged.
    leaveTurn(host, turn)
    leaveTemporaryFolder(turn.temporaryFolder).catch(error => log.warn('[claude-agent] Temporary files:', error))
  }
}

async function* runAttempt(host: TurnHost, turn: RunningTurn, attempt: Attempt): AttemptEvents {
  const preferences = pinPreferences(host)
  if (hasDrifted(host, preferences)) yield { type: 'info', message: NOTICES.preferencesChanged }
  if (!attempt.message.trim()) {
    yield { type: 'error', message: NOTICES.emptyMessage }
    return yield* endTurn(host, turn)
  }
  const isCommand = readUserCommand(attempt.message) !== undefined
  // A command works on an existing conversation. With neither an own one nor a parent to fork
  // there is nothing to compact, and no program is started.
  if (isCommand && !host.sessionId && !host.branchOrigin) {
    yield { type: 'info', message: NOTICES.nothingToCompact }
    return yield* endTurn(host, turn)
  }
  // Outside the try block on purpose of the flow: an error while preparing goes to runTurn, which
  // reports it, and not to the recovery, which may retry.
  const running = await startAttempt(host, turn, attempt, preferences)
  const { record } = running
  let recovery: Recovery
  try {
    if (yield* relayEvents(host, turn, running)) return undefined
    recovery = decideStreamEnd(record)
  } catch (error) {
    // Has to come before decideFailure, or a stop by the user could be taken for a failure and
    // lead to a retry.
    if (turn.abortController.signal.aborted) return yield* endStoppedTurn(host, turn, record)
    recovery = decideFailure(error, turn.lastStderrOutput.join('\n'), record)
  }
  return yield* recover(host, turn, attempt, record, recovery)
}

async function startAttempt(
  host: TurnHost,
  turn: RunningTurn,
  { message, options: chatOptions }: Attempt,
  preferences: PinnedPreferences,
): Promise<RunningAttempt> {
  const isRetry = chatOptions.isRetry ?? false
  const record: AttemptRecord = {
    isRetry,
    // A command has nothing to do in a fresh conversation. The next message finds out what is missing, and restores it.
    wasResuming: !isRetry && !readUserCommand(message) && (host.sessionId !== null || host.branchOrigin !== null),
    receivedAssistantContent: false,
  }
  // Emptied before the program starts, so that a diagnosis doesn't show what an earlier attempt
  // wrote.
  turn.lastStderrOutput = []
  const { options, gate } = await buildQueryOptions(host, turn, chatOptions, preferences)
  // Only tools on offer in this attempt are reminded of. With message M and one reminder R, the
  // text is M, a blank line, then R; a tool without a reminder adds nothing.
  const reminders = listOwnTools(options.mcpServers ?? {}).flatMap(tool => chatOptions.toolReminders?.[tool] ?? [])
  const prompt = composePrompt(host, [message, ...reminders].join('\n\n'), chatOptions)
  tracePrompt(host, chatOptions, options, prompt)
  host.eventAdapter.updateSessionDir(getSessionPath(host.config.workspace.rootPath, host.modeSessionId))
  host.eventAdapter.startTurn()
  // Starting a process holds the event loop for some milliseconds, and so did the preparation.
  await nextLoop()
  const promptId = chatOptions.isToldAgain ? undefined : chatOptions.clientTurnId
  turn.currentQuery = query({ prompt: prompt.prompt, options: { ...options, promptId } })
  // The message goes back without the reminders, because the source_activated event repeats it.
  return { message, query: turn.currentQuery, gate, record }
}

async function* recover(
  host: TurnHost,
  turn: RunningTurn,
  attempt: Attempt,
  record: AttemptRecord,
  recovery: Recovery,
): AttemptEvents {
  switch (recovery.action) {
    case 'finish': {
      // The adapter may still hold an event when the stream closes; it has to go out before the
      // closing events.
      const lastWords = host.eventAdapter.flushPending()
      if (lastWords) yield lastWords
      return yield* endTurn(host, turn)
    }
    case 'report':
      yield { type: 'typed_error', error: recovery.error }
      return yield* endTurn(host, turn)
    case 'diagnose': {
      const errorOutput = turn.lastStderrOutput.join('\n')
      const error = await describeProgramFailure(host.config, recovery.errorMessage, errorOutput)
      yield { type: 'typed_error', error }
      return yield* endTurn(host, turn)
    }
  }
  // Asked again after the preparation, which can take seconds for its pause or summary. A stop
  // only cuts that pause short without throwing, so the second check is what keeps the next
  // attempt from starting.
  if (!turn.mayRetry) return yield* endStoppedTurn(host, turn, record)
  yield { type: 'info', message: RETRY_NOTICES[recovery.action] }
  const retry = await prepareRetry(host, turn, attempt, recovery)
  if (!turn.mayRetry) return yield* endStoppedTurn(host, turn, record)
  // Handed back only once the retry is certain; on the stopped path above, endStoppedTurn closes
  // the turn instead.
  yield* returnSteerMessage(turn)
  return retry
}

async function* endStoppedTurn(host: TurnHost, turn: RunningTurn, record: AttemptRecord): AttemptEvents {
  // Where nothing was said that could be told again, the next turn does better without the broken-off beginning.
  const hasHistory = Boolean(host.config.getRecoveryMessages?.().length)
  // If the user stops before any content came and there are no recovery messages, the id is
  // cleared, so the next turn sends no resume.
  if (!record.receivedAssistantContent && !hasHistory && host.sessionId) forgetConversation(host)
  // Other reasons for a stop end the turn without this notice.
  if (turn.endReason === AbortReason.UserStop) yield { type: 'status', message: NOTICES.interrupted }
  return yield* endTurn(host, turn)
}

/**
 * Used both for pinning and for the later comparison, so a difference means changed preferences
 * and not another format.
 */
const currentPreferences = ({ config }: TurnHost): string =>
  config.systemPromptPreset === 'runtime' ? formatPartnerPreferences() : formatPreferencesForPrompt()

/**
 * Taken once and then kept over later turns, so the system prompt stays the same until a fresh
 * start clears the pin and the next attempt reads the preferences anew.
 */
function pinPreferences(host: TurnHost): PinnedPreferences {
  host.pinnedPreferences ??= {
    prompt: currentPreferences(host),
    includeCoAuthoredBy: getCoAuthorPreference(),
    isDriftNotified: false,
  }
  return host.pinnedPreferences
}

/** True once, when the user has changed the preferences since the session took them. */
function hasDrifted(host: TurnHost, preferences: PinnedPreferences): boolean {
  // The pinned text stays in use after the notice. If A was pinned and the user changes to B, the
  // first attempt tells it, later ones are silent, and the prompt still says A.
  if (preferences.isDriftNotified || currentPreferences(host) === preferences.prompt) return false
  preferences.isDriftNotified = true
  return true
}
