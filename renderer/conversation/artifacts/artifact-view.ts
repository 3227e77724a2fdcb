import type { WorkspaceContentFileReference } from '../../../common/content/file-reference'
import type { WorkspaceContentPreviewKind } from '../../../common/content/preview-kind'

export type ArtifactKind = WorkspaceContentPreviewKind | 'python' | 'video'

/** A file as a card, a chip, an attachment or a preview shows it. */
export interface ArtifactView {
  /** One for each file: that of the delivery, or "material:" or "attachment:" and the id there. */
  id: string
  /** Only of delivered files. */
  artifactId?: string
  kind: ArtifactKind
  title: string
  subtitle?: string
  summary?: string
  /** On this computer, when the file is kept there. */
  path?: string
  relativePath?: string
  /** The language of code. */
  language?: string
  source: 'workspace-artifact' | 'session-file'
  sizeLabel?: string
  sizeBytes?: number
  createdMs?: number
  mtimeMs?: number
  metadata?: ArtifactMetadata
}

export interface ArtifactMetadata {
  artifactKind?: 'delivery' | 'material' | 'output' | 'upload' | 'data' | 'plan'
  /** With `sessionId`: the way to a file of the workspace's content. */
  contentReference?: WorkspaceContentFileReference
  sessionId?: string
  worksetId?: string
  revisionId?: string
  outputKey?: string
  /** Absent counts as available. */
  status?: 'pending' | 'available' | 'failed' | 'missing'
  directory?: string
  materialId?: string
  materialSource?: string
  usage?: string
  tags?: string[]
}

/** Puts a delivered file under the turn that has this id among its `artifactAnchorKeys`. */
export interface ArtifactPlacement {
  artifact: ArtifactView
  turnId: string
}
