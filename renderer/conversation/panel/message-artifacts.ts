/*
 * Turns a file that a message mentions or carries into an ArtifactView. Both conversions work from
 * the reference alone and don't look whether the file exists. Materials and attachments get a
 * prefix to their id, which keeps them apart from a delivery with the same id.
 */
import type { ArtifactMention } from '../../../common/mentions'
import type { StoredAttachment } from '../../../common/sessions/session-types'
import type { ArtifactKind, ArtifactView } from '../artifacts/artifact-view'

/** The file that a message refers to. Only the conversation in which it was delivered can reach a delivery. */
export function artifactMentionToView(mention: ArtifactMention, sessionId?: string): ArtifactView {
  const { artifactId, title, kind, source } = mention
  // Any source but 'material' counts as a delivery. A material 'a1' gets the id 'material:a1', no
  // artifactId, and its own id in the metadata.
  const isMaterial = source === 'material'
  return {
    id: isMaterial ? `material:${artifactId}` : artifactId,
    artifactId: isMaterial ? undefined : artifactId,
    kind,
    title: title || '产物',
    subtitle: isMaterial ? '素材' : '最终产物',
    relativePath: title || artifactId,
    source: 'workspace-artifact',
    metadata: isMaterial
      ? { artifactKind: 'material', materialId: artifactId, status: 'available' }
      : {
          artifactKind: 'output',
          status: 'available',
          sessionId,
          contentReference: { kind: 'delivery', artifactId },
        },
  }
}

const KINDS: ReadonlySet<string> = new Set<ArtifactKind>(['image', 'video', 'pdf', 'text'])

/**
 * A type that KINDS lacks becomes 'file', so the view has a valid kind.
 */
export const attachmentToArtifactView = ({ id, type, name, storedPath, size }: StoredAttachment): ArtifactView => ({
  id: `attachment:${id}`,
  kind: KINDS.has(type) ? (type as ArtifactKind) : 'file',
  title: name,
  subtitle: '消息附件',
  path: storedPath,
  relativePath: name,
  source: 'session-file',
  sizeBytes: size,
})
