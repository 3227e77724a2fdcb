import { isRecord } from '../is-record'

/** Recognises the values of one type. */
export type Check<T> = (value: unknown) => value is T

export const text: Check<string> = value => typeof value === 'string'

export const optional =
  <T>(check: Check<T>): Check<T | undefined> =>
  (value): value is T | undefined =>
    value === undefined || check(value)

export const oneOf =
  <T extends string>(values: readonly T[]): Check<T> =>
  (value): value is T =>
    values.some(known => known === value)

export const listOf =
  <T>(check: Check<T>): Check<T[]> =>
  (value): value is T[] =>
    Array.isArray(value) && value.every(check)

/** Looks only at the named fields: those that are kept for good. */
export const record =
  <T extends object>(fields: { [K in keyof T]?: Check<T[K]> }): Check<T> =>
  (value): value is T =>
    isRecord(value) &&
    Object.entries<Check<unknown> | undefined>(fields).every(([name, check]) => check?.(value[name]) ?? true)
