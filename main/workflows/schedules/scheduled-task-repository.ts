/*
 * Keeps scheduled tasks in SQL rows and hands them out as tasks with ISO times and opened app
 * parameters. A write checks and converts its input first, then changes the row and appends a
 * domain event in one transaction. Creating and updating end by reading the task back through the
 * same query as other reads. An update merges the changes into the raw row, so sealed parameters
 * that aren't given go back untouched. Reads are limited to the current user, and updates and
 * deletions rely on such a read before they write by id alone.
 */
import { randomUUID } from 'node:crypto'
import type {
  ScheduledTask,
  ScheduledTaskInput,
  ScheduledTaskPage,
  ScheduledTaskQuery,
} from '../../../common/workflows/scheduled-task'
import type { Connection, DatabaseRuntime } from '../../store/database-runtime'
import { appendDomainEvent } from '../../store/domain-events'
import { likeText, pageOf } from '../../store/paging'
import { requireText, textOrNull } from '../../store/stored-values'
import { findLiveWorkspace } from '../../store/workspace-lookup'
import { openAppParams, sealAppParams } from './sealed-params'

/** `undefined` leaves a field as it is, also as a member that is present. Null and "" clear what can be empty. */
export type ScheduledTaskWrite = ScheduledTaskInput &
  Partial<Pick<ScheduledTask, 'lastSessionId' | 'lastRunRefId' | 'nextRunTime' | 'lastRunTime'>>

export type TaskTiming = Omit<ScheduledTask, 'paramsJson'>

/**
 * These fields are ISO texts in a task but milliseconds in a row. storedTime converts on the way
 * in, isoOrNull and toTask on the way out.
 */
type Times = 'nextRunTime' | 'lastRunTime' | 'createdAt' | 'updatedAt'
/** With milliseconds, and with its passwords sealed. */
interface Row extends Omit<ScheduledTask, Times | 'appCode' | 'appName' | 'lastRun'> {
  lastRun: string | null
  nextRunTime: number | null
  lastRunTime: number | null
  createdAt: number
  updatedAt: number
}

/**
 * The aliases must match the members of Row, as the result is used without further mapping.
 * lastRun is the newest run log created at or after last_run_at. While that time is null the
 * comparison never holds, so lastRun is null too. The inner json() nests the warnings as JSON,
 * where a plain column would come out as a quoted string.
 */
const COLUMNS = `task.id, user_id AS userId, workspace_id AS wkpCode, partner.name AS wkpName,
  partner.status = 'deleted' AS wkpDeleted, task_name AS taskName,
  cron_expr AS cronExpr, enabled, queue_enabled AS queueEnabled, target_type AS targetType, target_id AS targetId,
  target_name AS targetName, params_json AS paramsJson, target_meta_json AS targetMetaJson,
  session_mode AS sessionMode, last_session_id AS lastSessionId, last_run_id AS lastRunRefId,
  next_run_at AS nextRunTime, last_run_at AS lastRunTime, task.created_at AS createdAt, task.updated_at AS updatedAt,
  (SELECT json_object('status', run.status, 'warnings', json(run.warnings_json)) FROM run_logs run
   WHERE run.scheduled_task_id = task.id AND run.created_at >= last_run_at
   ORDER BY run.created_at DESC LIMIT 1) AS lastRun`
/**
 * The join drops a task whose partner has no row at all. A partner that is only marked as deleted
 * still matches, and its tasks show up with wkpDeleted set.
 */
const OWN_TASKS = `FROM scheduled_tasks task JOIN workspaces partner ON partner.id = workspace_id WHERE user_id = @userId`
/**
 * The id settles ties between tasks created in the same millisecond. Without it, their order could
 * differ between two pages, and a task could appear twice or not at all.
 */
const NEWEST_FIRST = 'ORDER BY task.created_at DESC, task.id DESC'

/** The scheduled tasks on this machine. Each user sees only his or her own. */
export class ScheduledTaskRepository {
  constructor(
    private readonly database: DatabaseRuntime,
    private readonly currentPrincipalId: () => string = () => '',
  ) {}

