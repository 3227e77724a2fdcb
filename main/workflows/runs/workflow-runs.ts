import type { WorkflowRun, WorkflowRunStep, WorkflowValues } from '../../../common/workflows/workflow-run'
import { log } from '../../logging/product-log'
import type { AppRunner } from './app-runner'
import { type AppCommand, replaceStep, type WorkflowChange, WorkflowEngine } from './workflow-engine'

export interface StepRef {
  runId: string
  stepId: string
}

export interface FollowedTask extends StepRef {
  taskId: string
  /** For an item of a for-each step. */
  itemIndex?: number
}

export type StepOutcome = { outputs: WorkflowValues } | { error: string }

/** The stored runs, for all that carries out their steps. No run is kept in memory. */
export interface WorkflowRuns {
  get(runId: string): WorkflowRun | null
  /** Reads, applies the change, saves, and only then carries out the commands. Fails when the save does. */
  change(runId: string, reason: string, change: (run: WorkflowRun, now: string) => WorkflowChange): void
  /** Asks for the outcome of an app run until that has been taken. */
  follow(task: FollowedTask): void
  /** Ends a step that has no task to follow. A save that fails is tried again. */
  settle(step: StepRef, reason: string, outcome: StepOutcome, details?: Partial<WorkflowRunStep>): void
}

/** Notes details of a step and, with an outcome, ends it. Both count only while the step is running. */
export function changeStep(
  runs: WorkflowRuns,
  { runId, stepId }: StepRef,
  reason: string,
  details: Partial<WorkflowRunStep>,
  outcome?: StepOutcome,
): void {
  runs.change(runId, reason, (before, now) => {
    if (!before.steps.some(({ id, status }) => id === stepId && status === 'running'))
      return { run: before, commands: [] }
    const run = replaceStep(before, stepId, details)
    if (!outcome) return { run, commands: [] }
    return 'error' in outcome
      ? WorkflowEngine.failStep(run, stepId, outcome.error, now)
      : WorkflowEngine.completeStep(run, stepId, outcome.outputs, now)
  })
}

/** Puts one app run of a step into the queue and has it followed. Fails only when no run was submitted. */
export async function submitStepRun(
  runs: WorkflowRuns,
  appRunner: AppRunner,
  { id: runId, sessionId }: Pick<WorkflowRun, 'id' | 'sessionId'>,
  { type: _, stepId, ...request }: AppCommand,
  itemIndex?: number,
): Promise<void> {
  const { taskId, app } = await appRunner.runSingleApp({ ...request, sessionId, notifySessionOnComplete: false })
  const reason = itemIndex === undefined ? 'app-task-bound' : 'for-each-app-task-bound'
  try {
    changeStep(runs, { runId, stepId }, reason, { appRunTaskId: taskId, appCode: app.appCode, appName: app.appName })
  } catch (error) {
    // The app runs all the same, and its outcome brings the task id along.
    log.error(`[workflow] save failed runId=${runId} reason=${reason}:`, error)
  }
  runs.follow({ runId, stepId, taskId, itemIndex })
}
