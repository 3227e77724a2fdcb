/*
 * Takes one inspect command from validation to a stored observation. The observation's id follows
 * from the principal, the workspace and the idempotency key, so a repeated command is answered
 * from the store before a target is resolved. Otherwise the stages are chosen, the candidate is
 * fixed as a derived file, and the stages produce scope drafts. The worst draft decides the
 * verdict, and derived file and observation are committed together; a refusal on the way returns a
 * failure and commits nothing.
 */
import type { InspectionStage, Verdict } from '../../../common/content/worksets'
import { derivedId } from '../../store/derived-id'
import { isNonBlank } from '../commands/field-rules'
import { namesPrincipal, producedBy, type WorkspaceContentTrustedContext } from '../commands/trusted-context'
import {
  type InspectionPolicy,
  parseInspectionPolicy,
  policyFingerprint,
  stageUnion,
} from '../policy/inspection-policy'
import type { ContentPorts } from '../ports'
import { checkAndRender, findApproval, type Inspection } from './content-stages'
import {
  type DerivedFile,
  EVALUATOR_KINDS,
  type InspectionFailure,
  type InspectionSubject,
  type InspectionTarget,
  inspectionFailure,
  type ObservationScope,
  type RevisionObservation,
  type ScopeDraft,
  type WorkspaceContentInspectCommand,
  type WorkspaceContentInspectionResult,
} from './records'
import { judgeVisually } from './visual-stage'

// These two leave no observation, so the same command can run again once the user has acted.
const BUDGET_EXHAUSTED: InspectionFailure = {
  ok: false,
  status: 'needs_user_action',
  code: 'BUDGET_EXHAUSTED',
  message: 'Automatic visual inspection budget is exhausted',
}
const NEEDS_REVIEW: InspectionFailure = {
  ok: false,
  status: 'needs_review',
  code: 'POLICY_REQUIRES_REVIEW',
  message: 'This output requires authenticated user review of the exact preview',
}

/** Decides whether one output of one revision may be shown or published, and records why. */
export async function inspectContent(
  ports: ContentPorts,
  context: WorkspaceContentTrustedContext,
  command: WorkspaceContentInspectCommand,
): Promise<WorkspaceContentInspectionResult> {
  if (!isValid(context, command))
    return inspectionFailure('INVALID_COMMAND', 'Inspection context or command is invalid')
  const { principalId, workspaceId } = context
  const { worksetId, revisionId, outputKey, purpose, taskRequirementId } = command
  // Workset, revision and output are not part of the id. A key that is used again for another
  // output therefore finds the earlier observation and is refused below.
  const id = derivedId('observation', 40, principalId, workspaceId, command.idempotencyKey)
  const earlier = ports.inspection.findObservation(id)
  if (earlier?.observation) {
    if (isSameSubject(earlier.observation, command)) return earlier
    return inspectionFailure('INVALID_COMMAND', 'Inspection idempotency key is bound to another subject')
  }

  const subject = { workspaceId, worksetId, revisionId, outputKey }
  const target = await ports.inspection.resolveTarget({ ...subject, taskRequirementId })
  if (!target) return inspectionFailure('NOT_FOUND', 'Exact Workset output Revision was not found')
  const { output, sourcePath } = target
  const basePolicy = parseInspectionPolicy(output.basePolicyManifest, { ...output, sourcePath })
  const stages = stagesOf(command, basePolicy, target)
  // The chosen stages replace those of the base policy because they follow the spread. Purpose,
  // task requirement and grant are included so that the fingerprint is taken over everything that
  // shaped the decision. For automatic presentation, false and absent both become undefined and so
  // do not differ.
  const effectivePolicyManifest = {
    ...basePolicy,
    requiredStages: stages,
    purpose,
    taskRequirementManifest: target.taskRequirementManifest,
    taskRequirementFingerprint: target.taskRequirementFingerprint,
    reviewGrantId: command.reviewGrantId,
    automaticPresentation: command.automaticPresentation || undefined,
  }
  const effectivePolicyFingerprint = policyFingerprint(effectivePolicyManifest)
  // Has to come before the stages: the approval lookup needs the file's id and hash, and a refusal
  // returns this file so that the user can be shown exactly what was inspected.
  const derivedFile = fixCandidate(ports, context, subject, target)

  const inspection = { context, command, target, basePolicy, stages, effectivePolicyFingerprint, derivedFile }
  const scopes = await runStages(ports, inspection)
  // Drafts come as an array, which has no "ok", so its presence marks a failure.
  if ('ok' in scopes) return { ...scopes, derivedFile }
  // The time of observation is the createdAt of the derived file, so both records carry the same
  // moment.
  return ports.inspection.commit(derivedFile, {
    schemaVersion: 1,
    id,
    ...subject,
    subjectDerivedFileId: derivedFile.id,
    subjectSha256: derivedFile.contentSha256,
    purpose,
    worksetOutputSpecVersion: output.specificationVersion,
    worksetOutputPolicyFingerprint: output.basePolicyFingerprint,
    effectivePolicyManifest,
    effectivePolicyFingerprint,
    verdict: worstVerdict(scopes),
    ...context.execution,
    scopes: scopes.map(scope => completeScope(id, scope)),
    observedAt: derivedFile.createdAt,
  })
}

