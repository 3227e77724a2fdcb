import { readFile } from 'node:fs/promises'
import { listProcesses, type RunningProcess, terminate } from '../../../platform/process-list'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import type { Outcome, Service, SessionServices } from '../session-services'
import type { BackgroundTaskOutput } from './background-fields'

const OUTPUT_LIFETIME_MS = 60 * 60_000

/** What agents left running: shells that can be ended, and tasks whose output can be read later. */
export class BackgroundWork implements Service<'background'> {
  /** Task ids with the ids of their sessions. */
  private readonly taskOutputIndex = new Map<string, string>()

  constructor(private readonly services: Pick<SessionServices, 'registry' | 'publisher'>) {}

  noteShell({ backgroundShellCommands }: ManagedSession, shellId: string, command: string): void {
    backgroundShellCommands.set(shellId, command)
  }

  noteTaskOutput(session: ManagedSession, taskId: string, output: Omit<BackgroundTaskOutput, 'completedAt'>): void {
    const now = Date.now()
    for (const [id, { completedAt }] of session.backgroundTaskOutputs) {
      if (now - completedAt > OUTPUT_LIFETIME_MS) this.forgetTask(session, id)
    }
    session.backgroundTaskOutputs.set(taskId, { ...output, completedAt: now })
    this.taskOutputIndex.set(taskId, session.id)
  }

  private forgetTask({ backgroundTaskOutputs }: ManagedSession, taskId: string): void {
    backgroundTaskOutputs.delete(taskId)
    this.taskOutputIndex.delete(taskId)
  }

  async killShell(sessionId: string, shellId: string): Promise<Outcome> {
    const session = this.services.registry.get(sessionId)
    if (!session) return { success: false, error: 'Session not found' }
    sessionLog.info(`Killing shell ${shellId} for session: ${sessionId}`)
    const command = session.backgroundShellCommands.get(shellId)
    if (command) await terminateCommand(command)
    else sessionLog.warn(`No command stored for shell ${shellId}, cannot kill process`)
    session.backgroundShellCommands.delete(shellId)
    this.services.publisher.send(session, { type: 'shell_killed', shellId })
    return { success: true }
  }

  async getTaskOutput(taskId: string): Promise<string | undefined> {
    const session = this.services.registry.get(this.taskOutputIndex.get(taskId) ?? '')
    const output = session?.backgroundTaskOutputs.get(taskId)
    if (!session || !output) {
      this.taskOutputIndex.delete(taskId)
      sessionLog.info(`No output found for task: ${taskId} (task may still be running)`)
      return undefined
    }
    try {
      const text = await readFile(output.outputFile, 'utf8')
      this.forgetTask(session, taskId)
      return text
    } catch (error) {
      sessionLog.error(`Failed to read the output of task ${taskId}:`, error)
      return output.summary || undefined
    }
  }
}

/** Ends what runs the command, with everything that it started. Other programs of the user may run the same command. */
async function terminateCommand(command: string): Promise<void> {
  let running: RunningProcess[]
  try {
    running = await listProcesses()
  } catch (error) {
    return sessionLog.warn('Cannot list the running processes:', error)
  }
  const shells = descendantsOf([process.pid], running).filter(({ commandLine }) => commandLine.includes(command))
  if (shells.length === 0) return sessionLog.info('No processes found matching command')
  const children = descendantsOf(
    shells.map(({ pid }) => pid),
    running,
  )
  for (const { pid } of new Set([...shells, ...children])) {
    try {
      terminate(pid)
      sessionLog.info(`Sent SIGTERM to process ${pid}`)
    } catch (error) {
      sessionLog.warn(`Failed to end process ${pid}:`, error)
    }
  }
}

function descendantsOf(pids: readonly number[], running: readonly RunningProcess[]): RunningProcess[] {
  const found: RunningProcess[] = []
  let parents = new Set(pids)
  while (parents.size > 0) {
    const children = running.filter(child => parents.has(child.parentPid) && !found.includes(child))
    found.push(...children)
    parents = new Set(children.map(({ pid }) => pid))
  }
  return found
}
