/*
 * Runs the distillation of finished answers in the background, one at a time for each session. The
 * state lives in two fields on the session record: a flag for the run under way and the id of an
 * answer that waits. Scheduling either starts a run or replaces the waiting id; the end of a run,
 * good or bad, clears both and schedules what waited. The registry tells whether the record is
 * still the current one, and the runtime hooks receive the memory and any error.
 */
import { getSessionStateStore } from '../../config/sessions/session-state-store'
import type { ManagedSession } from '../records/managed-session'
import type { SessionRegistry } from '../registry/session-registry'
import { sessionLog } from '../session-platform'
import { sessionRuntimeHooks } from '../session-runtime-hooks'
import { sessionIdentity } from '../turns/content-run'
import { type DistillationInput, type DistillationResult, distillSessionMemory } from './distill-memory'
import type { DistillationFields } from './distillation-fields'

/** Keeps for the session's partner what a finished answer taught it. Each session distils one answer at a time. */
export class MemoryDistillation {
  constructor(private readonly registry: SessionRegistry) {}

  scheduleSessionMemoryDistillation(session: ManagedSession, finalMessageId: string): void {
    const { hidden, systemPromptPreset, agent } = session
    // Hidden sessions and those with the "mini" preset leave no memories, and without an agent
    // there is no model to ask.
    if (hidden || systemPromptPreset === 'mini' || !agent) return
    const fields: DistillationFields = session
    if (fields.memoryDistillationInFlight) {
      // A later answer overwrites the one that waits. If "b" and then "c" come while "a" runs, "b"
      // is never distilled, but its text is still in the conversation when "c" is.
      fields.pendingMemoryDistillationFinalMessageId = finalMessageId
      return
    }
    // Set before the run starts and without a wait in between, so two calls can't both get past
    // the check above.
    fields.memoryDistillationInFlight = true
    // Not awaited, so the caller's turn needn't wait for the model. This is sound because the run
    // catches what the distillation throws.
    void this.run(session, {
      sessionId: session.id,
      messages: session.messages,
      lastFinalMessageId: finalMessageId,
      stateStore: getSessionStateStore(),
      // Compares the record itself, not just its id, so a record that was replaced under the same
      // id counts as deleted too.
      isDeleted: () => this.registry.get(session.id) !== session,
      runMiniCompletion: prompt => agent.runMiniCompletion(prompt),
      // The memory is spread last, so its fields win over the identity where both have one.
      memoryWriter: memory =>
        sessionRuntimeHooks().writeRuntimeMemory({ ...sessionIdentity(session), systemPromptPreset, ...memory }),
    })
  }

  private async run(session: ManagedSession, input: DistillationInput): Promise<void> {
    try {
      logResult(session.id, await distillSessionMemory(input))
    } catch (error) {
      sessionLog.warn(`Session ${session.id} memory distillation failed:`, error)
      const context = { errorSource: 'memory-distillation', sessionId: session.id }
      sessionRuntimeHooks().captureException(error, context)
    } finally {
      // In the finally block, so a failed run also frees the flag. Otherwise the session would
      // only collect waiting ids and distil nothing more.
      this.goOn(session, input.lastFinalMessageId)
    }
  }

  /** Only the newest of the answers that came in the meantime counts. */
  private goOn(session: ManagedSession, distilledMessageId: string): void {
    const fields: DistillationFields = session
    const pendingId = fields.pendingMemoryDistillationFinalMessageId
    // Both fields are cleared before the next scheduling. With the flag still set, that call would
    // put the id back among the waiting and start nothing. No await lies between, so nobody sees
    // the flag down while an answer waits to go on.
    fields.memoryDistillationInFlight = false
    fields.pendingMemoryDistillationFinalMessageId = undefined
    // A waiting id equal to the one just handled needs no second run, and a session that is gone
    // gets none.
    if (!pendingId || pendingId === distilledMessageId || this.registry.get(session.id) !== session) return
    this.scheduleSessionMemoryDistillation(session, pendingId)
  }
}

function logResult(sessionId: string, result: DistillationResult): void {
  if (result.status === 'written') {
    const { lastFinalMessageId } = result
    sessionLog.info(`Session ${sessionId} long-term memory distilled at final message ${lastFinalMessageId}`)
  } else {
    // Skips are ordinary, such as a short conversation, so they are logged at debug level and not
    // as information.
    const outcome =
      result.status === 'skipped'
        ? `skipped: ${result.reason}`
        : `found no durable memory at ${result.lastFinalMessageId}`
    sessionLog.debug(`Session ${sessionId} memory distillation ${outcome}`)
  }
}
