/**
 * Turns a thinking level into what a model call needs: an effort word or a budget of tokens. Both
 * come from one table, whose keys also decide which strings count as a level, so a new level
 * doesn't compile until it has a row there. Stored values are normalized first, because the
 * lookups expect a valid level.
 */
export type ThinkingLevel = 'off' | 'low' | 'medium' | 'high' | 'max'

export const DEFAULT_THINKING_LEVEL: ThinkingLevel = 'medium'

/** Each level's effort word and its budget of thinking tokens for small and other models. */
const LEVELS = {
  off: { effort: undefined, haiku: 0, default: 0 },
  low: { effort: 'low', haiku: 2000, default: 4000 },
  medium: { effort: 'medium', haiku: 4000, default: 10000 },
  high: { effort: 'high', haiku: 6000, default: 20000 },
  max: { effort: 'max', haiku: 8000, default: 32000 },
} as const satisfies Record<ThinkingLevel, { effort: string | undefined; haiku: number; default: number }>

export type ThinkingEffort = Exclude<ThinkingLevel, 'off'>

export const THINKING_TO_EFFORT: Readonly<Record<ThinkingLevel, ThinkingEffort | undefined>> = {
  off: LEVELS.off.effort,
  low: LEVELS.low.effort,
  medium: LEVELS.medium.effort,
  high: LEVELS.high.effort,
  max: LEVELS.max.effort,
}

/**
 * Own keys only: "constructor" is refused, though the `in` operator would find it.
 */
export const isValidThinkingLevel = (value: unknown): value is ThinkingLevel =>
  typeof value === 'string' && Object.hasOwn(LEVELS, value)

/** Older configurations say "think". */
export function normalizeThinkingLevel(value: unknown): ThinkingLevel | undefined {
  if (value === 'think') return 'medium'
  return isValidThinkingLevel(value) ? value : undefined
}

/**
 * Letter case in the id doesn't matter: at "high", "Haiku" anywhere in it gives 6000, any other id
 * 20000.
 */
export const getThinkingTokens = (level: ThinkingLevel, modelId: string): number =>
  LEVELS[level][modelId.toLowerCase().includes('haiku') ? 'haiku' : 'default']