/**
 * Anyone but an authenticated user must come with an execution. Purposes other than the two listed
 * are refused here, so the later code can treat "not preview" as publication.
 */
const isValid = (context: WorkspaceContentTrustedContext, command: WorkspaceContentInspectCommand): boolean =>
  namesPrincipal(context) &&
  [command.worksetId, command.revisionId, command.outputKey, command.idempotencyKey].every(isNonBlank) &&
  ['preview', 'publication'].includes(command.purpose) &&
  (context.origin === 'authenticated_user' || context.execution !== undefined)

/** The quality is not compared: under the same key it gets the old answer. */
const isSameSubject = (observation: RevisionObservation, command: WorkspaceContentInspectCommand): boolean =>
  (['worksetId', 'revisionId', 'outputKey', 'purpose'] as const).every(name => observation[name] === command[name]) &&
  observation.effectivePolicyManifest.reviewGrantId === command.reviewGrantId

function stagesOf(
  { purpose, requestedQuality, automaticPresentation }: WorkspaceContentInspectCommand,
  policy: InspectionPolicy,
  target: InspectionTarget,
): InspectionStage[] {
  // A preview follows its own list and ignores the stages required for publication, including
  // those of the task requirement. The visual stage is offered only on request.
  if (purpose === 'preview') return stageUnion(policy.previewStages, requestedQuality === 'visual' ? ['visual'] : [])
  if (automaticPresentation) return ['deterministic']
  // For publication the task requirement contributes its own stages beside those of the policy; it
  // may be absent.
  return stageUnion(policy.requiredStages, target.taskRequirementManifest?.requiredStages)
}

function fixCandidate(
  { inspection, now }: ContentPorts,
  context: WorkspaceContentTrustedContext,
  subject: InspectionSubject,
  target: InspectionTarget,
): DerivedFile {
  const { workspaceId, worksetId, revisionId, outputKey } = subject
  // The content is either a reference to a stored file or the bytes themselves, and both forms
  // carry a hash.
  const { sha256 } = 'contentRef' in target.content ? target.content.contentRef : target.content
  // With the hash in the id, the same output with other bytes becomes another derived file, while
  // a repeat over the same bytes arrives at the same id.
  const candidate = { id: derivedId('derived', 40, workspaceId, worksetId, revisionId, outputKey, sha256), ...subject }
  return {
    schemaVersion: 1,
    ...candidate,
    ...inspection.persistCandidate(candidate, target),
    parentDerivedFileId: target.parentDerivedFileId,
    ...producedBy(context),
    producerFingerprint: `workspace-content-candidate-v1:${target.mediaType}`,
    createdAt: now(),
  }
}

async function runStages(ports: ContentPorts, inspection: Inspection): Promise<ScopeDraft[] | InspectionFailure> {
  const { stages, command } = inspection
  const { scopes, rendered } = await checkAndRender(ports, inspection)
  // Visual judging draws on a limited budget, so it is skipped when an earlier scope failed or
  // broke, or when there are no regions to look at.
  if (stages.includes('visual') && rendered.length > 0 && worstVerdict(scopes) === 'pass') {
    const judged = await judgeVisually(ports, inspection, rendered)
    // No answer from the visual stage means the budget refused it. The drafts gathered so far are
    // dropped with this return.
    if (!judged) return BUDGET_EXHAUSTED
    scopes.push(...judged)
  }
  // Approval matters for publication only; a preview whose policy lists that stage passes over it.
  if (!stages.includes('approval') || command.purpose !== 'publication') return scopes
  const approval = findApproval(ports, inspection)
  return approval ? [...scopes, approval] : NEEDS_REVIEW
}

/**
 * The order of the list is the ranking: pass, error and fail together give "fail", pass and error
 * give "error". An empty list gives "pass".
 */
const worstVerdict = (scopes: ScopeDraft[]): Verdict =>
  (['fail', 'error'] as const).find(worst => scopes.some(({ verdict }) => verdict === worst)) ?? 'pass'

/**
 * The stage goes into both the id and the stored key, because drafts of different stages may share
 * a key: "candidate" becomes "deterministic:candidate" and "approval:candidate". Repeated findings
 * are kept once, in their first position.
 */
const completeScope = (observationId: string, scope: ScopeDraft): ObservationScope => ({
  ...scope,
  schemaVersion: 1,
  id: derivedId('scope', 40, observationId, scope.requiredStage, scope.scopeKey),
  observationId,
  evaluatorKind: EVALUATOR_KINDS[scope.requiredStage],
  scopeKey: `${scope.requiredStage}:${scope.scopeKey}`,
  findings: [...new Set(scope.findings)],
  tokenUsage: scope.tokenUsage ?? {},
})
