import { randomUUID } from 'node:crypto'
import {
  type ExecutionRun,
  isTerminalRunStatus,
  SqliteExecutionRunRepository,
} from '../../digital-humans/runs/execution-run-repository'
import type { DatabaseRuntime } from '../../store/database-runtime'

export type ContentIntent = 'transform' | 'new-output'

/** The workspace and session that a run belongs to. */
export interface ContentRunOwner {
  workspaceId: string
  sessionId: string
}

/** The root runs under which sessions change the content of their workspace. */
export class ContentRuns {
  private readonly runs: SqliteExecutionRunRepository

  constructor(
    database: DatabaseRuntime,
    private readonly now = () => new Date().toISOString(),
  ) {
    this.runs = new SqliteExecutionRunRepository(database)
  }

  beginPersistentContentTurn(turn: ContentRunOwner & { intent: ContentIntent }): { rootExecutionRunId: string } {
    return { rootExecutionRunId: this.begin(turn, turn.intent).id }
  }

  /** A run that is missing or has ended already is left alone. */
  finishPersistentContentTurn(turn: { workspaceId: string; rootExecutionRunId: string; outcome: string }): void {
    const { workspaceId, rootExecutionRunId: id, outcome } = turn
    const run = this.runs.get(workspaceId, id)
    if (!run || isTerminalRunStatus(run.status)) return
    if (outcome === 'complete') this.runs.transition(workspaceId, id, 'succeeded', this.now(), { output: { outcome } })
    else {
      const status = outcome === 'interrupted' ? 'interrupted' : 'failed'
      this.runs.transition(workspaceId, id, status, this.now(), { error: { outcome } })
    }
  }

  /** The run that an operation works under: the one of its turn, else a new one. */
  ensureRoot(owner: ContentRunOwner & { rootExecutionRunId?: string }): ExecutionRun {
    const { workspaceId, sessionId, rootExecutionRunId } = owner
    if (!rootExecutionRunId) return this.begin(owner, 'new-output')
    const run = this.runs.get(workspaceId, rootExecutionRunId)
    if (!run || run.parentExecutionRunId || run.sessionId !== sessionId) {
      throw new Error('Persistent content root Execution Run is invalid')
    }
    if (isTerminalRunStatus(run.status)) throw new Error('Persistent content root Execution Run is terminal')
    return run
  }

  private begin({ workspaceId, sessionId }: ContentRunOwner, contentIntent: ContentIntent): ExecutionRun {
    const id = `root_${randomUUID().replaceAll('-', '')}`
    const createdAt = this.now()
    this.runs.create({ id, workspaceId, sessionId, kind: 'agent', input: { contentIntent }, createdAt })
    return this.runs.transition(workspaceId, id, 'running', createdAt)
  }
}
