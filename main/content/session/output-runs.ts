import type { AppliedOutput } from '../../../common/content/views'
import { errorText } from '../../../common/error-text'
import type { ExecutionRun } from '../../digital-humans/runs/execution-run-repository'
import { derivedId } from '../../store/derived-id'
import { explainFullDisk } from '../../store/full-disk'
import type { ExecutionOrigin } from '../commands/trusted-context'
import type { ContentRuns } from './content-runs'

export interface OutputOperation {
  root: ExecutionRun
  origin: ExecutionOrigin
  operationId: string
}

/** One try of an operation. */
export interface OutputAttempt {
  runId: string
  /** What tells this try from all others, for further ids and keys. */
  idParts: string[]
}

/** The outputs of the try that succeeded, else the next try: a failure never blocks its operation. */
export function findAttempt(runs: ContentRuns, operation: OutputOperation): OutputAttempt | AppliedOutput[] {
  const { root, origin, operationId } = operation
  for (let number = 1; ; number++) {
    const idParts = number === 1 ? [root.id, operationId] : [root.id, operationId, String(number)]
    const runId = derivedId(origin, 32, ...idParts)
    const run = runs.get(root.workspaceId, runId)
    if (!run) return { runId, idParts }
    if (run.status !== 'succeeded') continue
    const outputs = run.output?.appliedOutputs
    if (!Array.isArray(outputs)) throw new Error('Completed Execution Run output is invalid')
    return outputs
  }
}

/** Does the work as a child run, which keeps its outputs or says why there are none. */
export async function recordAttempt(
  runs: ContentRuns,
  { root, origin, operationId }: OutputOperation,
  { runId, input }: { runId: string; input: Record<string, unknown> },
  work: (run: ExecutionRun) => Promise<AppliedOutput[]>,
): Promise<AppliedOutput[]> {
  const run = runs.ensureChild(root, { id: runId, kind: origin, input: { operationId, ...input } })
  try {
    const appliedOutputs = await work(run)
    runs.end(run, 'succeeded', { appliedOutputs })
    return appliedOutputs
  } catch (error) {
    runs.end(run, 'failed', { message: errorText(error) })
    throw explainFullDisk(error)
  }
}
