import { isWorkspaceContentPreviewKind } from '../../../common/content/preview-kind'
import type { ArtifactMention } from '../../../common/mentions'
import type { ArtifactView } from './artifact-view'

/** What a prompt says of the file. The agent finds a material by its own id, not by that of its view. */
export function toArtifactMentionPayload({ id, artifactId, title, kind, metadata }: ArtifactView): ArtifactMention {
  const isMaterial = metadata?.artifactKind === 'material'
  return {
    artifactId: (isMaterial && metadata.materialId) || artifactId || id,
    title,
    kind: isWorkspaceContentPreviewKind(kind) ? kind : 'file',
    source: isMaterial ? 'material' : 'artifact',
  }
}

/** Whether the agent can find the file by such a mention. One that it can't find makes the whole turn fail. */
export const isMentionable = ({ artifactId, metadata }: ArtifactView): boolean =>
  Boolean(metadata?.artifactKind === 'material' ? metadata.materialId : artifactId)
