/*
 * Keeps workflow runs in SQLite and turns their rows back into runs. A save writes the run, its
 * changed steps and the records that go with them in one transaction. A read gives steps whose
 * outputs and receipt are fetched at first access, and remembers these step objects so that a
 * later save can pass over them. This works only if callers replace a step they change, as
 * replaceStep does, and never alter one in place.
 */
import { cutText } from '../../../common/cut-text'
import { errorText } from '../../../common/error-text'
import type { WorkflowDefinition, WorkflowRun, WorkflowRunStep } from '../../../common/workflows/workflow-run'
import { type OwedResult, OwedResults, untold } from '../../apps/bridge/owed-results'
import { log } from '../../logging/product-log'
import type { Connection, DatabaseRuntime } from '../../store/database-runtime'
import { appendDomainEvent } from '../../store/domain-events'
import { upsertRootExecutionRun } from '../../store/root-execution-run'

const LONGEST_SHOWN_GOAL = 60

/**
 * Times are milliseconds since the epoch here and ISO texts in a WorkflowRun. timeOf and isoOf
 * convert between them.
 */
interface RunRow {
  id: string
  workspace_id: string
  session_id: string | null
  agent_id: string
  conversation_task_id: string
  /**
   * Holds the owner as well as the key, in the form that storedKey gives.
   */
  idempotency_key: string | null
  goal: string
  status: WorkflowRun['status']
  definition_json: string
  current_step_id: string | null
  created_at: number
  updated_at: number
  completed_at: number | null
}

interface StepRow {
  step_id: string
  definition_id: string
  step_type: WorkflowRunStep['type']
  label: string
  /**
   * A row that says "queued" is read as a running step.
   */
  status: WorkflowRunStep['status'] | 'queued'
  app_name: string | null
  app_description: string | null
  app_run_ref: string | null
  /**
   * Holds the app code together with the inputs, not the inputs alone.
   */
  inputs_json: string | null
  outputs_json: string | null
  receipt_json: string | null
  error: string | null
  started_at: number | null
  completed_at: number | null
  duration_ms: number | null
}

/**
 * The two columns that can be huge. readRuns leaves them out, and readResult gets them one at a
 * time.
 */
type Results = Pick<StepRow, 'outputs_json' | 'receipt_json'>
type ReadResult = (stepId: string, column: keyof Results) => ReturnType<typeof JSON.parse>

/** Who hears of a run's outcome. Empty for nobody. */
export const ownerOf = (run: Pick<WorkflowRun, 'sessionId' | 'conversationTaskId'>): string =>
  run.sessionId || run.conversationTaskId

/**
 * The sessionId is that of the owner, so for a run without a session it is the conversation's task
 * id.
 */
export const owedResultOf = (run: WorkflowRun): OwedResult => ({
  id: run.id,
  sessionId: ownerOf(run),
  lastWord: untold(`工作流「${cutText(run.goal, LONGEST_SHOWN_GOAL)}」`, run.status),
})

/**
 * Puts the owner in front, so that two owners can use the same key: "chat" and "k::1" give
 * "chat::k::1". When the owner or the key is blank the result is null, and the run can't be found
 * by key.
 */
function storedKey(owner: string, key = ''): string | null {
  return owner.trim() && key.trim() ? `${owner.trim()}::${key.trim()}` : null
}

/** Every workflow run with its steps. All lists begin with the run that changed last. */
export class SqliteWorkflowRunStore {
  /** Steps as they were read. A change makes new ones of those that it touches, and only these are written again. */
  private readonly storedSteps = new WeakSet<WorkflowRunStep>()

  constructor(private readonly database: DatabaseRuntime) {}

