/*
 * Draws one delivered file as a card, either a plain one with icon and subtitle or one with a
 * thumbnail. Both hand everything but their click handler to `CardPlace`, which adds the list
 * item, the staggered entrance, the tooltip and the context menu. The cards are memoized, so they
 * skip a render only while the artifact and the handlers keep their identity.
 */
import { ChevronRight, Image, Maximize2 } from 'lucide-react'
import { memo, type ReactElement } from 'react'
import { cn, Tooltip } from '../../ui'
import { readArtifactThumbnail } from './artifact-files'
import { ArtifactContextMenu, type ArtifactHandler } from './artifact-menu'
import { type ArtifactView, getArtifactBadgeLabel, getArtifactDisplayTitle, isArtifactAvailable } from './artifact-view'
import { getSessionArtifactKindIcon } from './file-icon'
import { useArtifactRead } from './use-artifact-read'

export interface ArtifactCardProps {
  artifact: ArtifactView
  /** Its place in the strip, from 0. */
  index: number
  /**
   * Must keep its identity between renders of the strip, or `memo` has no effect on the cards.
   */
  onClick: (artifact: ArtifactView) => void
  onArtifactAddToDialog?: ArtifactHandler
  onArtifactAddToKnowledgeBase?: ArtifactHandler
}

/**
 * Hover and press colours are bound to `enabled:`, so a card whose file isn't available doesn't
 * react.
 */
const cardLook =
  'rounded-lg border bg-background text-left shadow-card transition-colors enabled:hover:bg-foreground-3 enabled:active:bg-foreground-5 disabled:pointer-events-none disabled:opacity-60'

// Each file that arrives gives the strip a new list, which may be hundreds long.

export const SessionArtifactCard = memo(function SessionArtifactCard({
  artifact,
  onClick,
  ...place
}: ArtifactCardProps) {
  // Either name may be empty: the icon falls back from the title to the relative path, and the
  // second line from the subtitle to the kind's label.
  const { kind, title, relativePath, subtitle } = artifact
  const name = getArtifactDisplayTitle(artifact)
  const label = getArtifactBadgeLabel(kind)
  return (
    <CardPlace artifact={artifact} hint={`${label}：${name}`} {...place}>
      <button
        type="button"
        aria-label={`打开 ${name}`}
        disabled={!isArtifactAvailable(artifact)}
        onClick={() => onClick(artifact)}
        className={cn(cardLook, 'flex h-13 w-60 items-center gap-2.5 px-3')}
      >
        {getSessionArtifactKindIcon(kind, { fileName: title || relativePath, size: 24 })}
        <span className="min-w-0 flex-1">
          <span className="block truncate text-sm">{name}</span>
          <span className="block truncate text-muted-foreground text-xs">{subtitle || label}</span>
        </span>
        <ChevronRight aria-hidden className="size-3.5 shrink-0 text-muted-foreground" />
      </button>
    </CardPlace>
  )
})

/**
 * Has no disabled state of its own, so it is meant for available images; the strip gives others
 * the plain card.
 */
export const SessionImageArtifactCard = memo(function SessionImageArtifactCard({
  artifact,
  onClick,
  ...place
}: ArtifactCardProps) {
  const name = getArtifactDisplayTitle(artifact)
  // The thumbnail reader leaves out the notice that `readArtifactDataUrl` shows as a toast, so a
  // strip of many pictures doesn't raise one for each.
  const { loading, value, error } = useArtifactRead(artifact, readArtifactThumbnail)
  // When the read fails, the card bears the arrow of a plain card instead of the enlarge sign, and
  // stays clickable.
  const Sign = error === undefined ? Maximize2 : ChevronRight
  return (
    <CardPlace artifact={artifact} hint={`预览：${name}`} {...place}>
      <button
        type="button"
        aria-label={`预览 ${name}`}
        onClick={() => onClick(artifact)}
        className={cn(cardLook, 'block w-40 overflow-hidden')}
      >
        <span className="flex aspect-4/3 items-center justify-center border-b bg-foreground-3">
          {value && !loading ? (
            <img src={value} alt="" draggable={false} className="size-full object-cover" />
          ) : (
            <Image aria-hidden className="size-6 text-foreground-30" />
          )}
        </span>
        <span className="flex h-8 items-center gap-2 px-2.5 text-sm">
          <span className="min-w-0 flex-1 truncate">{name}</span>
          <Sign aria-hidden className="size-3.5 shrink-0 text-muted-foreground" />
        </span>
      </button>
    </CardPlace>
  )
})

/**
 * The cards pass these props on as `...place`, so a new menu handler in `ArtifactCardProps`
 * reaches `CardPlace` but must be taken up there too.
 */
interface CardPlaceProps extends Omit<ArtifactCardProps, 'onClick'> {
  hint: string
  children: ReactElement
}

/**
 * The fourth card, index 3, waits 135 ms. `fill-mode-backwards` keeps it in its starting look
 * until then; without that it would show, vanish and come in again.
 */
const ENTRANCE_STEP_MS = 45
/**
 * Caps the delay at 8 × 45 = 360 ms, so the cards at the end of a long list come in together
 * rather than seconds later.
 */
const LAST_ENTRANCE = 8

/** Comes in after its neighbour, and answers a right click also where its button is disabled. */
const CardPlace = ({
  artifact,
  index,
  hint,
  onArtifactAddToDialog,
  onArtifactAddToKnowledgeBase,
  children,
}: CardPlaceProps) => (
  <ArtifactContextMenu
    artifact={artifact}
    onAddToDialog={onArtifactAddToDialog}
    onAddToKnowledgeBase={onArtifactAddToKnowledgeBase}
  >
    <li
      // A disabled button hears no pointer, so it has no tooltip of its own.
      title={isArtifactAvailable(artifact) ? undefined : hint}
      className="fade-in-0 slide-in-from-bottom-2 fill-mode-backwards max-w-full animate-in duration-240"
      style={{ animationDelay: `${Math.min(index, LAST_ENTRANCE) * ENTRANCE_STEP_MS}ms` }}
    >
      <Tooltip content={hint} delay={300}>
        {children}
      </Tooltip>
    </li>
  </ArtifactContextMenu>
)
