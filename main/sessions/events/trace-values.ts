/** A trace record holds small, known values. Whatever fails its check is left out. */
export type TraceFields = Record<string, unknown>

export const withoutAbsent = (fields: TraceFields): TraceFields =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))

export const identifier = (value: unknown): string | undefined =>
  typeof value === 'string' && /^[\w.:@-]{1,160}$/.test(value) ? value : undefined

/** One of the given texts. */
export const oneOf = (value: unknown, ...allowed: string[]): string | undefined =>
  allowed.find(known => known === value)

export const flag = (value: unknown): boolean | undefined => (typeof value === 'boolean' ? value : undefined)

export const nonNegativeNumber = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined

export const nonNegativeInteger = (value: unknown): number | undefined =>
  Number.isSafeInteger(value) ? nonNegativeNumber(value) : undefined

/** Null stands for a process that had none. */
export const exitCode = (value: unknown): number | null | undefined =>
  value === null ? null : nonNegativeInteger(value)