  /** The run, its steps, its row in the ledger, its event and the notice that its end owes: all or nothing. */
  saveWorkflowRun(run: WorkflowRun): void {
    this.database.transaction(connection => {
      const { id, wkpCode: workspaceId, status, goal } = run
      // The rows argument becomes part of the SQL text, so pass only literals there and hand over
      // values as parameters.
      const find = (rows: string, ...values: string[]) =>
        connection
          .prepare<string[], string>(`SELECT id FROM ${rows}`)
          .pluck()
          .get(...values)
      // Thrown inside the transaction and before the first write, so nothing of the run is stored.
      if (!find('workspaces WHERE id = ?', workspaceId)) throw new Error(`Workspace not found: ${workspaceId}`)
      const here = 'WHERE id = ? AND workspace_id = ?'
      // A session that is deleted, or belongs to another workspace, is stored as null. The run is
      // saved all the same.
      const sessionId = find(`sessions ${here} AND deleted_at IS NULL`, run.sessionId ?? '', workspaceId)
      // The conversation need not be a task of the workspace. Then task_id is null, while
      // conversation_task_id keeps the id as it was given.
      const workspaceTaskId = find(`workspace_tasks ${here}`, run.conversationTaskId, workspaceId)
      const row: RunRow = {
        id,
        workspace_id: workspaceId,
        session_id: sessionId ?? null,
        agent_id: run.agentId,
        conversation_task_id: run.conversationTaskId,
        idempotency_key: storedKey(ownerOf(run), run.idempotencyKey),
        goal,
        status,
        definition_json: JSON.stringify(run.definition),
        current_step_id: run.currentStepId ?? null,
        created_at: timeOf('createdAt', run.createdAt),
        updated_at: timeOf('updatedAt', run.updatedAt),
        completed_at: timeOrNull(run.completedAt),
      }
      // This row and the one in workflow_runs share one id, to which execution_run_id refers. The
      // ledger calls a completed run "succeeded", and its error is a fixed text, as the reasons
      // are kept with the steps.
      upsertRootExecutionRun(connection, {
        id,
        workspaceId,
        sessionId: row.session_id,
        kind: 'workflow',
        status: status === 'completed' ? 'succeeded' : status,
        input: run.definition,
        output: status === 'completed' ? { goal } : undefined,
        error: status === 'failed' ? { message: 'Workflow failed' } : undefined,
        createdAt: row.created_at,
        updatedAt: row.updated_at,
        endedAt: row.completed_at,
      })
      // A run that is saved again keeps its first workspace_id and created_at, which the update
      // leaves out.
      connection
        .prepare(
          `INSERT INTO workflow_runs (
             id, execution_run_id, workspace_id, session_id, task_id, agent_id, conversation_task_id, idempotency_key,
             goal, status, definition_json, current_step_id, created_at, updated_at, completed_at
           ) VALUES (
             @id, @id, @workspace_id, @session_id, @task_id, @agent_id, @conversation_task_id, @idempotency_key,
             @goal, @status, @definition_json, @current_step_id, @created_at, @updated_at, @completed_at
           ) ON CONFLICT (id) DO UPDATE SET
             session_id = @session_id, task_id = @task_id, agent_id = @agent_id,
             conversation_task_id = @conversation_task_id, idempotency_key = @idempotency_key, goal = @goal,
             status = @status, definition_json = @definition_json, current_step_id = @current_step_id,
             updated_at = @updated_at, completed_at = @completed_at`,
        )
        .run({ ...row, task_id: workspaceTaskId ?? null })
      this.writeSteps(connection, run)
      // A running run owes nothing yet, and one without an owner has nobody to tell.
      if (status !== 'running' && ownerOf(run)) new OwedResults(this.database).put(owedResultOf(run))
      const aggregate = { aggregateType: 'execution_run', aggregateId: id, executionRunId: id }
      const identity = { ...aggregate, workspaceId, sessionId, workspaceTaskId }
      appendDomainEvent(
        connection,
        'workflow_run.saved',
        identity,
        status,
        { workflowRunId: id, status },
        row.updated_at,
      )
    })
  }

  /**
   * Null means an unknown id, but also a run that is stored and can't be read.
   */
  getWorkflowRun(id: string): WorkflowRun | null {
    return this.readRuns('id = ?', id)[0] ?? null
  }

  /**
   * A blank key finds nothing, without a query, so starts without a key are never taken for
   * repeats.
   */
  findWorkflowRunByKey(owner: string, idempotencyKey: string | undefined): WorkflowRun | null {
    const key = storedKey(owner, idempotencyKey)
    return key === null ? null : (this.readRuns('idempotency_key = ?', key)[0] ?? null)
  }

  /**
   * Accepts either kind of id, since a run without a stored session is known only by its
   * conversation.
   */
  listWorkflowRunsBySession(id: string): WorkflowRun[] {
    return this.readRuns('session_id = ? OR conversation_task_id = ?', id, id)
  }

