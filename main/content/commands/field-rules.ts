export const isNonBlank = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

/** An id or a key of a command. */
export const isIdentity = (value: unknown): value is string => isNonBlank(value) && value.length <= 200

export const isSha256 = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)

/** A member that is `undefined` counts as absent. */
export const unknownMember = (record: Record<string, unknown>, known: readonly string[]): string | undefined =>
  Object.keys(record).find(name => record[name] !== undefined && !known.includes(name))

export const hasOnly = (record: Record<string, unknown>, known: readonly string[]): boolean =>
  unknownMember(record, known) === undefined

export const hasControlCharacters = (text: string): boolean => /[\x00-\x1f\x7f]/.test(text)
