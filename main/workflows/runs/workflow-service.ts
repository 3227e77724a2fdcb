/*
 * Takes every change of a run through the same circle: WorkflowEngine or a step change yields a
 * new run with commands, commit stores the run, and only then are the commands executed. What
 * comes of a command returns through runs, which reads the stored run, computes the next one and
 * commits again. Ends of app tasks come in by the TaskFollower, also for tasks taken up after a
 * restart. The store holds the state between these rounds, and stop breaks the circle by letting
 * runs drop later changes.
 */
import { randomUUID } from 'node:crypto'
import { errorText } from '../../../common/error-text'
import type { WorkflowRun } from '../../../common/workflows/workflow-run'
import type { WorkspaceBridgeSessionBridge } from '../../apps/bridge/session-bridge'
import type { WorkspaceBridgeService } from '../../apps/bridge/workspace-bridge-service'
import { log } from '../../logging/product-log'
import { executeAiTransform } from './ai-transform'
import type { AppRunner } from './app-runner'
import { applyWorkflowBindings } from './bindings'
import { describeProgress, ForEachSteps } from './for-each-steps'
import { type TaskEnd, TaskFollower } from './task-follower'
import { type WorkflowChange, type WorkflowCommand, WorkflowEngine, type WorkflowStartRequest } from './workflow-engine'
import { buildWorkflowResultMessage, cleanUpWorkspaceBrowser } from './workflow-notices'
import { owedResultOf, ownerOf, type SqliteWorkflowRunStore } from './workflow-run-store'
import { changeStep, type FollowedTask, submitStepRun, type WorkflowRuns } from './workflow-runs'

const INTERRUPTED = '应用已重启，该步骤已中断，请重新发起。'

export interface WorkflowServiceParts {
  bridge: Pick<WorkspaceBridgeService, 'getAppRunResult' | 'getWorkspaceStatus' | 'stopWorkspaceBrowser'>
  sessionBridge: Pick<WorkspaceBridgeSessionBridge, 'runAiTransform' | 'notifyWorkflowComplete'>
  store: SqliteWorkflowRunStore
  appRunner: AppRunner
}

/** Carries workflows out, from their start to the notice in their conversation. */
export class WorkflowService {
  private isStopped = false
  private readonly forEachSteps: ForEachSteps
  /**
   * The callbacks read parts and runs only when called, so this field may be set up before runs
   * is.
   */
  private readonly follower = new TaskFollower(
    ({ taskId, runId }) => this.parts.bridge.getAppRunResult(taskId, this.runs.get(runId)?.sessionId, 'workflow'),
    (task, end) => this.takeTaskEnd(task, end),
  )
  private readonly runs: WorkflowRuns = {
    get: runId => this.parts.store.getWorkflowRun(runId),
    change: (runId, reason, change) => {
      if (this.isStopped) return
      // Read anew for each change, so when two steps of one run end shortly after each other, the
      // second builds on the first.
      const before = this.runs.get(runId)
      if (!before) return log.warn(`[workflow] run not found runId=${runId} reason=${reason}`)
      const changed = change(before, new Date().toISOString())
      // The same object back means no change. A change function that copies a run without need
      // causes another save and another round of commands.
      if (changed.run !== before) this.commit(changed, reason)
    },
    follow: task => this.follower.follow(task),
    settle: (step, reason, outcome, details = {}) =>
      this.follower.repeat(`runId=${step.runId}`, async () => {
        changeStep(this.runs, step, reason, details, outcome)
        return true
      }),
  }

  constructor(private readonly parts: WorkflowServiceParts) {
    this.forEachSteps = new ForEachSteps(this.runs, parts.appRunner)
  }

  /** Gives the run with its first steps started, or the one that the owner has started with the same key. */
  startWorkflow(request: WorkflowStartRequest): WorkflowRun {
    const earlier = this.parts.store.findWorkflowRunByKey(ownerOf(request), request.idempotencyKey)
    if (earlier) return earlier
    const now = new Date().toISOString()
    const started = WorkflowEngine.startReadySteps(WorkflowEngine.createRun(request, randomUUID, now), now)
    this.commit(started, 'start-ready')
    return started.run
  }

  getWorkflowRun(runId: string): WorkflowRun | null {
    return runId.trim() ? this.runs.get(runId.trim()) : null
  }

  listWorkflowRunsBySession(sessionId: string): WorkflowRun[] {
    return sessionId.trim() ? this.parts.store.listWorkflowRunsBySession(sessionId.trim()) : []
  }

