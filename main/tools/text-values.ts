/** Up to six characters that keep two ids of the same millisecond apart. */
export const randomSuffix = (): string => Math.random().toString(36).slice(2, 8)

export const generateRequestId = (prefix = 'req'): string => `${prefix}-${Date.now()}-${randomSuffix()}`

/** The trimmed text, or nothing when there is none. */
export const trimOptional = (value: unknown): string | undefined =>
  typeof value === 'string' ? value.trim() || undefined : undefined
