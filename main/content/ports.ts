import type { RevisionDiff, RevisionDiffLimits } from '../../common/content/revision-diff'
import type { ChangeSummary } from '../../common/content/views'
import type { ChangeSetOperation, ContentLimits, WorkspaceContentApplyCommand } from './commands/apply-command'
import type { ContentCommandBinding } from './commands/command-binding'
import type { ReviewCommand, WorkspaceContentPublishCommand } from './commands/publish-command'
import type { WorkspaceContentTrustedContext } from './commands/trusted-context'
import type {
  DerivedFile,
  InspectionSubject,
  InspectionTarget,
  ObservationScope,
  RevisionObservation,
  WorkspaceContentInspectionResult,
} from './inspection/records'
import type { Published, Refusal, ReviewGrant, ReviewResult } from './publication/records'
import type {
  ApplySuccess,
  AssetChange,
  DeclaredOutput,
  PreparedCommit,
  PreparedProposal,
  RevisionAssetRef,
  StoredRevision,
  Workset,
  WorksetRevision,
} from './worksets/records'

/** Everything that the content module's commands work with. */
export interface ContentPorts {
  commit: CommitPort
  revisions: RevisionStore
  imports: ImportsPort
  staging: StagingPort
  inspection: InspectionPort
  deterministicInspector: DeterministicInspector
  renderer: ContentRenderer
  visual?: VisualEvaluator
  publication: PublicationPort
  review: ReviewPort
  /** ISO-8601 */
  now(): string
  createId(kind: string): string
  limits: ContentLimits
}

export interface OfWorkset {
  workspaceId: string
  worksetId: string
}

export interface CommitApplyInput {
  context: WorkspaceContentTrustedContext
  command: WorkspaceContentApplyCommand
  binding: ContentCommandBinding
  worksetId: string
  revisionId: string
  /** Null for a new workset. */
  expectedHead: string | null
  prepared: PreparedProposal
  createdAt: string
}

export type CommitApplyOutcome =
  | { ok: true; workset: Workset; revision: WorksetRevision; replayed: boolean }
  | { ok: false; code: 'IDEMPOTENCY_CONFLICT' }
  | { ok: false; code: 'HEAD_ADVANCED'; currentHead: string }

export interface CommitPort {
  findIdempotency(binding: ContentCommandBinding): (ContentCommandBinding & { result: ApplySuccess }) | undefined
  getWorkset(workspaceId: string, worksetId: string): Workset | undefined
  getRevision(workspaceId: string, worksetId: string, revisionId: string): StoredRevision | undefined
  /** The managed files of a revision, by path. */
  getRevisionAssets(workspaceId: string, worksetId: string, revisionId: string): Map<string, RevisionAssetRef>
  /** All or nothing. */
  commitApply(input: CommitApplyInput): CommitApplyOutcome
}

interface TwoCommits extends OfWorkset {
  fromGitOid: string | null
  toGitOid: string | null
}

/** Keeps the content of editable revisions. */
export interface RevisionStore {
  prepare(
    input: OfWorkset & { applyId: string; parentGitOid: string | null; operations: ChangeSetOperation[] },
  ): Promise<PreparedCommit>
  verifyCommit(workspaceId: string, worksetId: string, gitOid: string): Promise<void>
  summarizeChanges(input: TwoCommits): Promise<ChangeSummary>
  /** Removes what `prepare` left for this apply. */
  discard(applyId: string): Promise<void>
  diff(
    input: TwoCommits & { fromRevisionId: string | null; toRevisionId: string; limits?: RevisionDiffLimits },
  ): Promise<RevisionDiff>
  /** Nothing when the commit has no such file. A larger one fails with "Workspace content read exceeds N bytes". */
  readFile(
    input: OfWorkset & { gitOid: string; path: string; maxBytes: number },
  ): Promise<{ bytes: Uint8Array; sha256: string } | undefined>
}

export interface ResolvedImportResource {
  fileAssetId: string
  resourceRevision: string
  sha256: string
  contentFingerprint: string
  inputManifestFingerprint: string
}

export interface ImportsPort {
  resolve(input: {
    workspaceId: string
    resourceId: string
    expectedResourceRevision: string
  }): Promise<ResolvedImportResource | undefined>
}

export interface StagedHandle {
  workspaceId: string
  executionRunId: string
  handle: string
}