  listRunningWorkflowRuns(): WorkflowRun[] {
    return this.readRuns("status = 'running'")
  }

  /**
   * The condition becomes part of the SQL text. Callers pass literals and bind their values.
   */
  private readRuns(condition: string, ...values: string[]): WorkflowRun[] {
    return this.database.read(connection => {
      const steps = connection.prepare<[string], Omit<StepRow, keyof Results>>(
        `SELECT step_id, definition_id, step_type, label, status, app_name, app_description, app_run_ref, inputs_json,
           error, started_at, completed_at, duration_ms
         FROM workflow_run_steps WHERE run_id = ? ORDER BY position`,
      )
      return connection
        .prepare<string[], RunRow>(`SELECT * FROM workflow_runs WHERE ${condition} ORDER BY updated_at DESC, id DESC`)
        .all(...values)
        .flatMap(row => {
          try {
            const run = toRun(row, steps.all(row.id), (stepId, column) => this.readResult(row.id, stepId, column))
            // Marks the objects themselves, not their ids: a copy with changes is unmarked and
            // gets written.
            for (const step of run.steps) this.storedSteps.add(step)
            return [run]
          } catch (error) {
            // A damaged run must not cost the others, nor the start that goes on with them.
            log.error(`[WorkflowRunStore] left out the run ${row.id}, which can't be read: ${errorText(error)}`)
            return []
          }
        })
    })
  }

  /**
   * Runs when outputs or a receipt are first looked at, which may be long after readRuns has
   * returned, so it opens a read of its own.
   */
  private readResult(runId: string, stepId: string, column: keyof Results) {
    // A column name can't be bound as a parameter. The type limits it to the two result columns.
    const query = `SELECT ${column} FROM workflow_run_steps WHERE run_id = ? AND step_id = ?`
    const json = this.database.read(connection =>
      connection.prepare<string[], string | null>(query).pluck().get(runId, stepId),
    )
    return json ? JSON.parse(json) : undefined
  }

  private writeSteps(connection: Connection, run: WorkflowRun): void {
    for (const [position, step] of run.steps.entries()) {
      // The position of a step passed over isn't written either, so the steps of a run must keep
      // their order. Steps are marked when they are read, not when they are saved, so saving the
      // same new objects twice writes them twice.
      if (!this.storedSteps.has(step)) writeStep(connection, run.id, position, step)
    }
  }
}

function writeStep(connection: Connection, runId: string, position: number, step: WorkflowRunStep): void {
  // Replaces the whole row, so a changed step has to bring all its values, including outputs that
  // it didn't change. The app id is looked up in apps, which gives null for an app that isn't
  // there.
  const insert = connection.prepare(
    `INSERT OR REPLACE INTO workflow_run_steps (
       run_id, step_id, definition_id, step_type, label, status, position, app_id, app_name, app_description,
       app_run_ref, inputs_json, outputs_json, receipt_json, error, started_at, completed_at, duration_ms
     ) VALUES (
       @run_id, @step_id, @definition_id, @step_type, @label, @status, @position,
       (SELECT id FROM apps WHERE id = @app_id), @app_name, @app_description, @app_run_ref, @inputs_json,
       @outputs_json, @receipt_json, @error, @started_at, @completed_at, @duration_ms
     )`,
  )
  const { appCode, inputs, outputs, receipt } = step
  // Before the start a step has no inputs, and inputs_json stays null. A receipt whose outputs are
  // the very object in the step is stored without them, because JSON leaves out undefined members.
  // The receipt getter of toStep puts them back.
  const row: StepRow = {
    step_id: step.id,
    definition_id: step.definitionId,
    step_type: step.type,
    label: step.label,
    status: step.status,
    app_name: step.appName ?? null,
    app_description: step.appDescription ?? null,
    app_run_ref: step.appRunTaskId ?? null,
    inputs_json: jsonOrNull(inputs && { appCode, inputs }),
    outputs_json: jsonOrNull(outputs),
    // As a rule they are the same thousands of rows.
    receipt_json: jsonOrNull(receipt && (receipt.outputs === outputs ? { ...receipt, outputs: undefined } : receipt)),
    error: step.error ?? null,
    started_at: timeOrNull(step.startedAt),
    completed_at: timeOrNull(step.completedAt),
    duration_ms: step.durationMs ?? null,
  }
  insert.run({ ...row, run_id: runId, position, app_id: appCode ?? null })
}

