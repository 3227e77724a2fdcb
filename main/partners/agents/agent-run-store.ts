/*
 * Keeps the runs of agents in `agent_runs` and, in the same transaction, mirrors each save into
 * the ledger `execution_runs` and the domain events. Reads go through `select`, which turns rows
 * into `AgentRun` objects. A change goes through `update`, which merges a patch into the stored
 * run and hands the whole run to `save`, the one place that writes. A run and its ledger entry
 * share an id but may come to differ in status. Callers see times as ISO strings, while the tables
 * hold milliseconds.
 */
import type { AgentRun, AgentRunStatus } from '../../../common/partners/runnable-agent'
import type { Connection, DatabaseRuntime } from '../../store/database-runtime'
import { appendDomainEvent } from '../../store/domain-events'
import { upsertRootExecutionRun } from '../../store/root-execution-run'
import { RUN_TRANSITIONS, type RunStatus } from '../../store/schema/state-machines'
import { parseJson, parseJsonRecord, toJson } from '../../store/stored-values'

interface AgentRunRow {
  id: string
  session_id: string
  /**
   * Holds the agent's slug, as `save` writes it, and not an id from `runnable_agents`.
   */
  agent_id: string
  status: AgentRunStatus
  input_json: string
  output_json: string | null
  error: string | null
  message_id: string | null
  turn_id: string | null
  submitted_message_id: string | null
  created_at: number
  updated_at: number
  completed_at: number | null
}

/**
 * A submitted run still waits for its answer, but the turn it ran in is over, so the ledger
 * already counts it as succeeded.
 */
const LEDGER_STATUS: Readonly<Record<AgentRunStatus, RunStatus>> = {
  queued: 'queued',
  running: 'running',
  submitted: 'succeeded',
  completed: 'succeeded',
  failed: 'failed',
  cancelled: 'cancelled',
}

/** The runs of agents in conversations. Each is also a run of the ledger. */
export class SqliteAgentRunStore {
  constructor(
    private readonly database: DatabaseRuntime,
    private readonly now = () => new Date().toISOString(),
  ) {}

  get(runId: string): AgentRun | null {
    return this.select('WHERE id = ?', runId)[0] ?? null
  }

  /** The one changed last comes first. */
  listBySession(sessionId: string): AgentRun[] {
    // The id settles the order of runs changed in the same millisecond.
    return this.select('WHERE session_id = ? ORDER BY updated_at DESC, id DESC', sessionId)
  }

  /** The runs that can still get an answer, the newest first. */
  listOpen(sessionId: string): AgentRun[] {
    // `submitted` belongs here although `update` gives such a run an end time. The observer takes
    // the first started run as the one being answered, so the order matters.
    return this.select(
      `WHERE session_id = ? AND status IN ('queued', 'running', 'submitted') ORDER BY created_at DESC, id DESC`,
      sessionId,
    )
  }

  /** For the start of the program: nothing runs any more that ran when it ended. */
  cancelInterruptedRuns(): void {
    // Submitted runs are left alone, since their answer may come in a later turn. Runs of deleted
    // sessions must stay out: `save` throws for them, which would end the loop before the rest are
    // cancelled.
    const interrupted = this.select(
      `WHERE status IN ('queued', 'running') AND session_id IN (SELECT id FROM sessions WHERE deleted_at IS NULL)`,
    )
    for (const { id } of interrupted) this.update(id, { status: 'cancelled' })
  }

  /**
   * Inserts the run or overwrites the one with its id. On a known id, the workspace, session,
   * agent and creation time of the first save stay in `agent_runs`.
   */
  save(run: AgentRun): AgentRun {
    return this.database.transaction(connection => {
      const workspaceId = connection
        .prepare<[string], string>('SELECT workspace_id FROM sessions WHERE id = ? AND deleted_at IS NULL')
        .pluck()
        .get(run.sessionId)
      if (!workspaceId) throw new Error(`Session not found: ${run.sessionId}`)
      // Being in the transaction, the ledger entry is undone too if the run can't be stored.
      mirrorInLedger(connection, workspaceId, run)
      connection
        .prepare(
          `INSERT INTO agent_runs (id, execution_run_id, workspace_id, session_id, agent_id, status, input_json,
             output_json, error, message_id, turn_id, submitted_message_id, created_at, updated_at, completed_at)
           VALUES (@id, @id, @workspaceId, @sessionId, @runnableAgentSlug, @status, @input, @output, @error,
             @messageId, @turnId, @submittedMessageId, @createdAt, @updatedAt, @completedAt)
           ON CONFLICT (id) DO UPDATE SET status = excluded.status, input_json = excluded.input_json,
             output_json = excluded.output_json, error = excluded.error, message_id = excluded.message_id,
             turn_id = excluded.turn_id, submitted_message_id = excluded.submitted_message_id,
             updated_at = excluded.updated_at, completed_at = excluded.completed_at`,
        )
        .run({
          ...run,
          workspaceId,
          input: toJson('run.input', run.input),
          output: run.output === undefined ? null : toJson('run.output', run.output),
          error: run.error ?? null,
          messageId: run.messageId ?? null,
          turnId: run.turnId ?? null,
          submittedMessageId: run.submittedMessageId ?? null,
          ...timesOf(run),
        })
      const { id: agentRunId, sessionId, status } = run
      // The event tells the run's own status, which can be `running` while the ledger keeps
      // `succeeded`.
      appendDomainEvent(
        connection,
        'agent_run.saved',
        {
          aggregateType: 'execution_run',
          aggregateId: agentRunId,
          executionRunId: agentRunId,
          workspaceId,
          sessionId,
        },
        status,
        { agentRunId, status },
        timesOf(run).updatedAt,
      )
      // Read back from the table, so the caller gets what is stored, including the first creation
      // time.
      const saved = this.get(agentRunId)
      if (!saved) throw new Error(`AgentRun not found after save: ${agentRunId}`)
      return saved
    })
  }

