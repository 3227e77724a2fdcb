import { randomUUID } from 'node:crypto'
import {
  APP_STATUS,
  type AppStatus,
  type RunLogPage,
  type RunLogQuery,
  type RunLogRecord,
} from '../../../common/apps/run-log'
import type { RunTriggerType } from '../../../common/apps/run-queue'
import type { Connection, DatabaseRuntime } from '../../store/database-runtime'
import { appendDomainEvent } from '../../store/domain-events'
import { likeText, pageOf } from '../../store/paging'
import { textOrNull } from '../../store/stored-values'

const COLUMNS = `id AS logId, user_id AS userId, app_name AS appName, status, trigger_type AS triggerType,
                 log_path AS path, warnings_json AS warnings, created_at AS createdAt`
type Row = Omit<RunLogRecord, 'startTime' | 'warnings'> & { createdAt: number; warnings: string }

export type RunLogPatch = Partial<Pick<RunLogRecord, 'status' | 'path' | 'warnings'>>

interface NewRunLog extends RunLogPatch {
  appName: string
  triggerType?: RunTriggerType
  scheduledTaskId?: string
}

/** The records of app runs on this machine. Each user sees only those made in his or her name. */
export class RunLogRepository {
  constructor(
    private readonly database: DatabaseRuntime,
    private readonly currentPrincipalId: () => string,
  ) {}

  createRunLog(run: NewRunLog): RunLogRecord {
    const status = requireStatus(run.status ?? APP_STATUS.WAITING)
    const appName = textOrNull(run.appName)
    if (!appName) throw new Error('appName is required')
    const { triggerType = 'manual', path = '', warnings = [], scheduledTaskId = null } = run
    const record = { logId: randomUUID(), userId: this.principalId(), appName, status, triggerType, path }
    const now = Date.now()
    this.database.transaction(connection => {
      connection
        .prepare(
          `INSERT INTO run_logs (
             id, user_id, app_name, status, trigger_type, scheduled_task_id, log_path, warnings_json,
             created_at, updated_at
           ) VALUES (
             @logId, @userId, @appName, @status, @triggerType, @scheduledTaskId, @path, @warningsJson, @now, @now
           )`,
        )
        .run({ ...record, scheduledTaskId, warningsJson: JSON.stringify(warnings), now })
      noteChange(connection, 'created', String(status), record, now)
    })
    return { ...record, warnings, startTime: new Date(now).toISOString() }
  }

  /** The latest run comes first. */
  getRunLogs(query: RunLogQuery = {}): RunLogPage {
    const { pageNo, pageSize, offset } = pageOf(query)
    const filter = {
      userId: this.principalId(),
      search: likeText(query.search),
      triggerType: query.triggerType || null,
      status: /^\s*\d+\s*$/.test(String(query.status)) ? Number(query.status) : null,
    }
    const matching = `FROM run_logs WHERE user_id = @userId
      AND (@search IS NULL OR app_name LIKE '%' || @search || '%' ESCAPE '\\'
           OR log_path LIKE '%' || @search || '%' ESCAPE '\\' OR id LIKE '%' || @search || '%' ESCAPE '\\')
      AND (@triggerType IS NULL OR trigger_type = @triggerType)
      AND (@status IS NULL OR status = @status)`
    return this.database.readTransaction(connection => {
      const totalCount =
        connection.prepare<typeof filter, number>(`SELECT count(*) ${matching}`).pluck().get(filter) ?? 0
      const data = connection
        .prepare<object, Row>(
          `SELECT ${COLUMNS} ${matching} ORDER BY created_at DESC, id DESC LIMIT @pageSize OFFSET @offset`,
        )
        .all({ ...filter, pageSize, offset })
        .map(toRecord)
      return { data, pageNo, pageSize, totalCount, hasNextPage: offset + data.length < totalCount }
    })
  }

  getRunLogById(logId: string): RunLogRecord | undefined {
    return this.database.read(connection => this.find(connection, 'id', logId))
  }

  getRunLogByPath(path: string): RunLogRecord | undefined {
    return this.database.read(connection => this.find(connection, 'log_path', path))
  }

  /** A run goes on when its user is signed out: it names the user whose record it is. */
  updateRunLog(logId: string, patch: RunLogPatch, userId = this.principalId()): void {
    if (Object.values(patch).every(value => value === undefined)) return
    this.database.transaction(connection => {
      const stored = this.find(connection, 'id', logId, userId)
      if (!stored) throw new Error(`Run log not found: ${logId}`)
      update(connection, {
        ...stored,
        status: requireStatus(patch.status ?? stored.status),
        path: patch.path ?? stored.path,
        warnings: patch.warnings ?? stored.warnings,
      })
    })
  }

  deleteRunLog(logId: string, userId = this.principalId()): void {
    this.database.transaction(connection => {
      const { changes } = connection.prepare('DELETE FROM run_logs WHERE id = ? AND user_id = ?').run(logId, userId)
      if (changes > 0) noteChange(connection, 'deleted', 'deleted', { logId, userId }, Date.now())
    })
  }

  /**
   * Ends the records of runs that a quit or a crash cut off, those of all users. To be called before the first run of
   * this process. `outcomeOf` may know from the run's own files how it ended; otherwise it has failed.
   */
  settleInterruptedRuns(outcomeOf: (logPath: string) => AppStatus | undefined): void {
    this.database.transaction(connection => {
      const { WAITING, RUNNING, STOPPING, FAILED } = APP_STATUS
      const runs = connection
        .prepare<number[], Row>(`SELECT ${COLUMNS} FROM run_logs WHERE status IN (?, ?, ?)`)
        .all(WAITING, RUNNING, STOPPING)
      for (const run of runs) update(connection, { ...toRecord(run), status: outcomeOf(run.path) ?? FAILED })
    })
  }

  private find(
    connection: Connection,
    column: 'id' | 'log_path',
    value: string,
    userId = this.principalId(),
  ): RunLogRecord | undefined {
    const row = connection
      .prepare<[string, string], Row>(`SELECT ${COLUMNS} FROM run_logs WHERE ${column} = ? AND user_id = ?`)
      .get(value, userId)
    return row && toRecord(row)
  }

  /** A profile that can't be read must not keep a run from being recorded. */
  private principalId(): string {
    try {
      return this.currentPrincipalId().trim()
    } catch {
      return ''
    }
  }
}

function update(connection: Connection, { logId, status, path, warnings, userId }: RunLogRecord): void {
  const now = Date.now()
  connection
    .prepare('UPDATE run_logs SET status = ?, log_path = ?, warnings_json = ?, updated_at = ? WHERE id = ?')
    .run(status, path, JSON.stringify(warnings), now, logId)
  noteChange(connection, 'updated', String(status), { logId, status, path, userId }, now)
}

function noteChange(
  connection: Connection,
  change: 'created' | 'updated' | 'deleted',
  status: string,
  payload: { logId: string; [member: string]: unknown },
  now: number,
): void {
  const identity = { aggregateType: 'run_log', aggregateId: payload.logId, workspaceId: null }
  appendDomainEvent(connection, `run-log.${change}`, identity, status, payload, now)
}

const toRecord = ({ createdAt, warnings, ...row }: Row): RunLogRecord => ({
  ...row,
  // Only this class writes it.
  warnings: JSON.parse(warnings),
  startTime: new Date(createdAt).toISOString(),
})

function requireStatus(status: AppStatus): AppStatus {
  if (!Object.values(APP_STATUS).includes(status)) throw new Error(`Invalid run status: ${status}`)
  return status
}
