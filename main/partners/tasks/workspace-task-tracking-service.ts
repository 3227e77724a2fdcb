/*
 * Checks and carries out commands on a partner's tasks and tells listeners what changed. A command
 * on an existing task passes `authorize`, then `change` loads the task and runs the command's
 * callback inside one transaction; after the commit `announce` emits the event and reads the task
 * back for the caller. Methods that follow a session's turns take no command context and look up
 * the open attempt instead. Starting and completing carry an idempotency key, so a repeated
 * command is recognised and emits nothing. The instance itself holds only the emitter and the
 * version counter; the rest is in the database.
 */
import { randomUUID } from 'node:crypto'
import { EventEmitter } from '../../../common/event-emitter'
import type {
  NewWorkspaceTask,
  OutputRequirementInput,
  TaskAttempt,
  TaskStartInput,
  TaskStartResult,
  WorksetAttachment,
  WorkspaceTask,
  WorkspaceTaskChange,
  WorkspaceTaskDetails,
  WorkspaceTaskQuery,
  WorkspaceTaskSummary,
} from '../../../common/partners/task'
import type { Connection, DatabaseRuntime } from '../../store/database-runtime'
import { findLiveWorkspace } from '../../store/workspace-lookup'
import * as attempts from './task-attempt-repository'
import { corruptResult, findCommandResult, type TaskCommand } from './task-commands'
import { completeTask } from './task-completion'
import { compact, describeNewTask, requireCompact, toTaskFilter } from './task-input'
import {
  findOpenAttempt,
  IS_OPEN,
  readAttempts,
  readTask,
  readTaskDetails,
  requireTask,
  type TaskKey,
} from './task-records'
import { buildTaskSnapshot, formatTaskSnapshot } from './task-snapshot'
import * as tasks from './workspace-task-repository'

/** Who gives a command. Agents only read. */
export interface TaskCommandContext {
  principalId: string
  workspaceId: string
  /**
   * Required for starting or continuing a task; `createTask` stores it when there is one, and the
   * other commands don't look at it.
   */
  sessionId?: string
  /**
   * Must be true for every command, or `authorize` throws before anything is read or written.
   */
  directUser: boolean
}

export interface ActiveTaskExecution {
  taskId: string
  attemptId: string
  rootExecutionRunId: string
}

/**
 * `attemptId` is left out when a change concerns no attempt.
 */
type Notice = Pick<WorkspaceTaskChange, 'action' | 'attemptId'>
type AttemptInput = { taskId: string; attemptId: string }
/** Gives what listeners are told, or nothing for a command that was done before. */
type Change = (within: { connection: Connection; task: WorkspaceTask; key: TaskKey; at: string }) => Notice | undefined

/**
 * UTC text with the largest unit first, so timestamps of this form sort by time when compared as
 * strings.
 */
const now = (): string => new Date().toISOString()

/** A partner's tasks, which outlive its conversations. Each command checks and writes in one transaction. */
export class WorkspaceTaskTrackingService {
  private readonly events = new EventEmitter()
  /**
   * Starts from the clock and not from 0, so that numbers given after a restart normally lie above
   * those of the run before.
   */
  private version = Date.now()

  constructor(private readonly database: DatabaseRuntime) {}

  /**
   * Both are arrow properties, so they can be handed on as bare functions without losing `this`.
   * Removing a listener needs the same function that was added.
   */
  on = (event: 'changed', listener: (change: WorkspaceTaskChange) => void) => this.events.on(event, listener)
  off = (event: 'changed', listener: (change: WorkspaceTaskChange) => void) => this.events.off(event, listener)

  listTasks(workspaceId: string, query: WorkspaceTaskQuery = {}): WorkspaceTaskSummary[] {
    // The filter is built before the partner is looked up, so a missing workspace id is an error,
    // while a partner that is gone just gives an empty list.
    const filter = toTaskFilter(requireCompact('workspaceId', workspaceId), query)
    return this.hasPartner(workspaceId)
      ? this.database.read(connection => tasks.listTaskSummaries(connection, filter))
      : []
  }

  getTask(workspaceId: string, taskId: string): WorkspaceTaskDetails | null {
    const key = { workspaceId: requireCompact('workspaceId', workspaceId), taskId: requireCompact('taskId', taskId) }
    if (!this.hasPartner(workspaceId)) return null
    // Both queries share one read. Null stands for a task that isn't there as well as for a
    // partner that is gone.
    return this.database.read(connection => (readTask(connection, key) ? readTaskDetails(connection, key) : null))
  }