  listScheduledTasks(query: ScheduledTaskQuery = {}): ScheduledTaskPage {
    const { pageNo, pageSize, offset } = pageOf(query)
    // A null switches its condition off in the SQL below. For enabled, both a missing value and -1
    // mean no filter, while 0 and 1 select the tasks that are off or on.
    const filter = {
      userId: this.principalId(),
      search: likeText(query.taskName),
      enabled: (query.enabled ?? -1) === -1 ? null : Number(Boolean(query.enabled)),
      wkpCode: textOrNull(query.wkpCode),
      targetType: query.targetType || null,
    }
    const matching = `${OWN_TASKS}
      AND (@search IS NULL OR task_name LIKE '%' || @search || '%' ESCAPE '\\'
           OR target_name LIKE '%' || @search || '%' ESCAPE '\\')
      AND (@enabled IS NULL OR enabled = @enabled)
      AND (@wkpCode IS NULL OR workspace_id = @wkpCode)
      AND (@targetType IS NULL OR target_type = @targetType)`
    // The count and the page are read in one transaction, so that a write in between can't make
    // them disagree.
    return this.database.readTransaction(connection => {
      const totalCount = connection.prepare<object, number>(`SELECT count(*) ${matching}`).pluck().get(filter) ?? 0
      const data = connection
        .prepare<object, Row>(`SELECT ${COLUMNS} ${matching} ${NEWEST_FIRST} LIMIT @pageSize OFFSET @offset`)
        .all({ ...filter, pageSize, offset })
        .map(toTask)
      // With 120 matches and pages of 50, offset 50 gives 50 + 50 < 120, so there is more. Offset
      // 100 gives 100 + 20 < 120, which is false.
      return { data, pageNo, pageSize, totalCount, hasNextPage: offset + data.length < totalCount }
    })
  }

  /** Without their parameters: every heartbeat asks, and opening the sealed ones takes longer than all the rest. */
  listEnabledScheduledTasks(): TaskTiming[] {
    const query = `SELECT ${COLUMNS} ${OWN_TASKS} AND enabled = 1 ${NEWEST_FIRST}`
    const userId = this.principalId()
    const rows = this.database.read(connection => connection.prepare<object, Row>(query).all({ userId }))
    // toTask opens parameters only when there are some, so setting them to null here is what skips
    // the unsealing.
    return rows.map(row => toTask({ ...row, paramsJson: null }))
  }

  /**
   * Null stands for an unknown id as well as for a task of another user.
   */
  getScheduledTaskById(id: string): ScheduledTask | null {
    const row = this.findRow(id)
    return row ? toTask(row) : null
  }

  createScheduledTask(input: ScheduledTaskWrite): ScheduledTask {
    const targetId = requireText('targetId', input.targetId || input.appCode)
    // The whole row is checked and converted before the transaction begins, so input that fails
    // here has written nothing.
    const row = {
      id: randomUUID(),
      userId: this.principalId(),
      targetType: input.targetType ?? 'app',
      targetId,
      targetName: requireText('targetName', input.targetName || input.appName || targetId),
      wkpCode: requireText('wkpCode', input.wkpCode),
      cronExpr: requireText('cronExpr', input.cronExpr),
      paramsJson: storedParams(input.paramsJson, input.targetType),
      targetMetaJson: storedJson('targetMetaJson', input.targetMetaJson),
      nextRunTime: storedTime(input.nextRunTime),
      taskName: textOrNull(input.taskName),
      enabled: storedFlag('enabled', input.enabled ?? 1),
      queueEnabled: storedFlag('queueEnabled', input.queueEnabled ?? 0),
      sessionMode: textOrNull(input.sessionMode),
      updatedAt: Date.now(),
    }
    // The partner check, the insert and the event share one transaction. A partner that is gone
    // thus leaves neither a task nor an event behind.
    this.database.transaction(connection => {
      requirePartner(connection, row.wkpCode)
      connection
        .prepare(
          `INSERT INTO scheduled_tasks (
             id, user_id, workspace_id, target_type, target_id, target_name, task_name, cron_expr, enabled,
             queue_enabled, params_json, target_meta_json, session_mode, next_run_at, created_at, updated_at
           ) VALUES (
             @id, @userId, @wkpCode, @targetType, @targetId, @targetName, @taskName, @cronExpr, @enabled,
             @queueEnabled, @paramsJson, @targetMetaJson, @sessionMode, @nextRunTime, @updatedAt, @updatedAt
           )`,
        )
        .run(row)
      const { wkpCode: workspaceId, targetType, enabled } = row
      // The event names the target and the enabled flag but leaves out the parameters, which may
      // hold passwords.
      noteChange(connection, 'created', row, { workspaceId, targetType, targetId, enabled })
    })
    // The insert doesn't know the partner's name or the last run. Both come from the joined query.
    return this.readBack(row.id)
  }

