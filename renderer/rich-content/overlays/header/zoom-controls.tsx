/*
 * Offers zooming by step, by preset, to fit and back to the start. It keeps no zoom itself:
 * `scale` comes from the owner, and each control only calls a handler. The dropdown works in whole
 * percentages, so the scale is converted on its way there.
 */
import { ChevronDown, Minus, Plus, RotateCcw } from 'lucide-react'
import { t } from '../../../shell/i18n'
import { cn, IconButton, Menu } from '../../../ui'

export interface ZoomControlsProps {
  /** 1 is the natural size. */
  scale: number
  /**
   * At or below it the minus button is disabled, as the plus button is at or above `maxScale`. The
   * presets are not checked against either limit here, so the owner has to pass fitting ones or
   * clamp.
   */
  minScale: number
  maxScale: number
  /** Whole percentages, in the order of the list. */
  zoomPresets: readonly number[]
  onZoomIn: () => void
  onZoomOut: () => void
  /**
   * Gets the percentage as listed, such as 150, and not the scale 1.5.
   */
  onZoomToPreset: (percent: number) => void
  onZoomToFit: () => void
  onReset: () => void
  /**
   * Left out, the reset button stays enabled.
   */
  resetDisabled?: boolean
  className?: string
}

export const ZoomControls = ({
  scale,
  minScale,
  maxScale,
  zoomPresets,
  onZoomIn,
  onZoomOut,
  onZoomToPreset,
  onZoomToFit,
  onReset,
  resetDisabled,
  className,
}: ZoomControlsProps) => (
  <div className={cn('flex items-center gap-1', className)}>
    <div className="flex items-center rounded-md bg-background shadow-[0_0_0_1px_var(--border)]">
      <IconButton label={t('overlay.zoomOut')} icon={<Minus />} disabled={scale <= minScale} onClick={onZoomOut} />
      <ZoomDropdown
        zoomPercent={Math.round(scale * 100)}
        zoomPresets={zoomPresets}
        onZoomToFit={onZoomToFit}
        onZoomToPreset={onZoomToPreset}
      />
      <IconButton label={t('overlay.zoomIn')} icon={<Plus />} disabled={scale >= maxScale} onClick={onZoomIn} />
    </div>
    <IconButton label={t('overlay.zoomReset')} icon={<RotateCcw />} disabled={resetDisabled} onClick={onReset} />
  </div>
)

interface ZoomDropdownProps extends Pick<ZoomControlsProps, 'zoomPresets' | 'onZoomToFit' | 'onZoomToPreset'> {
  /**
   * Rounded from the scale: 0.667 gives 67. A preset is ticked only when it equals this number, so
   * at a scale of 1.004 the preset 100 is still ticked, and at 0.667 a preset of 75 is not.
   */
  zoomPercent: number
}

const ZoomDropdown = ({ zoomPercent, zoomPresets, onZoomToFit, onZoomToPreset }: ZoomDropdownProps) => (
  <Menu
    align="end"
    trigger={
      <button
        type="button"
        title={t('overlay.zoomPresets')}
        className="flex h-7 items-center gap-0.5 rounded-md px-1.5 text-foreground/70 text-xs tabular-nums transition-colors hover:bg-hover aria-expanded:bg-hover"
      >
        <span className="min-w-8 text-center">{zoomPercent}%</span>
        <ChevronDown className="size-3" />
      </button>
    }
    entries={[
      { label: t('overlay.zoomToFit'), onSelect: onZoomToFit },
      'separator',
      ...zoomPresets.map(percent => ({
        label: `${percent}%`,
        checked: percent === zoomPercent,
        // Picking the ticked preset calls the handler too; that sets a scale of 1.004 apart from a
        // true 100%.
        onSelect: () => onZoomToPreset(percent),
      })),
    ]}
  />
)
