import { useState } from 'react'
import { cn } from '../cn'
import { letterOf, tintOf } from './letter-tile'

export interface AvatarProps {
  name: string
  /** Without a picture, or when it does not load, a tile with the name's first letter stands in. */
  src?: string | null
  size?: number
  /** People are round, partners and apps are tiles. */
  shape?: 'round' | 'tile'
  className?: string
}

/** An ornament beside a written name. */
export function Avatar({ name, src, size = 40, shape = 'tile', className }: AvatarProps) {
  const [broken, setBroken] = useState<string>()
  const hue = tintOf(name)
  const frame = cn('inline-flex shrink-0 select-none items-center justify-center overflow-hidden', className)
  const box = { width: size, height: size, borderRadius: shape === 'round' ? '50%' : Math.round(size * 0.22) }
  if (src && src !== broken) {
    return (
      <img
        src={src}
        alt=""
        draggable={false}
        onError={() => setBroken(src)}
        style={box}
        className={cn(frame, 'bg-foreground-5 object-cover')}
      />
    )
  }
  return (
    <span
      aria-hidden
      className={cn(frame, 'font-medium')}
      style={{
        ...box,
        fontSize: Math.round(size * 0.42),
        lineHeight: 1,
        color: `oklch(0.45 0.09 ${hue})`,
        background: `oklch(0.94 0.03 ${hue})`,
      }}
    >
      {letterOf(name)}
    </span>
  )
}
