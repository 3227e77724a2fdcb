import { errorText } from '../../../common/error-text'
import { isRecord } from '../../../common/is-record'
import type { WorkflowRun, WorkflowRunStep, WorkflowValues } from '../../../common/workflows/workflow-run'
import { log } from '../../logging/product-log'
import type { AppRunner } from './app-runner'
import type { TaskEnd } from './task-follower'
import type { AppCommand } from './workflow-engine'
import { changeStep, type FollowedTask, type StepOutcome, submitStepRun, type WorkflowRuns } from './workflow-runs'

const USUAL_LIST_NAMES = ['items', 'urls', 'links', 'records', 'list']

interface Progress {
  runId: string
  command: AppCommand
  /** The parameter that holds the list. */
  itemParam: string
  items: unknown[]
  /** Of the items that have ended, in their order. */
  outcomes: StepOutcome[]
  /** What runs that count as a success have not done. */
  warnings: Set<unknown>
}

/** Runs an app once for each item of a list, one after the other in the same Chrome. A failed item stops nothing. */
export class ForEachSteps {
  /** By the step's id. Only the counts are stored: a restart fails the step. */
  private readonly progress = new Map<string, Progress>()

  constructor(
    private readonly runs: WorkflowRuns,
    private readonly appRunner: AppRunner,
  ) {}

  async start({ id: runId }: WorkflowRun, command: AppCommand): Promise<void> {
    const params = command.runParams
    const itemParam = [...USUAL_LIST_NAMES, ...Object.keys(params)].find(name => Array.isArray(params[name])) ?? ''
    const items = params[itemParam]
    if (!Array.isArray(items) || items.length === 0) {
      throw new Error('for_each_app_run requires a non-empty items/urls/list parameter')
    }
    const progress = { runId, command, itemParam, items, outcomes: [], warnings: new Set() }
    this.progress.set(command.stepId, progress)
    await this.submitNextItem(progress)
  }

  /** The item counts only once the step is saved with it. */
  takeItemEnd(task: FollowedTask, { outcome, details }: TaskEnd): void {
    const progress = this.progress.get(task.stepId)
    if (!progress) return
    const outputs = countItems(progress.items.length, [...progress.outcomes, outcome])
    changeStep(this.runs, task, 'app-result-merged', { ...details, outputs })
    progress.outcomes.push(outcome)
    if ('outputs' in outcome) for (const warning of details.receipt?.warnings ?? []) progress.warnings.add(warning)
    this.submitNextItem(progress).catch(error => log.error(`[workflow] for-each failed runId=${task.runId}:`, error))
  }

  private async submitNextItem(progress: Progress): Promise<void> {
    const { runId, command, items, outcomes, warnings } = progress
    const { stepId } = command
    while (outcomes.length < items.length) {
      try {
        const run = this.runs.get(runId)
        if (!run) break
        return await submitStepRun(this.runs, this.appRunner, run, commandOfNextItem(progress), outcomes.length)
      } catch (error) {
        outcomes.push({ error: errorText(error) })
      }
    }
    this.progress.delete(stepId)
    const outputs = sumUp(outcomes, warnings)
    this.runs.settle({ runId, stepId }, 'app-step-completed', { outputs }, { receipt: undefined })
  }
}

function commandOfNextItem({ command, itemParam, items, outcomes }: Progress): AppCommand {
  const itemIndex = outcomes.length
  const item = items[itemIndex]
  return {
    ...command,
    is_close_chrome: itemIndex === items.length - 1 ? command.is_close_chrome : 0,
    runParams: {
      ...command.runParams,
      [itemParam]: item,
      item,
      itemIndex,
      ...(isRecord(item) ? item : { value: item }),
    },
  }
}

/** What a step has as its outputs while it runs. */
function countItems(total: number, outcomes: readonly StepOutcome[]): WorkflowValues {
  const failed = outcomes.filter(outcome => 'error' in outcome).length
  return { total, succeeded: outcomes.length - failed, failed }
}

/** Tells how far a step had come, so that nobody has its apps act twice. Empty when no item had ended. */
export function describeProgress({ outputs = {} }: Pick<WorkflowRunStep, 'outputs'>): string {
  const [total = 0, succeeded = 0, failed = 0] = [outputs.total, outputs.succeeded, outputs.failed].map(Number)
  const ended = succeeded + failed
  if (!ended) return ''
  const next = ended < total ? `，第 ${ended + 1} 项可能只做了一半` : ''
  return `共 ${total} 项，前 ${ended} 项已经处理过（失败 ${failed} 项）${next}`
}

function sumUp(outcomes: readonly StepOutcome[], warnings: ReadonlySet<unknown>): WorkflowValues {
  const outputs = outcomes.flatMap(outcome => ('outputs' in outcome ? [outcome.outputs] : []))
  const errors = outcomes.flatMap((outcome, index) => ('error' in outcome ? [{ index, error: outcome.error }] : []))
  const counts = { total: outcomes.length, succeeded: outputs.length, failed: errors.length }
  return { ...counts, outputs, errors, ...(warnings.size > 0 && { warnings: [...warnings] }) }
}