// The JSON columns hold what this store has written, as long as the disk is sound.
function toRun(row: RunRow, steps: Omit<StepRow, keyof Results>[], readResult: ReadResult): WorkflowRun {
  const definition: WorkflowDefinition = JSON.parse(row.definition_json)
  // Valid JSON can still be damaged. This error makes readRuns leave the run out, instead of
  // failing later in the engine.
  if (!Array.isArray(definition.steps)) throw new Error('the definition has no steps')
  // The owner is cut off the key at the first "::", so "chat::k::1" gives back "k::1", whose own
  // separator survives.
  return {
    id: row.id,
    idempotencyKey: row.idempotency_key?.slice(row.idempotency_key.indexOf('::') + 2),
    conversationTaskId: row.conversation_task_id,
    sessionId: row.session_id ?? undefined,
    agentId: row.agent_id,
    wkpCode: row.workspace_id,
    goal: row.goal,
    status: row.status,
    definition,
    steps: steps.map(step => toStep(step, definition, readResult)),
    currentStepId: row.current_step_id ?? undefined,
    createdAt: new Date(row.created_at).toISOString(),
    updatedAt: new Date(row.updated_at).toISOString(),
    completedAt: isoOf(row.completed_at),
  }
}

/** A run is read for each of its changes, and an app may have given 50,000 rows: these are read when asked for. */
function toStep(
  row: Omit<StepRow, keyof Results>,
  { steps }: WorkflowDefinition,
  readResult: ReadResult,
): WorkflowRunStep {
  const started: Pick<WorkflowRunStep, 'appCode' | 'inputs'> = parsed(row.inputs_json) ?? {}
  // Nothing is read yet. Both functions query at their first call and then return the same object
  // again.
  const outputs = readOnce(() => readResult(row.step_id, 'outputs_json'))
  const receipt = readOnce(() => readResult(row.step_id, 'receipt_json'))
  return {
    id: row.step_id,
    definitionId: row.definition_id,
    type: row.step_type,
    label: row.label,
    // The row has it only from the step's start on.
    appCode: started.appCode ?? steps.find(({ id }) => id === row.definition_id)?.appCode,
    appName: row.app_name || undefined,
    appDescription: row.app_description || undefined,
    status: row.status === 'queued' ? 'running' : row.status,
    inputs: started.inputs,
    get outputs() {
      return outputs()
    },
    // A receipt stored without outputs gets those of the step, as the same object, so the next
    // save recognises and drops them again. Outputs that the receipt has of its own come later in
    // the spread and win.
    get receipt() {
      return receipt() && { outputs: outputs(), ...receipt() }
    },
    appRunTaskId: row.app_run_ref || undefined,
    error: row.error || undefined,
    startedAt: isoOf(row.started_at),
    completedAt: isoOf(row.completed_at),
    durationMs: row.duration_ms ?? undefined,
  }
}

function readOnce<Value>(read: () => Value): () => Value {
  // The wrapper lets undefined count as known too, so a step without outputs is queried once. A
  // read that throws leaves nothing behind and is tried again at the next call.
  let known: { value: Value } | undefined
  return () => {
    known ??= { value: read() }
    return known.value
  }
}

function timeOf(label: string, text: string): number {
  const time = Date.parse(text)
  // Fails the save rather than let NaN reach a time column.
  if (Number.isNaN(time)) throw new Error(`${label} must be an ISO timestamp`)
  return time
}

const timeOrNull = (text: string | undefined): number | null => (text ? timeOf('timestamp', text) : null)
/**
 * Compares with null because 0 is a valid time.
 */
const isoOf = (time: number | null): string | undefined => (time === null ? undefined : new Date(time).toISOString())
/**
 * An empty object is stored as "{}", so a step that completed with no values still has outputs
 * after a read.
 */
const jsonOrNull = (value: object | undefined): string | null => (value ? JSON.stringify(value) : null)
const parsed = (json: string | null) => (json === null ? undefined : JSON.parse(json))