  /** Takes up what a quit or a crash cut off. No step is repeated: its app may have acted already. */
  resumeStoredRuns(): void {
    const stored = this.parts.store.listRunningWorkflowRuns()
    for (const { id: runId, steps } of stored) {
      // The steps come from a snapshot, but settle reads the run again by its id, so two
      // interrupted steps of one run do not overwrite each other.
      for (const step of steps.filter(({ status }) => status === 'running')) {
        const { id: stepId, type, appRunTaskId: taskId } = step
        // With a task id the result can still be asked for, so the step stays running and is
        // followed again. An app step without an id is settled as interrupted below.
        if (type === 'app_run' && taskId) {
          this.runs.follow({ runId, stepId, taskId })
          continue
        }
        const progress = type === 'for_each_app_run' && describeProgress(step)
        const error = progress ? `应用已重启，该步骤已中断：${progress}。请只对剩下的项重新发起。` : INTERRUPTED
        // The receipt is that of one item.
        this.runs.settle({ runId, stepId }, 'restart-interrupted', { error }, { receipt: undefined })
      }
    }
    log.info(`[workflow] resumed ${stored.length} stored run(s)`)
  }

  /** For the quit, which writes no outcome: the next start does. */
  stop(): void {
    // Set before the follower stops, so an outcome that still arrives is dropped by change. Its
    // step stays running in the store, where resumeStoredRuns finds it.
    this.isStopped = true
    this.follower.stop()
  }

  private commit({ run, commands }: WorkflowChange, reason: string): void {
    // Saved before any command goes out, because the outcome of a command is applied to the stored
    // run. If saving throws, nothing is executed.
    this.parts.store.saveWorkflowRun(run)
    const steps = run.steps.map(({ id, label, status, appRunTaskId }) => ({ id, label, status, appRunTaskId }))
    log.info(`[workflow] saved reason=${reason}`, { runId: run.id, owner: ownerOf(run), status: run.status, steps })
    void this.executeCommands(run, commands)
  }

  /** App runs enter the queue in order, since the last one closes Chrome. Nobody waits for a model. */
  private async executeCommands(run: WorkflowRun, commands: readonly WorkflowCommand[]): Promise<void> {
    for (const command of commands) {
      if (this.isStopped) return
      // The catch hangs on each command from the beginning, so a transform that is not awaited
      // still turns its error into a failed step. A command without a stepId has no step to fail
      // and is only logged.
      const done = this.executeCommand(run, command).catch(error => {
        if (!('stepId' in command)) return log.error(`[workflow] ${command.type} failed runId=${run.id}:`, error)
        this.runs.settle({ runId: run.id, stepId: command.stepId }, 'command-error', { error: errorText(error) })
      })
      // With a transform and two app runs in the list, the first app does not wait for the
      // transform, while the second app waits until the first submission has settled.
      if (command.type !== 'run_ai_transform') await done
    }
  }

  private async executeCommand(run: WorkflowRun, command: WorkflowCommand): Promise<void> {
    const { bridge, sessionBridge, appRunner } = this.parts
    switch (command.type) {
      case 'run_app':
      case 'run_for_each_app': {
        // Bindings are filled in from the run that was committed with the command. An error here
        // rejects this async method and so settles the step as command-error.
        const bound = { ...command, runParams: applyWorkflowBindings(run, command.stepId, command.runParams) }
        return command.type === 'run_app'
          ? submitStepRun(this.runs, appRunner, run, bound)
          : this.forEachSteps.start(run, bound)
      }
      case 'run_ai_transform': {
        const outputs = await executeAiTransform(sessionBridge, run, command)
        return this.runs.settle({ runId: run.id, stepId: command.stepId }, 'ai-transform-completed', { outputs })
      }
      case 'workflow_completed':
      case 'workflow_failed':
        await cleanUpWorkspaceBrowser(bridge, run)
        if (ownerOf(run))
          await sessionBridge.notifyWorkflowComplete(owedResultOf(run), buildWorkflowResultMessage(run, command))
    }
  }

  private takeTaskEnd(task: FollowedTask, end: TaskEnd): void {
    const { outcome, details } = end
    // Compared with undefined because an index of 0 is falsy, and the end of that item would
    // otherwise end the whole step.
    if (task.itemIndex !== undefined) this.forEachSteps.takeItemEnd(task, end)
    else changeStep(this.runs, task, 'error' in outcome ? 'app-step-failed' : 'app-step-completed', details, outcome)
  }
}
