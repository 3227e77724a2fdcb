import type { WorkspaceContentPreviewKind } from './preview-kind'

/** In the order in which an inspection runs them. */
export const INSPECTION_STAGES = ['deterministic', 'render', 'visual', 'approval'] as const
export type InspectionStage = (typeof INSPECTION_STAGES)[number]

export type InspectionPurpose = 'preview' | 'publication'
export type InspectionQuality = 'fast' | 'visual'
/** "fail" is said of the content, "error" of the inspection. */
export type Verdict = 'pass' | 'fail' | 'error'

/** The content of an "editable" revision is a git commit, that of the other kind a set of managed files. */
export const WORKSET_REVISION_KINDS = ['editable', 'file_asset_only'] as const
export type WorksetRevisionKind = (typeof WORKSET_REVISION_KINDS)[number]

export interface WorksetSummary {
  worksetId: string
  title: string | null
  kind: string
  headRevisionId: string | null
  attachedToSession: boolean
  activeInSession: boolean
  updatedAt: string
}

export interface WorksetHistory {
  worksetId: string
  title: string | null
  kind: string
  headRevisionId: string | null
  /** There are older revisions. */
  truncated: boolean
  /** Outputs, candidates, observations or scopes were left out. */
  evidenceTruncated: boolean
  outputs: HistoryOutput[]
  revisions: HistoryRevision[]
}

export interface HistoryOutput {
  outputKey: string
  sourcePath: string
  displayName: string
  previewKind: WorkspaceContentPreviewKind
  deliveryProfile: string
  specificationVersion: number
}

export interface HistoryRevision {
  revisionId: string
  parentRevisionId: string | null
  kind: WorksetRevisionKind
  isHead: boolean
  createdAt: string
  candidates: HistoryCandidate[]
  observations: HistoryObservation[]
}

export interface HistoryCandidate {
  derivedFileId: string
  outputKey: string
  parentDerivedFileId: string | null
  displayName: string
  mimeType: string
  previewKind: WorkspaceContentPreviewKind
  size: number
  createdAt: string
}

export interface HistoryObservation {
  observationId: string
  derivedFileId: string
  outputKey: string
  purpose: InspectionPurpose
  verdict: Verdict
  observedAt: string
  scopes: HistoryScope[]
}

export interface HistoryScope {
  stage: InspectionStage
  scopeKind: string
  scopeKey: string
  verdict: Verdict
  findings: string[]
  reused: boolean
}

/** One output of one exact revision. */
export interface RevisionOutput {
  worksetId: string
  revisionId: string
  outputKey: string
}

export interface PublicationReadiness extends RevisionOutput {
  headRevisionId: string | null
  status: 'stale_revision' | 'needs_review' | 'needs_inspection' | 'ready' | 'needs_revision' | 'inspection_error'
  requiredStages: InspectionStage[]
  /** These two only when an observation decided the status. */
  observationId?: string
  derivedFileId?: string
  findings: string[]
}

/** A file of a revision. One with a zero byte comes as Base64. */
export interface SourceContent {
  path: string
  sha256: string
  encoding: 'utf8' | 'base64'
  content: string
}
