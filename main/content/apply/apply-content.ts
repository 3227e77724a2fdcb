/*
 * Carries a content command from validation to a committed revision. A command whose key was
 * answered before gets the stored result. Otherwise the target is resolved, the proposal prepared,
 * the repair budget reserved if the change is a repair, and the commit made, in that order.
 * Expected refusals travel as return values, and what is thrown on the way is caught in one place
 * and becomes APPLY_FAILED. Temporary material is discarded after the outcome is known.
 */
import { log } from '../../logging/product-log'
import { validateApplyCommand, type WorkspaceContentApplyCommand } from '../commands/apply-command'
import { type ContentCommandBinding, createBinding, isSameCommand } from '../commands/command-binding'
import { validateTrustedContext, type WorkspaceContentTrustedContext } from '../commands/trusted-context'
import type { ContentPorts } from '../ports'
import type { ApplySuccess } from '../worksets/records'
import { type ProposalRefusal, prepareProposal } from './prepare-proposal'
import { type HeadAdvanced, headAdvanced, resolveTarget } from './resolve-target'

export type WorkspaceContentApplyResult =
  /** `repairOutputKey`: the change repairs this output, which had failed its inspection. */
  | (ApplySuccess & { repairOutputKey?: string })
  | HeadAdvanced
  | ProposalRefusal
  | { ok: false; code: 'IDEMPOTENCY_CONFLICT' | 'BUDGET_EXHAUSTED' | 'APPLY_FAILED'; message: string }

interface Apply {
  context: WorkspaceContentTrustedContext
  command: WorkspaceContentApplyCommand
  binding: ContentCommandBinding
}

const APPLY_FAILED = '文件已生成，但暂时无法安全保存。请稍后重试，无需重新生成或改变文件格式。'

const conflict = (message: string) => ({ ok: false, code: 'IDEMPOTENCY_CONFLICT', message }) as const

/** Turns a proposal into one new revision. A repeated command gets the answer of its first success. */
export async function applyContent(
  ports: ContentPorts,
  context: WorkspaceContentTrustedContext,
  command: WorkspaceContentApplyCommand,
): Promise<WorkspaceContentApplyResult> {
  // The context is checked first, and the first refusal is the answer. The binding is built from
  // both, so it has to wait for these checks.
  const refusal = validateTrustedContext(context, command) ?? validateApplyCommand(command, ports.limits)
  if (refusal) return refusal
  const apply = { context, command, binding: createBinding(context, command) }
  const { proposal } = command

  const earlier = ports.commit.findIdempotency(apply.binding)
  if (earlier) {
    // The same key with another target or payload is a conflict. Returning the earlier result
    // would claim success for a change that was not made.
    if (!isSameCommand(earlier, apply.binding)) {
      return conflict('Idempotency key is already bound to a different apply command')
    }
    // Nothing is prepared on a replay, so the touched paths come from the command itself. The
    // other kinds of proposal don't list their paths there.
    const paths = proposal.kind === 'change_set' ? proposal.operations.map(({ path }) => path) : []
    const repair = findRepair(ports, apply, paths)
    return { ...earlier.result, replayed: true, ...(repair && { repairOutputKey: repair.outputKey }) }
  }

  const applyId = ports.createId('apply')
  // Refusals come back as values and pass through unchanged. A rejection is logged, and the caller
  // gets the fixed message without the error's details.
  const result = await prepareAndCommit(ports, apply, applyId).catch(error => {
    log.error('[workspace-content] apply failed:', error)
    return { ok: false, code: 'APPLY_FAILED', message: APPLY_FAILED } as const
  })
  const { workspaceId, execution } = context
  // The staged handle is discarded after a success and not before. A failed apply leaves it in
  // place, so the same command can be sent again without generating the files anew.
  const isStagingDone = result.ok && proposal.kind === 'staged_execution_ref' && execution
  // A discard that rejects does not change the answer, since the commit is already decided. What a
  // change set prepared under applyId is discarded after failures too.
  await Promise.allSettled([
    isStagingDone &&
      ports.staging.discard({ workspaceId, executionRunId: execution.executionRunId, handle: proposal.handle }),
    proposal.kind === 'change_set' && ports.revisions.discard(applyId),
  ])
  return result
}

async function prepareAndCommit(
  ports: ContentPorts,
  apply: Apply,
  applyId: string,
): Promise<WorkspaceContentApplyResult> {
  const { context, command, binding } = apply
  const target = await resolveTarget(ports, context.workspaceId, command.target)
  if (!target.ok) return target
  const prepared = await prepareProposal(ports, context, command, target, applyId)
  // A prepared proposal has no member 'ok', so its presence marks a refusal.
  if ('ok' in prepared) return prepared
  const { worksetId, expectedHead } = target
  const createdAt = ports.now()

  // Needs the paths that the preparation found, and has to come before the commit, so that a
  // repair without budget creates no revision.
  const repair = findRepair(ports, apply, prepared.touchedPaths)
  if (repair) {
    // Key and digest both come from the command, so a retry of the same command names the same
    // round.
    const round = { idempotencyKey: `apply:${command.idempotencyKey}`, payloadSha256: binding.payloadSha256 }
    if (!ports.inspection.reserveRepairBudget({ context, worksetId, ...repair, ...round, createdAt }).ok) {
      const message = 'Automatic repair budget is exhausted; user action is required'
      return { ok: false, code: 'BUDGET_EXHAUSTED', message }
    }
  }

  const revisionId = ports.createId('revision')
  const outcome = ports.commit.commitApply({ ...apply, worksetId, revisionId, expectedHead, prepared, createdAt })
  if (outcome.ok) {
    const { changes, declaredOutputs } = prepared
    return { ...outcome, changes, declaredOutputs, ...(repair && { repairOutputKey: repair.outputKey }) }
  }
  // The head was checked when the target was resolved, but the preparation awaited in between, so
  // another change may have been committed since. The commit therefore gets expectedHead and can
  // still refuse.
  if (outcome.code === 'HEAD_ADVANCED') return headAdvanced(ports, target, outcome.currentHead)
  return conflict('Idempotency key raced with a different apply command')
}

function findRepair({ inspection }: ContentPorts, { context, command }: Apply, touchedPaths: string[]) {
  const { workspaceId, execution } = context
  const { target } = command
  // A repair needs an execution and an existing revision to mend. A new workset has no earlier
  // output that could have failed.
  if (!execution || target.kind === 'new') return undefined
  return inspection.resolveRepairRequirement({
    workspaceId,
    rootExecutionRunId: execution.rootExecutionRunId,
    worksetId: target.worksetId,
    revisionId: target.expectedHead,
    touchedPaths,
  })
}