  /** The tasks of a partner stay on the machine when it goes, or when its account signs out. */
  private hasPartner(workspaceId: string): boolean {
    // Only whether a row is found matters, hence the single column.
    return this.database.read(connection => findLiveWorkspace(connection, compact(workspaceId), ['id'])) !== undefined
  }

  createTask(context: TaskCommandContext, input: NewWorkspaceTask): WorkspaceTaskDetails {
    // The id is "task_" and the 32 hex digits of a UUID, 37 characters in all. There is no row to
    // load yet, so this command can't go through `change`, which requires the task to exist.
    const key = this.authorize(context, `task_${randomUUID().replaceAll('-', '')}`)
    // The `||` turns an empty session id into undefined, so a task made outside a conversation
    // doesn't carry an empty string.
    const task = { ...describeNewTask(input), sessionId: compact(context.sessionId) || undefined }
    this.database.transaction(connection => tasks.insertTask(connection, key, task, now()))
    return this.announce(key, { action: 'created' })
  }

  attachWorkset(context: TaskCommandContext, input: WorksetAttachment): WorkspaceTaskDetails {
    return this.change(context, input.taskId, ({ connection, task, key, at }) => {
      // Tested on the task that was read in this same transaction, so the status can't be an older
      // one from before the command.
      if (task.status === 'archived') throw new Error('Archived Task cannot attach a Workset')
      const worksetId = requireCompact('worksetId', input.worksetId)
      const selectedOutputKey = compact(input.selectedOutputKey)
      tasks.attachWorkset(connection, key, { worksetId, role: input.role, selectedOutputKey }, at)
      return { action: 'workset-attached' }
    })
  }

  detachWorkset(
    context: TaskCommandContext,
    input: { taskId: string; taskWorksetReferenceId: string },
  ): WorkspaceTaskDetails {
    return this.change(context, input.taskId, ({ connection, key, at }) => {
      tasks.detachWorkset(connection, key, requireCompact('taskWorksetReferenceId', input.taskWorksetReferenceId), at)
      return { action: 'workset-detached' }
    })
  }

  setOutputRequirement(context: TaskCommandContext, input: OutputRequirementInput): WorkspaceTaskDetails {
    return this.change(context, input.taskId, ({ connection, task, at }) => {
      const outputKey = requireCompact('outputKey', input.outputKey)
      // The checked key comes after the spread and so replaces the one in the input.
      tasks.saveOutputRequirement(connection, task, { ...input, outputKey }, at)
      return { action: 'requirement-updated' }
    })
  }

  startTask = (context: TaskCommandContext, input: TaskStartInput) => this.startAttempt(context, input, 'start')
  continueTask = (context: TaskCommandContext, input: TaskStartInput) => this.startAttempt(context, input, 'continue')

  answerWaitingAttempt(context: TaskCommandContext, { taskId, attemptId }: AttemptInput): WorkspaceTaskDetails {
    return this.change(context, taskId, ({ connection, key, at }) => {
      attempts.resumeAttempt(connection, attempts.requireAttempt(connection, key, attemptId), at)
      return { action: 'attempt-updated', attemptId }
    })
  }

  /** A turn that is running goes on; it only belongs to the task no longer. */
  stopAttempt(context: TaskCommandContext, { taskId, attemptId }: AttemptInput): WorkspaceTaskDetails {
    return this.change(context, taskId, ({ connection, key, at }) => {
      attempts.finishWithRootRun(connection, attempts.requireAttempt(connection, key, attemptId), 'cancelled', at)
      return { action: 'attempt-updated', attemptId }
    })
  }

  pauseTask(context: TaskCommandContext, taskId: string): WorkspaceTaskDetails {
    return this.change(context, taskId, ({ connection, task: { status }, key, at }) => {
      // A task that is already paused passes this test, so a second pause isn't refused here; an
      // archived one, for example, throws.
      if (status !== 'active' && status !== 'paused') throw new Error(`Workspace Task cannot pause from ${status}`)
      const open = findOpenAttempt(connection, key)
      // Ends the attempt in the same transaction as the status change: if the transition below
      // throws, the attempt stays open too.
      if (open) attempts.finishWithRootRun(connection, open, 'cancelled', at, 'task-paused')
      tasks.transitionTask(connection, key, 'paused', at)
      // Spreading undefined adds nothing, so the notice has an `attemptId` only when an attempt
      // was really ended.
      return { action: 'paused', ...(open && { attemptId: open.id }) }
    })
  }

