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