  updateScheduledTask(id: string, changes: ScheduledTaskWrite): ScheduledTask | null {
    // This read also proves that the task belongs to the current user, which the UPDATE below
    // doesn't check by itself.
    const current = this.findRow(id)
    if (!current) return null
    const row = mergeChanges(current, changes)
    this.database.transaction(connection => {
      // The partner must be live only when the task moves to another one or goes from off to on (1
      // > 0). A task of a deleted partner can therefore still be switched off, renamed or given
      // new times.
      if (row.wkpCode !== current.wkpCode || row.enabled > current.enabled) requirePartner(connection, row.wkpCode)
      connection
        .prepare(
          `UPDATE scheduled_tasks SET
             workspace_id = @wkpCode, target_type = @targetType, target_id = @targetId, target_name = @targetName,
             task_name = @taskName, cron_expr = @cronExpr, enabled = @enabled, queue_enabled = @queueEnabled,
             params_json = @paramsJson, target_meta_json = @targetMetaJson, session_mode = @sessionMode,
             last_session_id = @lastSessionId, last_run_id = @lastRunRefId, next_run_at = @nextRunTime,
             last_run_at = @lastRunTime, updated_at = @updatedAt
           WHERE id = @id`,
        )
        .run(row)
      noteChange(connection, 'updated', row, {
        workspaceId: row.wkpCode,
        enabled: row.enabled,
        nextRunTime: isoOrNull(row.nextRunTime),
        lastRunTime: isoOrNull(row.lastRunTime),
      })
    })
    return this.readBack(id)
  }

  /**
   * This is a full update: it also moves updated_at and appends an "updated" event. Null clears
   * the next run.
   */
  updateNextRunTime(id: string, nextRunTime: string | null): void {
    if (!this.updateScheduledTask(id, { nextRunTime })) throw new Error(`Scheduled task not found: ${id}`)
  }

  updateLastRunTime(id: string, lastRunTime: string): void {
    if (!this.updateScheduledTask(id, { lastRunTime })) throw new Error(`Scheduled task not found: ${id}`)
  }

  deleteScheduledTask(id: string): boolean {
    const row = this.findRow(id)
    if (!row) return false
    this.database.transaction(connection => {
      // The event needs the row's data and the present time, since the stored updatedAt is that of
      // the last change. It is undone together with the deletion if either fails.
      noteChange(connection, 'deleted', { ...row, updatedAt: Date.now() }, {})
      connection.prepare('DELETE FROM scheduled_tasks WHERE id = ?').run(id)
    })
    return true
  }

  /**
   * Gives the raw row with its parameters still sealed. mergeChanges needs it in this form, as
   * opened parameters would otherwise be written back in the clear.
   */
  private findRow(id: string): Row | undefined {
    const query = `SELECT ${COLUMNS} ${OWN_TASKS} AND task.id = @id`
    const userId = this.principalId()
    return this.database.read(connection => connection.prepare<object, Row>(query).get({ id, userId }))
  }

  /**
   * Throws if the task can't be found right after the write, for example because it was deleted in
   * between.
   */
  private readBack(id: string): ScheduledTask {
    const task = this.getScheduledTaskById(id)
    if (!task) throw new Error(`Scheduled task not found after write: ${id}`)
    return task
  }

  /**
   * The user is asked for anew on each call, so a switch of user takes effect without a new
   * repository. A lookup that throws counts as no user.
   */
  private principalId(): string {
    try {
      return this.currentPrincipalId().trim()
    } catch {
      return ''
    }
  }
}

