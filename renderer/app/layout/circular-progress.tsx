/*
 * Draws the progress of a download as two circles on top of each other, the upper one a single
 * dash that is shifted to show the share.
 */
import { Tooltip } from '../../ui'

const SIZE = 18
const STROKE = 2.2
/**
 * A stroke lies half on each side of its radius: 7.9 + 1.1 = 9, exactly half the size, so nothing
 * is cut off.
 */
const RADIUS = (SIZE - STROKE) / 2
const LENGTH = 2 * Math.PI * RADIUS

/** A ring that fills clockwise from twelve o'clock. */
export function CircularProgress({ percent }: { percent: number }) {
  // NaN becomes 0 here.
  const share = Math.min(100, Math.max(0, percent || 0))
  const label = `正在下载新版本: ${Math.round(share)}%`
  const circle = { cx: SIZE / 2, cy: SIZE / 2, r: RADIUS, fill: 'none', strokeWidth: STROKE }
  return (
    <Tooltip content={label}>
      <svg width={SIZE} height={SIZE} role="img" aria-label={label} className="-rotate-90 shrink-0">
        <circle {...circle} className="stroke-foreground-10" />
        {share > 0 && (
          <circle
            {...circle}
            strokeLinecap="round"
            strokeDasharray={LENGTH}
            strokeDashoffset={LENGTH * (1 - share / 100)}
            className="stroke-brand transition-[stroke-dashoffset] duration-200 ease-linear"
          />
        )}
      </svg>
    </Tooltip>
  )
}
