import type { ArtifactHandler } from '../artifacts/artifact-menu'

/** What the page does with the files of a conversation. */
export interface ArtifactActions {
  /** The conversation in which they were delivered. */
  sessionId?: string
  onArtifactAddToDialog?: ArtifactHandler
  onArtifactAddToKnowledgeBase?: ArtifactHandler
}