export interface StagedExecutionResolution {
  executionRunId: string
  assetChanges: AssetChange[]
  declaredOutputs: DeclaredOutput[]
}

export interface StagingPort {
  /** Nothing unless the run has sealed this handle. Fails when the files changed since. */
  resolve(staged: StagedHandle): Promise<StagedExecutionResolution | undefined>
  discard(staged: StagedHandle): Promise<void>
}

export interface BudgetRequest {
  context: WorkspaceContentTrustedContext
  worksetId: string
  outputKey: string
  idempotencyKey: string
  payloadSha256: string
  policyVersion: number
  policyFingerprint: string
  createdAt: string
}

export type BudgetAnswer = { ok: true } | { ok: false; code: 'BUDGET_EXHAUSTED' }

export interface RepairRequirement {
  outputKey: string
  policyVersion: number
  policyFingerprint: string
}

export interface InspectionPort {
  findObservation(observationId: string): WorkspaceContentInspectionResult | undefined
  resolveTarget(subject: InspectionSubject & { taskRequirementId?: string }): Promise<InspectionTarget | undefined>
  /** Nothing for a candidate that is too large to be held in memory. */
  loadBytes(target: InspectionTarget): Uint8Array | undefined
  /** Fixes the candidate's bytes as a managed file. */
  persistCandidate(
    candidate: InspectionSubject & { id: string },
    target: InspectionTarget,
  ): Pick<DerivedFile, 'fileAssetId' | 'contentSha256'>
  /** Earlier visual passes, by the hash of their picture. */
  findReusableScopes(
    query: OfWorkset & { outputKey: string; evaluatorFingerprint: string; renderHashes: string[] },
  ): Map<string, ObservationScope>
  /** Answers with what is stored, which may be the outcome of an earlier call. */
  commit(derivedFile: DerivedFile, observation: RevisionObservation): WorkspaceContentInspectionResult
  reserveVisualBudget(request: BudgetRequest & { inputTokens: number; outputTokens: number }): BudgetAnswer
  reserveRepairBudget(request: BudgetRequest): BudgetAnswer
  /** Whether a change of these paths repairs an output that failed under this root run. */
  resolveRepairRequirement(
    query: OfWorkset & { rootExecutionRunId: string; revisionId: string; touchedPaths: string[] },
  ): RepairRequirement | undefined
}

export interface CandidateContent {
  displayName: string
  mediaType: string
  bytes: Uint8Array
}

export interface DeterministicInspector {
  readonly fingerprint: string
  inspect(candidate: CandidateContent): { verdict: 'pass' | 'fail'; findings: string[] }
}

/** One region of a candidate as a picture. */
export interface RenderedScope {
  scopeKind: 'pdf-page' | 'markdown-section' | 'html-document' | 'image' | 'document'
  /** Unique within one render. */
  scopeKey: string
  pixelWidth: number
  pixelHeight: number
  renderSha256: string
  /** PNG */
  payload: Uint8Array
  findings: string[]
}

export interface ContentRenderer {
  readonly fingerprint: string
  render(candidate: CandidateContent): Promise<RenderedScope[]>
}

export interface VisualEvaluation {
  scopeKey: string
  verdict: 'pass' | 'fail'
  findings: string[]
  /** The tokens of a request stand on its first evaluation. */
  inputTokens: number
  outputTokens: number
}

export interface VisualEvaluator {
  /** Changes with the default connection: an inspection reads it once. */
  readonly fingerprint: string
  evaluate(input: { intent: string; rubric: string; scopes: RenderedScope[] }): Promise<VisualEvaluation[]>
}

export interface PublicationRequest {
  context: WorkspaceContentTrustedContext
  command: WorkspaceContentPublishCommand
  derivedFile: DerivedFile
  observation: RevisionObservation
  artifactId: string
  fileAssetId: string
  publishedAt: string
}

export interface PublicationPort {
  publish(request: PublicationRequest): Promise<Published | Refusal>
}

export interface ReviewRequest {
  context: WorkspaceContentTrustedContext
  command: ReviewCommand
  grantId: string
  reviewerAuthority: string
  createdAt: string
}

export interface GrantQuery extends InspectionSubject {
  grantId: string
  subjectDerivedFileId: string
  subjectSha256: string
}

export interface ReviewPort {
  issue(request: ReviewRequest): ReviewResult
  /** Only a grant for exactly this subject. */
  get(query: GrantQuery): ReviewGrant | undefined
}