  completeTask(context: TaskCommandContext, input: { taskId: string; idempotencyKey: string }): WorkspaceTaskDetails {
    return this.change(context, input.taskId, ({ connection, task, at }) => {
      const command = commandOf(context, 'complete', input.idempotencyKey, { taskId: task.id })
      // Returning undefined means that this completion was recorded earlier: no event goes out,
      // but the caller still gets the task's details.
      if (findCommandResult(connection, command)) return undefined
      // This is the imported function, not the method of the same name around it.
      completeTask(connection, task, command, at)
      return { action: 'completed' }
    })
  }

  reopenTask(context: TaskCommandContext, taskId: string): WorkspaceTaskDetails {
    return this.change(context, taskId, ({ connection, key, at }) => {
      tasks.transitionTask(connection, key, 'active', at)
      return { action: 'reopened' }
    })
  }

  archiveTask(context: TaskCommandContext, taskId: string): WorkspaceTaskDetails {
    return this.change(context, taskId, ({ connection, key, at }) => {
      const open = findOpenAttempt(connection, key)
      // Unlike a pause, archiving doesn't end an open attempt. It has to be stopped or finished
      // first.
      if (open) throw new Error(`Task has active Attempt: ${open.id}`)
      tasks.transitionTask(connection, key, 'archived', at)
      return { action: 'archived' }
    })
  }

  getActiveExecutionForSession(workspaceId: string, sessionId: string): ActiveTaskExecution | null {
    const attempt = this.findActive(workspaceId, sessionId)
    if (!attempt) return null
    return { taskId: attempt.taskId, attemptId: attempt.id, rootExecutionRunId: attempts.requireRootRunId(attempt) }
  }

  /** An attempt lasts until its session next ends a turn. False when the session had none. */
  finishActiveAttemptForSession(workspaceId: string, sessionId: string, outcome: string): boolean {
    const attempt = this.findActive(workspaceId, sessionId)
    if (!attempt) return false
    // Matched by exact text: "complete" becomes succeeded and "interrupted" stays so. Any other
    // outcome, also one that is unknown here, counts as failed.
    this.finish(attempt, outcome === 'complete' ? 'succeeded' : outcome === 'interrupted' ? 'interrupted' : 'failed')
    return true
  }

  /** For a conversation that was deleted, perhaps before its first turn: no turn will end its attempt. */
  interruptAttemptsOfSession(sessionId: string): void {
    // The list is read before the first write, and each attempt then ends in its own transaction
    // with its own event. If one throws, those before it stay finished and the rest stay open.
    for (const attempt of this.database.read(connection => attempts.findOpenOfSession(connection, sessionId))) {
      this.finish(attempt, 'interrupted')
    }
  }

  /** For the start of the program: no turn is left that could end them, and no page can. */
  interruptOpenAttempts(): void {
    const open = this.database.read(connection => readAttempts(connection, IS_OPEN))
    for (const attempt of open) this.finish(attempt, 'interrupted')
  }

  bindProviderTurn(input: attempts.SessionKey & attempts.ProviderTurn): void {
    const attempt = this.findActive(input.workspaceId, input.sessionId)
    // A session without an active attempt is an ordinary conversation, so its turn is passed over
    // quietly. The ids below are checked only when there is an attempt to bind, and binding emits
    // no event.
    if (!attempt) return
    const turn = {
      provider: requireCompact('provider', input.provider),
      providerSessionId: requireCompact('providerSessionId', input.providerSessionId),
      providerTurnId: requireCompact('providerTurnId', input.providerTurnId),
    }
    this.database.transaction(connection => attempts.bindProviderTurn(connection, attempt, turn, now()))
  }

  /** What the model is told of the task that its session works on. */
  buildTaskContextSummary(workspaceId: string, sessionId: string): string | null {
    const attempt = this.findActive(workspaceId, sessionId)
    return attempt ? formatTaskSnapshot(this.database.read(connection => buildTaskSnapshot(connection, attempt))) : null
  }

