import { type MouseEvent, memo } from 'react'
import { cn, Tooltip } from '../../ui'
import { formatAnnotationFollowUpTooltipText } from './annotation-notes'
import type { AnnotationDetail } from './interaction'
import { CHIP_LOOKS, RECT_LOOKS } from './mark-looks'
import type { AnnotationOverlayChip, AnnotationOverlayRect } from './overlay-geometry'

interface AnnotationOverlayLayerProps {
  rects: readonly AnnotationOverlayRect[]
  chips: readonly AnnotationOverlayChip[]
  /** Without it chips only show their notes. */
  onChipOpen?: (detail: AnnotationDetail) => void
}

/**
 * Lies over the text, which itself is never changed. Only the chips take the pointer. It is there even when empty:
 * a text that stops being the last child has all its styles worked out again.
 */
export const AnnotationOverlayLayer = memo(function AnnotationOverlayLayer({
  rects,
  chips,
  onChipOpen,
}: AnnotationOverlayLayerProps) {
  return (
    <div data-dr-annotation-overlay="" className="pointer-events-none absolute inset-0 z-2 select-none">
      {rects.map(({ left, top, width, height, color, state }, place) => (
        <div
          // biome-ignore lint/suspicious/noArrayIndexKey: a rectangle keeps nothing from one measuring to the next.
          key={place}
          className={cn('absolute rounded-[4px]', RECT_LOOKS[state])}
          style={{ left: left - 4, top: top - 1, width: width + 8, height: height + 2, backgroundColor: color }}
        />
      ))}
      {chips.map(chip => (
        <Chip key={chip.annotation.id} {...chip} onOpen={onChipOpen} />
      ))}
    </div>
  )
})

const Chip = memo(function Chip({
  annotation,
  index,
  left,
  top,
  state,
  onOpen,
}: AnnotationOverlayChip & { onOpen?: (detail: AnnotationDetail) => void }) {
  const open = state === 'sent' ? undefined : onOpen
  const onClick = ({ currentTarget }: MouseEvent) => {
    const { x, y, width } = currentTarget.getBoundingClientRect()
    open?.({ annotationId: annotation.id, index, anchorX: x + width / 2, anchorY: y - 8 })
  }
  return (
    <Tooltip content={formatAnnotationFollowUpTooltipText(annotation)} delay={300} className="wrap-anywhere max-w-70">
      <button
        type="button"
        data-dr-annotation-id={annotation.id}
        data-dr-annotation-index={index}
        aria-disabled={!open || undefined}
        onClick={onClick}
        className={cn(
          'pointer-events-auto absolute h-3.75 min-w-4 rounded-[4px] px-0.75 text-center font-semibold text-[10px]/3.75 transition-colors',
          CHIP_LOOKS[state],
          open ? 'cursor-pointer' : 'cursor-default',
        )}
        style={{ left: left - 2, top: top - 8 }}
      >
        {state === 'sent' ? 'i' : index}
      </button>
    </Tooltip>
  )
})