/** Parameters that aren't given stay as they are stored, also those whose passwords can't be opened here. */
function mergeChanges(current: Row, changes: ScheduledTaskWrite): Row {
  // Tells "not given" from "cleared". With nextRunTime undefined the stored number stays, while
  // null goes through storedTime and becomes null in the row.
  const field = <Key extends keyof Row & keyof ScheduledTaskWrite>(
    key: Key,
    read: (given: ScheduledTaskWrite[Key]) => Row[Key],
  ): Row[Key] => (changes[key] === undefined ? current[key] : read(changes[key]))
  // Fields merged with ?? can't be emptied: null keeps the stored value. Those that go through
  // field() can be cleared with null.
  return {
    ...current,
    targetType: changes.targetType ?? current.targetType,
    targetId: textOrNull(changes.targetId) ?? current.targetId,
    targetName: textOrNull(changes.targetName) ?? current.targetName,
    wkpCode: textOrNull(changes.wkpCode) ?? current.wkpCode,
    cronExpr: textOrNull(changes.cronExpr) ?? current.cronExpr,
    taskName: field('taskName', textOrNull),
    paramsJson: field('paramsJson', text => storedParams(text, changes.targetType ?? current.targetType)),
    targetMetaJson: field('targetMetaJson', text => storedJson('targetMetaJson', text)),
    enabled: storedFlag('enabled', changes.enabled ?? current.enabled),
    queueEnabled: storedFlag('queueEnabled', changes.queueEnabled ?? current.queueEnabled),
    sessionMode: field('sessionMode', textOrNull),
    lastSessionId: field('lastSessionId', textOrNull),
    lastRunRefId: field('lastRunRefId', textOrNull),
    nextRunTime: field('nextRunTime', storedTime),
    lastRunTime: field('lastRunTime', storedTime),
    updatedAt: Date.now(),
  }
}

/**
 * Takes the connection of the caller's transaction, so that the check and the write that depends
 * on it see the same state.
 */
function requirePartner(connection: Connection, wkpCode: string): void {
  if (!findLiveWorkspace(connection, wkpCode, ['id'])) throw new Error('这个数字伙伴已经不在了，请换一个')
}

function storedJson(label: string, text: string | null | undefined): string | null {
  if (!text) return null
  try {
    JSON.parse(text)
  } catch {
    // The parser's own message would quote the text, which may hold a password.
    throw new Error(`${label} must be valid JSON`)
  }
  return text
}

/**
 * Only app parameters are sealed. A prompt's parameters stay plain JSON, and toTask makes the same
 * distinction by target type, so the two must change together. The JSON is checked before sealing
 * because the sealed text is no longer looked at here.
 */
function storedParams(text: string | null | undefined, targetType: Row['targetType'] = 'app'): string | null {
  const json = storedJson('paramsJson', text)
  return json && targetType === 'app' ? sealAppParams(json) : json
}

/**
 * Booleans are refused too: true throws, so callers have to convert it to 1 beforehand.
 */
function storedFlag(label: string, value: unknown): 0 | 1 {
  if (value !== 0 && value !== 1) throw new Error(`${label} must be 0 or 1`)
  return value
}

/**
 * "1970-01-01T00:00:01.000Z" becomes 1000. An empty text clears the time, but one that can't be
 * parsed throws, as NaN must not reach the row.
 */
function storedTime(text: string | null | undefined): number | null {
  if (!text) return null
  const time = Date.parse(text)
  if (Number.isNaN(time)) throw new Error(`Invalid date: ${text}`)
  return time
}

/**
 * Must run inside the transaction of the change it reports. The row's updatedAt also serves as the
 * time of the event, so the two agree.
 */
function noteChange(
  connection: Connection,
  change: 'created' | 'updated' | 'deleted',
  { id, userId, wkpCode, updatedAt }: Pick<Row, 'id' | 'userId' | 'wkpCode' | 'updatedAt'>,
  details: object,
): void {
  const identity = { aggregateType: 'scheduled_task', aggregateId: id, workspaceId: wkpCode }
  appendDomainEvent(connection, `scheduled-task.${change}`, identity, change, { id, userId, ...details }, updatedAt)
}

/**
 * Compares with null and not for truth, since 0 is a valid time, the start of 1970.
 */
const isoOrNull = (time: number | null): string | null => (time === null ? null : new Date(time).toISOString())

/**
 * appCode and appName mirror the target for every kind of task, so a prompt task carries them as
 * well. A lastRun of null passes through unparsed.
 */
const toTask = (row: Row): ScheduledTask => ({
  ...row,
  appCode: row.targetId,
  appName: row.targetName,
  paramsJson: row.paramsJson && row.targetType === 'app' ? openAppParams(row.paramsJson) : row.paramsJson,
  nextRunTime: isoOrNull(row.nextRunTime),
  lastRunTime: isoOrNull(row.lastRunTime),
  lastRun: row.lastRun && JSON.parse(row.lastRun),
  createdAt: new Date(row.createdAt).toISOString(),
  updatedAt: new Date(row.updatedAt).toISOString(),
})