  private startAttempt(
    context: TaskCommandContext,
    input: TaskStartInput,
    kind: 'start' | 'continue',
  ): TaskStartResult {
    const key = this.authorize(context, input.taskId)
    const sessionId = requireCompact('context.sessionId', context.sessionId)
    // The session that gives the command must be the one that will work on the task; one
    // conversation can't start an attempt for another.
    if (sessionId !== requireCompact('sessionId', input.sessionId))
      throw new Error('Task command Session scope mismatch')
    // Filled by the callback below and read after the commit, which relies on the transaction
    // running its callback before it returns.
    let attemptId = ''
    const details = this.change(context, input.taskId, ({ connection, task, at }) => {
      const command = commandOf(context, kind, input.idempotencyKey, { taskId: task.id, sessionId })
      const earlier = findCommandResult(connection, command)
      // A recorded start without an attempt id can't be answered, and starting anew would give one
      // key two attempts.
      if (earlier && typeof earlier.attemptId !== 'string') throw corruptResult()
      // Say key "k1" arrives twice. The first call starts an attempt and announces it; the second
      // finds the recorded result, takes the same attempt id from it and returns undefined, so
      // both callers get the same attempt and listeners hear of one start.
      attemptId = earlier ? String(earlier.attemptId) : attempts.startAttempt(connection, task, sessionId, command, at)
      return earlier ? undefined : { action: 'attempt-started', attemptId }
    })
    // Read afresh after the commit. For a repeated command the attempt may have moved on since it
    // was started, and the result shows it as it is now.
    return this.database.read(connection => {
      const attempt = attempts.requireAttempt(connection, key, attemptId)
      const snapshot = buildTaskSnapshot(connection, attempt)
      return { task: details, attempt, rootExecutionRunId: snapshot.rootExecutionRunId, snapshot }
    })
  }

  /**
   * Checks the caller and the partner only. Whether the task exists is left to `requireTask` in
   * `change`, since `createTask` comes here with an id that is still new.
   */
  private authorize(context: TaskCommandContext, taskId: string): TaskKey {
    requireCompact('principalId', context.principalId)
    const workspaceId = requireCompact('workspaceId', context.workspaceId)
    if (!context.directUser) throw new Error('Task command requires an authenticated direct user')
    if (!this.hasPartner(workspaceId)) throw new Error(`Workspace not found: ${workspaceId}`)
    return { workspaceId, taskId: requireCompact('taskId', taskId) }
  }

  private findActive(workspaceId: string, sessionId: string): TaskAttempt | undefined {
    return this.database.read(connection => attempts.findActiveForSession(connection, { workspaceId, sessionId }))
  }

  /**
   * For ends that no user commanded: there is no context to authorize, and the event takes its
   * workspace and task from the attempt itself.
   */
  private finish(attempt: TaskAttempt, status: attempts.AttemptEnd): void {
    const { id: attemptId, workspaceId, taskId } = attempt
    this.database.transaction(connection => attempts.finishWithRootRun(connection, attempt, status, now()))
    this.announce({ workspaceId, taskId }, { action: 'attempt-updated', attemptId })
  }

  /**
   * The frame of each command on an existing task. A throw from `requireTask` or from the callback
   * leaves the transaction before `announce` is reached, so no listener hears of a change that
   * wasn't kept. All writes of one command share the timestamp `at`.
   */
  private change(context: TaskCommandContext, taskId: string, change: Change): WorkspaceTaskDetails {
    const key = this.authorize(context, taskId)
    const notice = this.database.transaction(connection =>
      change({ connection, task: requireTask(connection, key), key, at: now() }),
    )
    return this.announce(key, notice)
  }

  /** Comes after the commit, and gives the task as it is then. */
  private announce(key: TaskKey, notice: Notice | undefined): WorkspaceTaskDetails {
    if (notice) {
      // Strictly rising, even within one millisecond or when the clock is set back. With version
      // 1000, a clock at 1000 or 900 gives 1001, and a clock at 5000 gives 5000.
      this.version = Math.max(this.version + 1, Date.now())
      this.events.emit('changed', { ...key, ...notice, version: this.version } satisfies WorkspaceTaskChange)
    }
    return this.database.read(connection => readTaskDetails(connection, key))
  }
}

/**
 * The two ids need no second check, since callers have passed `authorize` by then; the idempotency
 * key is first checked here.
 */
const commandOf = (
  { workspaceId, principalId }: TaskCommandContext,
  commandKind: TaskCommand['commandKind'],
  key: string,
  payload: TaskCommand['payload'],
): TaskCommand => ({
  workspaceId: compact(workspaceId),
  principalId: compact(principalId),
  commandKind,
  idempotencyKey: requireCompact('idempotencyKey', key),
  payload,
})
