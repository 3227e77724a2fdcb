/*
 * Keeps track of work that goes on after an agent's turn. Task outputs live in the session's own
 * map, while an index from task id to session id lets getTaskOutput find them without being told
 * the session; both maps have to change together. Shells aren't tracked in memory: each call
 * builds a BackgroundShells on the program's config folder and asks it to stop one or several.
 */
import { readFile } from 'node:fs/promises'
import { BackgroundShells } from '../../../platform/agent-program/background-shells'
import { getDrellisClaudeConfigDir } from '../../config/agent-program/program-config-file'
import { getSessionPath } from '../../config/sessions/session-folders'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import type { ManagedSession } from '../records/managed-session'
import type { Outcome } from '../records/outcome'
import type { SessionRegistry } from '../registry/session-registry'
import { sessionLog } from '../session-platform'
import type { BackgroundTaskOutput } from './background-fields'

/**
 * One hour. No timer enforces it: old outputs go when the same session notes another one.
 */
const OUTPUT_LIFETIME_MS = 60 * 60_000

/** What agents left running: shells that can be ended, and tasks whose output can be read later. */
export class BackgroundWork {
  /** Task ids with the ids of their sessions. */
  private readonly taskOutputIndex = new Map<string, string>()

  constructor(
    private readonly registry: SessionRegistry,
    private readonly publisher: SessionEventPublisher,
  ) {}

  noteTaskOutput(session: ManagedSession, taskId: string, output: Omit<BackgroundTaskOutput, 'completedAt'>): void {
    const now = Date.now()
    // Only this session's outputs are looked at. One completed at 10:00 is still kept at 11:00
    // sharp and goes with the first output noted after that. A Map may lose entries while it is
    // being iterated.
    for (const [id, { completedAt }] of session.backgroundTaskOutputs) {
      if (now - completedAt > OUTPUT_LIFETIME_MS) this.forgetTask(session, id)
    }
    session.backgroundTaskOutputs.set(taskId, { ...output, completedAt: now })
    this.taskOutputIndex.set(taskId, session.id)
  }

  /**
   * Removes both halves of an entry, so that the index doesn't point to an output that is gone.
   */
  private forgetTask({ backgroundTaskOutputs }: ManagedSession, taskId: string): void {
    backgroundTaskOutputs.delete(taskId)
    this.taskOutputIndex.delete(taskId)
  }

  async killShell(sessionId: string, shellId: string): Promise<Outcome> {
    const session = this.registry.load(sessionId)
    if (!session) return { success: false, error: 'Session not found' }
    sessionLog.info(`Killing shell ${shellId} for session: ${sessionId}`)
    // A shell outlives the agent program that started it, and is found by what that left on disk.
    const wasRunning = await new BackgroundShells(getDrellisClaudeConfigDir()).stop(shellId)
    if (!wasRunning) sessionLog.info(`Shell ${shellId} had ended already`)
    // Sent also when the shell had ended already, so that listeners hear of its end either way.
    this.publisher.send(session, { type: 'shell_killed', shellId })
    return { success: true }
  }

  /** Ends the background commands of one session, or of all. Never fails. */
  async endShells(session?: ManagedSession): Promise<void> {
    try {
      // Without a session the folder stays undefined, and stopAll is then not limited to one
      // session.
      const folder = session && getSessionPath(session.workspace.rootPath, session.id)
      await new BackgroundShells(getDrellisClaudeConfigDir()).stopAll(folder)
    } catch (error) {
      sessionLog.error('Failed to end background commands:', error)
    }
  }

  async getTaskOutput(taskId: string): Promise<string | undefined> {
    const session = this.registry.get(this.taskOutputIndex.get(taskId) ?? '')
    const output = session?.backgroundTaskOutputs.get(taskId)
    if (!session || !output) {
      // The index may still name a session that is no longer in the registry or has lost the
      // output; such an entry is dropped here.
      this.taskOutputIndex.delete(taskId)
      sessionLog.info(`No output found for task: ${taskId} (task may still be running)`)
      return undefined
    }
    try {
      const text = await readFile(output.outputFile, 'utf8')
      // Forgotten only after the read succeeded. A failed read leaves the entry in place, so a
      // later call can try the file again.
      this.forgetTask(session, taskId)
      return text
    } catch (error) {
      sessionLog.error(`Failed to read the output of task ${taskId}:`, error)
      return output.summary || undefined
    }
  }
}
