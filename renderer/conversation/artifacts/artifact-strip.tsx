/*
 * Lays out the artifacts of a turn as a wrapping list and picks the card for each. The menu
 * handlers are passed through untouched to the cards.
 */
import { type ArtifactCardProps, SessionArtifactCard, SessionImageArtifactCard } from './artifact-cards'
import type { ArtifactView } from './artifact-view'
import { isArtifactAvailable } from './artifact-view'

export interface SessionArtifactStripProps extends Omit<ArtifactCardProps, 'artifact' | 'index' | 'onClick'> {
  artifacts: readonly ArtifactView[]
  onArtifactClick: (artifact: ArtifactView) => void
}

/** The files that a turn has delivered. */
export const SessionArtifactStrip = ({ artifacts, onArtifactClick, ...menu }: SessionArtifactStripProps) => (
  <ul aria-label="本轮真实文件产物" className="flex flex-wrap items-start gap-2">
    {artifacts.map((artifact, index) => {
      // An image that isn't available gets the plain card, which can be disabled and doesn't try
      // to read a thumbnail.
      const isPicture = artifact.kind === 'image' && isArtifactAvailable(artifact)
      const ArtifactCard = isPicture ? SessionImageArtifactCard : SessionArtifactCard
      // Keyed by id, so ids must be unique in the list; `index` sets only the entrance delay.
      return <ArtifactCard key={artifact.id} {...menu} artifact={artifact} index={index} onClick={onArtifactClick} />
    })}
  </ul>
)
