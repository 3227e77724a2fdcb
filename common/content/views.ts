/** Tells the pages that watch a workspace which of its content objects changed. */
export interface WorkspaceContentChangedEvent {
  workspaceId: string
  aggregateType: 'workset' | 'workset_revision' | 'artifact'
  aggregateId: string
  version: number
  action: string
  /** ISO-8601 */
  occurredAt: string
  worksetId?: string
  revisionId?: string
  artifactId?: string
}

/** How many files one change touched, and how. */
export interface ChangeSummary {
  filesChanged: number
  created: number
  replaced: number
  patched: number
  deleted: number
}

/** One result that a run wrote into a revision of the workspace's content. */
export interface AppliedOutput {
  rootExecutionRunId: string
  executionRunId: string
  worksetId: string
  revisionId: string
  displayName: string
  outputKey: string
  /** The same for every output of one change. */
  changes: ChangeSummary
  previewStatus: string
  previewDerivedFileId?: string
  previewObservationId?: string
}

/** A final file as it was delivered to the user. */
export interface PresentedFile {
  artifactId: string
  path: string
  displayName: string
  worksetId: string
  revisionId: string
  outputKey: string
  deliveryPath?: string
  /** These bytes had been delivered before. */
  replayed: boolean
}
