import { cn } from '../ui'

export interface AppGlyphProps {
  size?: number
  /** Puts the cube on a tile; the three below belong to the tile. */
  tiled?: boolean
  selected?: boolean
  disabled?: boolean
  title?: string
  className?: string
}

/** Stands for an app without a picture of its own. */
export function AppGlyph({
  size = 20,
  tiled = false,
  selected = false,
  disabled = false,
  title,
  className,
}: AppGlyphProps) {
  const cube = (
    <svg aria-hidden="true" viewBox="0 0 1024 1024" width={size} height={size} fill="none" className="shrink-0">
      <CubePaths />
    </svg>
  )
  if (!tiled) return cube
  return (
    <span
      aria-hidden
      title={title}
      className={cn(
        'inline-flex shrink-0 items-center justify-center rounded-md bg-foreground-5 p-1.5 text-muted-foreground',
        selected && 'bg-brand/9 text-brand',
        disabled && 'opacity-45',
        className,
      )}
    >
      {cube}
    </span>
  )
}

/** Top, right and left face, each drawn without the edges that it shares with the one before. */
const CubePaths = () => (
  <g strokeLinecap="round" strokeLinejoin="round" strokeWidth={64}>
    <g stroke="currentColor">
      <path d="M512 136 848 320 512 504 176 320Z" />
      <path d="M848 320V704L512 888" />
      <path d="M176 320V704L512 888V504" />
    </g>
    <path stroke="var(--brand)" d="M288 532 392 589" />
  </g>
)
