import type {
  InspectionPurpose,
  InspectionQuality,
  InspectionStage,
  RevisionOutput,
  Verdict,
} from '../../../common/content/worksets'
import type { RevisionAssetRef } from '../worksets/records'

/** The largest candidate that is held in memory. */
export const MAX_CANDIDATE_BYTES = 32 * 1024 * 1024

export interface WorkspaceContentInspectCommand extends RevisionOutput {
  idempotencyKey: string
  purpose: InspectionPurpose
  requestedQuality?: InspectionQuality
  reviewGrantId?: string
  /** The agent chose the file as a final result: one passing scope stands for all checks. */
  automaticPresentation?: boolean
  taskRequirementId?: string
}

export interface InspectionSubject extends RevisionOutput {
  workspaceId: string
}

export interface ProducedBy {
  producedByRootExecutionRunId?: string
  producedByExecutionRunId?: string
  producedByAttemptId?: string
}

/** A candidate: the exact bytes of one output of one revision. */
export interface DerivedFile extends InspectionSubject, ProducedBy {
  schemaVersion: 1
  id: string
  fileAssetId: string
  contentSha256: string
  parentDerivedFileId?: string
  producerFingerprint: string
  createdAt: string
}

export const EVALUATOR_KINDS = {
  deterministic: 'deterministic',
  render: 'renderer',
  visual: 'model',
  approval: 'human',
} as const satisfies Record<InspectionStage, string>

/** What one stage found out about the candidate, or about one rendered region of it. */
export interface ObservationScope {
  schemaVersion: 1
  id: string
  observationId: string
  requiredStage: InspectionStage
  evaluatorKind: (typeof EVALUATOR_KINDS)[InspectionStage]
  scopeKind: string
  /** The stage, ":" and the stage's own key. */
  scopeKey: string
  verdict: Verdict
  evaluatorFingerprint: string
  findings: string[]
  tokenUsage: { inputTokens?: number; outputTokens?: number }
  renderSha256?: string
  reusedFromScopeId?: string
  /** The last five only for an approval. */
  evidenceDerivedFileId?: string
  reviewedByPrincipalId?: string
  reviewerAuthority?: string
  reviewedSubjectSha256?: string
  reviewedEvidenceSha256?: string
}

/** A scope as its stage gives it: with the stage's own key, and without what follows from the observation. */
export type ScopeDraft = Omit<
  ObservationScope,
  'schemaVersion' | 'id' | 'observationId' | 'evaluatorKind' | 'tokenUsage'
> &
  Partial<Pick<ObservationScope, 'tokenUsage'>>

export interface RevisionObservation extends InspectionSubject {
  schemaVersion: 1
  id: string
  subjectDerivedFileId: string
  subjectSha256: string
  purpose: InspectionPurpose
  worksetOutputSpecVersion: number
  worksetOutputPolicyFingerprint: string
  effectivePolicyManifest: Record<string, unknown>
  effectivePolicyFingerprint: string
  verdict: Verdict
  rootExecutionRunId?: string
  executionRunId?: string
  taskAttemptId?: string
  scopes: ObservationScope[]
  observedAt: string
}

export interface InspectionSuccess {
  ok: true
  status: 'preview_available' | 'publication_ready'
  derivedFile: DerivedFile
  observation: RevisionObservation
  reusedScopeCount: number
  changedScopeCount: number
  replayed: boolean
}

export interface InspectionFailure {
  ok: false
  status: 'inspection_error' | 'needs_revision' | 'needs_review' | 'needs_user_action'
  code: string
  message: string
  derivedFile?: DerivedFile
  observation?: RevisionObservation
}

export type WorkspaceContentInspectionResult = InspectionSuccess | InspectionFailure

export const inspectionFailure = (code: string, message: string) =>
  ({ ok: false, status: 'inspection_error', code, message }) as const

/** What an inspection looks at. */
export interface InspectionTarget {
  output: {
    mediaIntent: string
    deliveryProfile: string
    basePolicyManifest: Record<string, unknown>
    basePolicyFingerprint: string
    specificationVersion: number
  }
  sourcePath: string
  displayName: string
  mediaType: string
  /** A managed file is read only by a stage that needs its bytes. */
  content: { contentRef: RevisionAssetRef } | { bytes: Uint8Array; sha256: string }
  parentDerivedFileId?: string
  taskRequirementManifest?: Record<string, unknown>
  taskRequirementFingerprint?: string
}