  /** A field that is given as `undefined` is cleared. */
  update(runId: string, patch: Partial<Omit<AgentRun, 'id' | 'sessionId' | 'createdAt'>>): AgentRun {
    const stored = this.get(runId)
    if (!stored) throw new Error(`AgentRun not found: ${runId}`)
    const updatedAt = this.now()
    const { status } = patch
    // `submitted` counts as ended here. A patch without a status leaves `completedAt` as it was.
    const hasEnded = status && status !== 'queued' && status !== 'running'
    // The order of the spreads decides: a patch may bring its own `completedAt`, but `updatedAt`
    // comes last and can't be overridden.
    return this.save({
      ...stored,
      // A run that goes on has no end any more.
      ...(status && { completedAt: hasEnded ? updatedAt : undefined }),
      ...patch,
      updatedAt,
    })
  }

  /**
   * The condition becomes part of the SQL text, so it must be fixed text. Anything variable goes
   * into `values`, which are bound.
   */
  private select(condition: string, ...values: string[]): AgentRun[] {
    return this.database
      .read(connection =>
        connection.prepare<string[], AgentRunRow>(`SELECT * FROM agent_runs ${condition}`).all(...values),
      )
      .map(toAgentRun)
  }
}

/** In the ledger an end is final: a run that goes on after one keeps it there. */
function mirrorInLedger(connection: Connection, workspaceId: string, run: AgentRun): void {
  const { id, sessionId, input, output, error } = run
  const { createdAt, updatedAt, completedAt } = timesOf(run)
  const recorded = connection
    .prepare<[string], { status: RunStatus; endedAt: number | null }>(
      'SELECT status, ended_at AS endedAt FROM execution_runs WHERE id = ?',
    )
    .get(id)
  const wanted = { status: LEDGER_STATUS[run.status], endedAt: completedAt }
  // For example, a submitted run is recorded as `succeeded`. When it goes on, `running` is wanted
  // but can't follow, so the recorded status and end are written again. If it then completes, the
  // status is `succeeded` on both sides and the end moves to the later time.
  const canMove =
    !recorded || recorded.status === wanted.status || RUN_TRANSITIONS[recorded.status].includes(wanted.status)
  // Only an object goes into the ledger as output. An answer in plain text stays in `agent_runs`
  // alone.
  upsertRootExecutionRun(connection, {
    id,
    workspaceId,
    sessionId,
    kind: 'agent',
    input,
    createdAt,
    updatedAt,
    ...(canMove ? wanted : recorded),
    ...(typeof output === 'object' && output !== null && { output }),
    ...(error && { error: { message: error } }),
  })
}

const timesOf = ({ createdAt, updatedAt, completedAt }: AgentRun) => ({
  createdAt: Date.parse(createdAt),
  updatedAt: Date.parse(updatedAt),
  completedAt: completedAt ? Date.parse(completedAt) : null,
})

/**
 * Empty columns leave their field out altogether instead of setting it to `undefined`, so a run
 * that goes on has no `completedAt` property.
 */
function toAgentRun(row: AgentRunRow): AgentRun {
  return {
    id: row.id,
    sessionId: row.session_id,
    runnableAgentSlug: row.agent_id,
    status: row.status,
    input: parseJsonRecord('agent_runs.input_json', row.input_json),
    ...(row.output_json && { output: parseJson('agent_runs.output_json', row.output_json) }),
    ...(row.error && { error: row.error }),
    ...(row.message_id && { messageId: row.message_id }),
    ...(row.turn_id && { turnId: row.turn_id }),
    ...(row.submitted_message_id && { submittedMessageId: row.submitted_message_id }),
    createdAt: new Date(row.created_at).toISOString(),
    updatedAt: new Date(row.updated_at).toISOString(),
    ...(row.completed_at !== null && { completedAt: new Date(row.completed_at).toISOString() }),
  }
}
