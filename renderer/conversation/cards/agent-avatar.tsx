/*
 * Draws a round SVG picture from a name: a linear gradient, a radial bloom over it and one letter
 * on top. The name, or else the slug, seeds colours and places, so the look needs no storage,
 * while the letter comes from the name alone.
 */
import { useId, useMemo } from 'react'
import { cn } from '../../ui'
import { generateImpactfulGradient, getAgentAvatarText } from './agent-avatar-look'

/** In units of the picture's 1024. */
export const AGENT_AVATAR_FONT_SIZE = 480

/**
 * Shared by both texts, so that the faint black one, 8 units lower at y 520, lies under the white
 * one as its shadow.
 */
const LETTER = {
  textAnchor: 'middle',
  dominantBaseline: 'central',
  fontSize: AGENT_AVATAR_FONT_SIZE,
  fontWeight: 800,
  fontFamily: "-apple-system, BlinkMacSystemFont, 'Segoe UI', Roboto, Helvetica, Arial, sans-serif",
} as const

export interface AgentAvatarProps {
  name: string
  slug?: string
  /** In pixels; without it the avatar is as large as `className` says. */
  size?: number
  className?: string
}

/** A picture for an agent that has none. One name always gives the same. */
export function AgentAvatar({ name, slug, size, className }: AgentAvatarProps) {
  // Gradient ids are looked up in the whole document, so each avatar needs its own. Characters of
  // React's id that could upset `url(#…)` are dropped.
  const id = `agent-avatar-${useId().replace(/[^\w-]/g, '')}`
  // With an empty name the slug picks the colours, yet the letter is then "A".
  const look = useMemo(() => generateImpactfulGradient(name || slug || 'agent'), [name, slug])
  const text = getAgentAvatarText(name)
  return (
    <span
      aria-hidden
      className={cn('inline-flex shrink-0', className)}
      style={size ? { width: size, height: size } : {}}
    >
      <svg viewBox="0 0 1024 1024" width="100%" height="100%" role="presentation">
        <defs>
          <linearGradient id={`${id}-base`} x1={look.x1} y1={look.y1} x2={look.x2} y2={look.y2}>
            <stop offset="0%" stopColor={look.color1} />
            <stop offset="100%" stopColor={look.color2} />
          </linearGradient>
          <radialGradient id={`${id}-bloom`} cx={look.bloomCx} cy={look.bloomCy} r="65%">
            <stop offset="0%" stopColor={look.bloomColor} stopOpacity={0.85} />
            <stop offset="50%" stopColor={look.bloomColor} stopOpacity={0.3} />
            <stop offset="100%" stopColor={look.bloomColor} stopOpacity={0} />
          </radialGradient>
        </defs>
        <circle cx={512} cy={512} r={512} fill={`url(#${id}-base)`} />
        <circle cx={512} cy={512} r={512} fill={`url(#${id}-bloom)`} />
        <text {...LETTER} x={512} y={520} fill="#000" opacity={0.25}>
          {text}
        </text>
        <text {...LETTER} x={512} y={512} fill="#ffffff">
          {text}
        </text>
      </svg>
    </span>
  )
}
