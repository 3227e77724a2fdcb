import { type MouseEvent, memo, useEffect, useState } from 'react'
import { cn, Tooltip } from '../../ui'
import { formatAnnotationFollowUpTooltipText } from './annotation-notes'
import type { AnnotationDetail } from './interaction'
import { CHIP_LOOKS, RECT_LOOKS } from './mark-looks'
import { type AnnotationOverlayChip, type AnnotationOverlayMark, bottomOf } from './overlay-geometry'

const TOOLTIP_DELAY_MS = 300

interface AnnotationOverlayLayerProps {
  marks: readonly AnnotationOverlayMark[]
  chips: readonly AnnotationOverlayChip[]
  /** Without it chips only show their notes. */
  onChipOpen?: (detail: AnnotationDetail) => void
}

/**
 * Lies over the text, which itself is never changed. Only the chips take the pointer. It is there even when empty:
 * a text that stops being the last child has all its styles worked out again.
 */
export const AnnotationOverlayLayer = memo(function AnnotationOverlayLayer({
  marks,
  chips,
  onChipOpen,
}: AnnotationOverlayLayerProps) {
  return (
    <div data-dr-annotation-overlay="" className="pointer-events-none absolute inset-0 z-2 select-none">
      {marks.map(mark => (
        <Mark key={mark.id} {...mark} />
      ))}
      {chips.map(chip => (
        <Chip key={chip.annotation.id} {...chip} onOpen={onChipOpen} />
      ))}
    </div>
  )
})

/** Its lines are styled and laid out only near the view: a long answer can have a thousand marked lines. */
const Mark = memo(function Mark({ lines, color, state }: AnnotationOverlayMark) {
  const from = lines[0]?.top ?? 0
  const to = lines.reduce((lowest, line) => Math.max(lowest, bottomOf(line)), from)
  const look = cn('absolute rounded-[4px] bg-current', RECT_LOOKS[state])
  return (
    <div
      className="absolute inset-x-0 [content-visibility:auto] [overflow-clip-margin:8px]"
      style={{ top: from, height: to - from, color }}
    >
      {lines.map(({ left, top, width, height }, place) => (
        <div
          // biome-ignore lint/suspicious/noArrayIndexKey: a rectangle keeps nothing from one measuring to the next.
          key={place}
          className={look}
          style={{ left: left - 4, top: top - from - 1, width: width + 8, height: height + 2 }}
        />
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
  const note = formatAnnotationFollowUpTooltipText(annotation)
  // A tooltip costs many times what its chip does, so a chip gets one only when it is first asked for its note.
  const [tooltip, setTooltip] = useState<'awaited' | 'open' | 'closed'>()
  const closeTooltip = () => setTooltip(last => last && 'closed')
  useEffect(() => {
    if (tooltip !== 'awaited') return
    const timer = setTimeout(() => setTooltip('open'), TOOLTIP_DELAY_MS)
    return () => clearTimeout(timer)
  }, [tooltip])
  return (
    <button
      type="button"
      data-dr-annotation-id={annotation.id}
      data-dr-annotation-index={index}
      aria-disabled={!open || undefined}
      aria-description={note || undefined}
      onClick={onClick}
      onPointerEnter={() => setTooltip('awaited')}
      onPointerLeave={closeTooltip}
      onPointerDown={closeTooltip}
      onFocus={({ currentTarget }) => currentTarget.matches(':focus-visible') && setTooltip('open')}
      onBlur={closeTooltip}
      className={cn(
        'pointer-events-auto absolute h-3.75 min-w-4 rounded-[4px] px-0.75 text-center font-semibold text-[10px]/3.75 transition-colors',
        CHIP_LOOKS[state],
        open ? 'cursor-pointer' : 'cursor-default',
      )}
      style={{ left: left - 2, top: top - 8 }}
    >
      {state === 'sent' ? 'i' : index}
      {tooltip && (
        <Tooltip
          content={note}
          open={tooltip === 'open'}
          onOpenChange={closeTooltip}
          className="wrap-anywhere max-w-70"
        >
          <span className="pointer-events-none absolute inset-0" />
        </Tooltip>
      )}
    </button>
  )
})
