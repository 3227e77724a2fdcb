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

const KIND_LABELS: Record<ArtifactKind, string> = {
  markdown: '文档',
  html: '网页',
  python: '脚本',
  code: '代码',
  json: '数据',
  image: '图片',
  video: '视频',
  pdf: 'PDF',
  spreadsheet: '表格',
  file: '文件',
  text: '文本',
}

export const getArtifactBadgeLabel = (kind: ArtifactKind): string => KIND_LABELS[kind]

export const getArtifactDisplayTitle = ({ title }: ArtifactView): string => title || '文件'

export const isArtifactAvailable = ({ metadata }: ArtifactView): boolean =>
  !metadata?.status || metadata.status === 'available'
