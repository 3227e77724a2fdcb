/*
 * Builds the checks that turn an unknown command into typed fields. Small checks for strings,
 * numbers and choices are combined into tables, and `checkFields` runs a table over a record whose
 * member names `exactRecord` has approved. A check returns the value to use, which may differ from
 * the one given, so callers must go on with the result and not with the input.
 */
import {
  WORKSPACE_CONTENT_READ_MODES,
  type WorkspaceContentFileReference,
} from '../../../common/content/file-reference'
import type { RevisionDiffLimits } from '../../../common/content/revision-diff'
import { isRecord } from '../../../common/is-record'
import { isNonBlank, unknownMember } from '../../content/commands/field-rules'

/** Gives a field's value as it is used, or throws. */
export type Check<T> = (value: unknown, label: string) => T
export type Checks = Record<string, Check<unknown>>
/**
 * Derives the type of the result from the table of checks, so a new entry there is typed without
 * further work.
 */
export type Checked<C extends Checks> = { [Name in keyof C]: ReturnType<C[Name]> }

export function exactRecord(value: unknown, names: readonly string[]): Record<string, unknown> {
  if (!isRecord(value)) throw new Error('Workspace content command must be an object')
  const extra = unknownMember(value, names)
  // Compared with undefined, so that a member whose name is the empty string is refused as well.
  if (extra !== undefined) throw new Error(`Unsupported Workspace content field: ${extra}`)
  return value
}

/** In the order of the checks. An absent optional field stays absent. */
export function checkFields<C extends Checks>(record: Record<string, unknown>, checks: C): Checked<C> {
  // An absent field still runs its check with undefined, which is how a required one gets to
  // throw.
  const entries = Object.entries(checks).map(([name, check]) => [name, check(record[name], name)])
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined))
}

/**
 * Only undefined counts as absent. Null goes on to the inner check, which has to accept or refuse
 * it.
 */
export const optional =
  <T>(check: Check<T>): Check<T | undefined> =>
  (value, label) =>
    value === undefined ? undefined : check(value, label)

export const requiredString: Check<string> = (value, label) => {
  // Length is measured before trimming, so 500 characters pass and 501 fail, even when most are
  // blanks.
  if (!isNonBlank(value) || value.length > 500) throw new Error(`${label} is required`)
  return value.trim()
}

export const optionalString = optional(requiredString)

/**
 * With `upTo(200)`, 1 and 200 pass, while 0, 201, 1.5 and the string `10` throw.
 */
export const upTo = (maximum: number): Check<number | undefined> =>
  optional((value, label) => {
    if (typeof value === 'number' && Number.isSafeInteger(value) && value >= 1 && value <= maximum) return value
    throw new Error(`${label} must be an integer between 1 and ${maximum}`)
  })

const oneOf =
  <T>(allowed: readonly T[], refusal: string): Check<T> =>
  value => {
    // Returns the entry from the list and not the input, which gives the result its narrow type.
    const found = allowed.find(candidate => candidate === value)
    if (found === undefined) throw new Error(`${refusal}: ${value}`)
    return found
  }

export const quality = optional(oneOf(['fast', 'visual'] as const, 'Unsupported value'))
export const readMode = oneOf(WORKSPACE_CONTENT_READ_MODES, 'Unsupported Workspace content read mode')

export const relativeContentPath: Check<string> = value => {
  // Backslashes are turned first, so the tests below see one kind of separator: `a\..\b` becomes
  // `a/../b` and is refused.
  const path = requiredString(value, 'path').replaceAll('\\', '/')
  // An empty segment covers a leading, a trailing and a doubled slash, so `/a`, `a/` and `a//b`
  // all fail, as does a drive such as `C:/a`.
  if (/^[A-Za-z]:\/|\0/.test(path) || path.split('/').some(segment => segment === '' || segment === '..')) {
    throw new Error('Workspace content path must be a normalized relative path')
  }
  return path
}

const LIMITS = {
  maxFiles: upTo(128),
  maxHunksPerFile: upTo(64),
  maxReturnedLines: upTo(20_000),
  maxEncodedBytes: upTo(2 * 1024 * 1024),
  path: optional(relativeContentPath),
}

/**
 * The table serves twice: its keys are the allowed members, and its checks give their values.
 */
export const diffLimits: Check<RevisionDiffLimits | undefined> = optional(value =>
  checkFields(exactRecord(value, Object.keys(LIMITS)), LIMITS),
)

/**
 * Checks in two steps. Any member known to some kind of reference passes at first, and the kind
 * then narrows them, so a delivery with a `path` gets a refusal that speaks of mixed identities
 * and not of an unsupported field.
 */
export const fileReference: Check<WorkspaceContentFileReference> = value => {
  const { kind, ...record } = exactRecord(value, [
    'kind',
    'worksetId',
    'revisionId',
    'path',
    'derivedFileId',
    'artifactId',
  ])
  // `kind` was taken out of `record` beforehand, so the tables below need not list it.
  function only<C extends Checks>(checks: C, refusal: string): Checked<C> {
    if (unknownMember(record, Object.keys(checks))) throw new Error(refusal)
    return checkFields(record, checks)
  }
  switch (kind) {
    case 'source': {
      const checks = { worksetId: requiredString, revisionId: requiredString, path: relativeContentPath }
      return { kind, ...only(checks, 'Source reference cannot include candidate or delivery identity') }
    }
    case 'candidate': {
      const checks = { derivedFileId: requiredString }
      return { kind, ...only(checks, 'Candidate reference contains unsupported source or delivery identity') }
    }
    case 'delivery': {
      const checks = { artifactId: requiredString }
      return { kind, ...only(checks, 'Delivery reference contains unsupported source or candidate identity') }
    }
    // Also reached when `kind` is missing, since the first step only refuses extra members.
    default:
      throw new Error('Workspace content file reference kind is invalid')
  }
}
