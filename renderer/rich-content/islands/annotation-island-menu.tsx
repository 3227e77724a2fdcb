import { CornerDownRight } from 'lucide-react'
import { useState } from 'react'
import { createPortal } from 'react-dom'
import { t } from '../../shell/i18n'
import { Button, cn } from '../../ui'
import { ANNOTATION_ISLAND_MARK, IslandFollowUpContentView } from './follow-up-view'
import { Island } from './island'
import {
  clampIslandAnchorX,
  getDefaultIslandWidthEstimate,
  type IslandTransitionConfig,
  VIEWPORT_PADDING,
} from './island-motion'
import { IslandContentView } from './island-views'

const TOP_LIMIT = 36

export interface AnnotationIslandMenuProps {
  /** The point of the window at which the middle of its bottom edge lies. */
  anchor: { x: number; y: number } | null
  /** What it is open for; another source gets a fresh island. */
  sourceKey: string
  /** With a new value the same island enters again. */
  replayNonce: number
  isVisible: boolean
  activeView: 'compact' | 'confirm-follow-up'
  mode: 'edit' | 'view'
  draft: string
  onDraftChange: (draft: string) => void
  onOpenFollowUp: () => void
  onCancel: () => void
  /** Answers true when it went a step back; otherwise `onCancel` follows. */
  onRequestBack?: () => boolean
  onRequestEdit: () => void
  onSubmit: (note: string) => void
  onSubmitAndSend?: (note: string) => void
  onDelete?: () => void
  sendMessageKey?: string
  isSaving?: boolean
  transitionConfig?: IslandTransitionConfig
  onExitComplete?: () => void
  zIndex?: number | string
  overlayZIndex?: number | string
  /** Without it, island and shield are drawn where the host puts them. No ancestor there may have a transform or a mask. */
  usePortal?: boolean
}

/** The island over a selection or a mark: one button, or the editor of a note. Its host holds all state. */
export function AnnotationIslandMenu({
  anchor,
  sourceKey,
  replayNonce,
  isVisible,
  activeView,
  mode,
  draft,
  onDraftChange,
  onOpenFollowUp,
  onCancel,
  onRequestBack,
  onRequestEdit,
  onSubmit,
  onSubmitAndSend,
  onDelete,
  sendMessageKey,
  isSaving,
  transitionConfig,
  onExitComplete,
  zIndex = 'var(--z-island, 400)',
  overlayZIndex = typeof zIndex === 'number' ? zIndex - 1 : 'var(--z-island-overlay, 390)',
  usePortal = true,
}: AnnotationIslandMenuProps) {
  const [width, setWidth] = useState(getDefaultIslandWidthEstimate)
  const [shieldPlace, setShieldPlace] = useState<HTMLElement | null>(null)
  if (!anchor) return null
  const top = Math.max(TOP_LIMIT, anchor.y)
  const headroom = activeView === 'compact' ? top : top - VIEWPORT_PADDING
  const menu = (
    <>
      <div ref={setShieldPlace} className="contents" />
      <div
        {...ANNOTATION_ISLAND_MARK}
        className={cn('fixed transition-[left]', !isVisible && 'pointer-events-none')}
        // A note that has no room above its anchor grows downwards, and not out of the window.
        style={{ left: clampIslandAnchorX(anchor.x, width), top, zIndex, translate: `-50% max(-100%, ${-headroom}px)` }}
      >
        <Island
          key={sourceKey}
          label={t('chat.followUp')}
          activeViewId={activeView}
          className="bg-background/90 backdrop-blur-xl"
          isVisible={isVisible}
          onExitComplete={onExitComplete}
          onActiveViewSizeChange={size => setWidth(size.width)}
          replayEntryKey={`${sourceKey}:${replayNonce}`}
          replayOnVisible="always"
          transitionConfig={transitionConfig}
          onRequestBack={onRequestBack}
          onRequestClose={onCancel}
          overlayZIndex={overlayZIndex}
          shieldContainer={shieldPlace}
        >
          <IslandContentView id="compact" anchorY="bottom" className="flex p-0.75">
            <Button
              variant="ghost"
              size="sm"
              className="rounded-lg"
              icon={<CornerDownRight />}
              onClick={() => onOpenFollowUp()}
            >
              {t('chat.followUp')}
            </Button>
          </IslandContentView>
          <IslandFollowUpContentView
            id="confirm-follow-up"
            mode={mode}
            value={draft}
            onValueChange={onDraftChange}
            onCancel={onCancel}
            onRequestEdit={onRequestEdit}
            onSubmit={onSubmit}
            onSubmitAndSend={onSubmitAndSend}
            onDelete={onDelete}
            submitLabel={t('common.save')}
            maxInputHeight={320}
            sendMessageKey={sendMessageKey}
            isSaving={isSaving}
            lockScroll
            blockOutsideInteraction
          />
        </Island>
      </div>
    </>
  )
  return usePortal ? createPortal(menu, document.body) : menu
}
