import { randomUUID } from 'node:crypto'
import {
  type ExecutionRun,
  isTerminalRunStatus,
  type NewExecutionRun,
  SqliteExecutionRunRepository,
} from '../../digital-humans/runs/execution-run-repository'
import type { DatabaseRuntime } from '../../store/database-runtime'
import { KeyedQueue } from '../keyed-queue'

export type ContentIntent = 'transform' | 'new-output'

/** The workspace and session that a run belongs to. */
export interface ContentRunOwner {
  workspaceId: string
  sessionId: string
}

type Turn = ContentRunOwner & { rootExecutionRunId?: string }
type Work<T> = (root: ExecutionRun) => Promise<T>

/** The runs under which sessions change the content of their workspace. */
export class ContentRuns {
  private readonly runs: SqliteExecutionRunRepository
  private readonly bySession = new KeyedQueue()
  /** By session: the root that an operation began and handed back, for the calls that were made meanwhile. */
  private readonly begunRoots = new Map<string, string>()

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
    if (!run) return
    if (run.sessionId && this.begunRoots.get(run.sessionId) === id) this.begunRoots.delete(run.sessionId)
    const failure = outcome === 'interrupted' ? 'interrupted' : 'failed'
    this.end(run, outcome === 'complete' ? 'succeeded' : failure, { outcome })
  }

  /** The run that an operation works under: the one of its turn, else a new one. */
  ensureRoot(owner: Turn): ExecutionRun {
    const { workspaceId, sessionId, rootExecutionRunId } = owner
    if (!rootExecutionRunId) return this.begin(owner, 'new-output')
    const run = this.runs.get(workspaceId, rootExecutionRunId)
    if (!run || run.parentExecutionRunId || run.sessionId !== sessionId) {
      throw new Error('Persistent content root Execution Run is invalid')
    }
    if (isTerminalRunStatus(run.status)) throw new Error('Persistent content root Execution Run is terminal')
    return run
  }

  /** Agents call tools side by side; a session's changes are made one after the other, and under one root. */
  queued<T>(turn: Turn, work: (turn: Turn) => Promise<T>): Promise<T> {
    const { workspaceId, sessionId } = turn
    return this.bySession.run(sessionId, () => {
      const begun = this.begunRoots.get(sessionId)
      const running = begun && this.get(workspaceId, begun)?.status === 'running' ? begun : undefined
      return work({ workspaceId, sessionId, rootExecutionRunId: turn.rootExecutionRunId || running })
    })
  }

  /** For a change whose result names the root, so that the session adopts it. */
  inTurn<T>(turn: Turn, work: Work<T>): Promise<T> {
    return this.queued(turn, async queued => {
      const [result, rootId] = await this.underRoot(queued, async root => [await work(root), root.id] as const)
      if (!queued.rootExecutionRunId) this.begunRoots.set(turn.sessionId, rootId)
      return result
    })
  }

  /** A root that was begun for work that fails reaches nobody, so it ends here. */
  async underRoot<T>(turn: Turn, work: Work<T>): Promise<T> {
    const root = this.ensureRoot(turn)
    try {
      return await work(root)
    } catch (error) {
      if (!turn.rootExecutionRunId) this.end(root, 'failed', { outcome: 'error' })
      throw error
    }
  }

  /** The same for work whose result never names the root. */
  withinRoot<T>(turn: Turn, work: Work<T>): Promise<T> {
    return this.underRoot(turn, async root => {
      const result = await work(root)
      if (!turn.rootExecutionRunId) this.end(root, 'succeeded', { outcome: 'complete' })
      return result
    })
  }

  get(workspaceId: string, id: string): ExecutionRun | undefined {
    return this.runs.get(workspaceId, id)
  }

  /** A child serves the task attempt of its root. */
  ensureChild(root: ExecutionRun, child: Pick<NewExecutionRun, 'id' | 'kind' | 'input'>): ExecutionRun {
    const { id: rootId, workspaceId, sessionId, attemptId } = root
    const below = { rootExecutionRunId: rootId, parentExecutionRunId: rootId, workspaceId, sessionId, attemptId }
    const run = this.get(workspaceId, child.id) ?? this.runs.create({ ...child, ...below, createdAt: this.now() })
    return run.status === 'queued' ? this.runs.transition(workspaceId, run.id, 'running', this.now()) : run
  }

  /** A run ends once. */
  end(
    { workspaceId, id }: ExecutionRun,
    status: 'succeeded' | 'failed' | 'interrupted',
    details: Record<string, unknown>,
  ): void {
    const run = this.get(workspaceId, id)
    if (!run || isTerminalRunStatus(run.status)) return
    const result = status === 'succeeded' ? { output: details } : { error: details }
    this.runs.transition(workspaceId, id, status, this.now(), result)
  }

  private begin({ workspaceId, sessionId }: ContentRunOwner, contentIntent: ContentIntent): ExecutionRun {
    const id = `root_${randomUUID().replaceAll('-', '')}`
    const createdAt = this.now()
    this.runs.create({ id, workspaceId, sessionId, kind: 'agent', input: { contentIntent }, createdAt })
    return this.runs.transition(workspaceId, id, 'running', createdAt)
  }
}
