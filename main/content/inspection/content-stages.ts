/*
 * Runs the deterministic, render and approval steps of one inspection and turns their outcomes
 * into scope drafts. The first two run in order, and rendering starts only after the deterministic
 * check has passed; the rendered regions are returned beside the drafts so that a later stage can
 * use them. Approval is a separate lookup, tied to the id and hash of the derived file, and gives
 * no draft when there is no grant.
 */
import type { InspectionStage, Verdict } from '../../../common/content/worksets'
import { errorText } from '../../../common/error-text'
import { sha256 } from '../../../platform/sha256'
import type { WorkspaceContentTrustedContext } from '../commands/trusted-context'
import type { InspectionPolicy } from '../policy/inspection-policy'
import type { ContentPorts, RenderedScope } from '../ports'
import type { DerivedFile, InspectionTarget, ScopeDraft, WorkspaceContentInspectCommand } from './records'

/** One inspection, as its stages see it. */
export interface Inspection {
  context: WorkspaceContentTrustedContext
  command: WorkspaceContentInspectCommand
  target: InspectionTarget
  basePolicy: InspectionPolicy
  /**
   * The stages chosen for this command, which can differ from those that the base policy names.
   */
  stages: InspectionStage[]
  effectivePolicyFingerprint: string
  /** Its `createdAt` is the time of the whole inspection. */
  derivedFile: DerivedFile
}

/** A scope about the candidate as a whole. */
export const candidateScope = (
  requiredStage: InspectionStage,
  scopeKey: string,
  verdict: Verdict,
  evaluatorFingerprint: string,
  findings: string[] = [],
): ScopeDraft => ({ requiredStage, scopeKind: 'candidate', scopeKey, verdict, evaluatorFingerprint, findings })

/** The deterministic and the render stage. What goes wrong inside them becomes a scope with the verdict "error". */
export async function checkAndRender(
  { inspection, deterministicInspector: inspector, renderer }: ContentPorts,
  { command, target, stages }: Inspection,
): Promise<{ scopes: ScopeDraft[]; rendered: RenderedScope[] }> {
  // Gives a single passing scope without loading the bytes or calling the inspector or the
  // renderer.
  if (command.automaticPresentation) {
    const fingerprint = 'workspace-content-agent-presentation-v1'
    return { scopes: [candidateScope('deterministic', 'agent-presentation', 'pass', fingerprint)], rendered: [] }
  }
  // Stands outside the try: an exception from loading reaches the caller, while an answer without
  // bytes becomes an error scope.
  const bytes = inspection.loadBytes(target)
  const scopes: ScopeDraft[] = []
  try {
    if (!bytes) throw new Error('This file is too large for automatic quality inspection')
    const candidate = { displayName: target.displayName, mediaType: target.mediaType, bytes }
    const { verdict, findings } = inspector.inspect(candidate)
    scopes.push(candidateScope('deterministic', 'candidate', verdict, inspector.fingerprint, findings))
    // A candidate that did not pass is not drawn, even when the render stage was asked for.
    if (verdict !== 'pass' || !stages.includes('render')) return { scopes, rendered: [] }
    const rendered = await renderer.render(candidate)
    // Without this, a renderer that drew nothing would leave only the deterministic pass, and the
    // inspection would look complete.
    if (rendered.length === 0) throw new Error('Renderer returned no required scopes')
    return { scopes: [...scopes, ...rendered.map(region => renderScope(region, renderer.fingerprint))], rendered }
  } catch (error) {
    // The list tells which stage threw. It is empty until the inspector has answered and holds one
    // scope while the renderer runs, so the push has to stay ahead of the render call.
    const [stage, { fingerprint }] = scopes.length
      ? (['render', renderer] as const)
      : (['deterministic', inspector] as const)
    const broken = candidateScope(stage, 'infrastructure', 'error', fingerprint, [errorText(error)])
    return { scopes: [...scopes, broken], rendered: [] }
  }
}

function renderScope(region: RenderedScope, evaluatorFingerprint: string): ScopeDraft {
  const { scopeKind, scopeKey, findings, renderSha256 } = region
  const verdict = findings.length === 0 ? 'pass' : 'fail'
  return { requiredStage: 'render', scopeKind, scopeKey, verdict, evaluatorFingerprint, findings, renderSha256 }
}

/** Nothing without a grant for exactly these bytes. */
export function findApproval({ review }: ContentPorts, { command, derivedFile }: Inspection): ScopeDraft | undefined {
  const { id: subjectDerivedFileId, contentSha256: subjectSha256 } = derivedFile
  const grantId = command.reviewGrantId
  // A missing or empty grant id ends here without a lookup. The id and hash of the subject come
  // from the derived file and not from the command, so the caller cannot name other bytes.
  const grant = grantId && review.get({ ...derivedFile, grantId, subjectDerivedFileId, subjectSha256 })
  if (!grant) return undefined
  // Subject and evidence hashes are copied from the grant, which keeps on record what the reviewer
  // was shown. The fingerprint carries a hash of the grant's id, not the id itself.
  return {
    ...candidateScope('approval', 'candidate', 'pass', `human-review-v1:${sha256(grant.id)}`),
    evidenceDerivedFileId: grant.evidenceDerivedFileId,
    reviewedByPrincipalId: grant.issuedByPrincipalId,
    reviewerAuthority: grant.reviewerAuthority,
    reviewedSubjectSha256: grant.subjectSha256,
    reviewedEvidenceSha256: grant.evidenceSha256,
  }
}
