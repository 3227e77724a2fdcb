/*
 * Builds, merges and prints validation results, and reads JSON files for such checks. The builders
 * derive validity from the list of errors, so warnings alone never make a result invalid. Reading
 * a file turns its failures into an error value instead of a rejection, and the field check
 * converts that value into a result with one issue.
 */
import { readFile } from 'node:fs/promises'
import { isRecord } from '../../common/is-record'
import { safeJsonParse } from '../config/json-text'
import { failureReason } from './tool-result'

export interface SessionValidationIssue {
  path: string
  message: string
  suggestion?: string
}

/** The results of the configuration validators fit in as well. */
export interface SessionValidationResult {
  valid: boolean
  errors: SessionValidationIssue[]
  warnings: SessionValidationIssue[]
}

/**
 * Makes new arrays on each call, so issues pushed into one result don't show up in another.
 */
export const validResult = (): SessionValidationResult => ({ valid: true, errors: [], warnings: [] })

/**
 * An empty list gives a valid result, so validateJsonFileHasFields can pass on its missing fields
 * without looking at their number.
 */
export const invalidResult = (errors: SessionValidationIssue[]): SessionValidationResult => ({
  valid: errors.length === 0,
  errors,
  warnings: [],
})

export const singleErrorResult = (path: string, message: string, suggestion?: string): SessionValidationResult =>
  invalidResult([{ path, message, ...(suggestion && { suggestion }) }])

/**
 * Validity is computed anew from the joined errors; the valid flags of the inputs are not read.
 * Without arguments the result is valid.
 */
export const mergeResults = (...results: SessionValidationResult[]): SessionValidationResult => ({
  ...invalidResult(results.flatMap(({ errors }) => errors)),
  warnings: results.flatMap(({ warnings }) => warnings),
})

/**
 * A single character fits. Hyphens may stand inside, even several in a row, but not at either end.
 */
export const SLUG_REGEX = /^[a-z0-9](?:[a-z0-9-]*[a-z0-9])?$/

export function validateSlug(slug: string): SessionValidationResult {
  if (SLUG_REGEX.test(slug)) return validResult()
  // 'My Skill!' yields the words 'my' and 'skill', so 'my-skill' is suggested. A text without an
  // ASCII letter or digit gets 'valid-slug-name'.
  const words = slug.toLowerCase().match(/[a-z0-9]+/g) ?? ['valid', 'slug', 'name']
  return singleErrorResult(
    'slug',
    'Slug must be lowercase alphanumeric with hyphens',
    `Suggested: '${words.join('-')}'`,
  )
}

/** The result as the model reads it. Only errors come with their suggestions. */
export function formatSessionValidationResult({ valid, errors, warnings }: SessionValidationResult): string {
  const line = ({ path, message }: SessionValidationIssue) => `  - ${path}: ${message}`
  return [
    valid ? '✓ Validation passed' : '✗ Validation failed',
    ...(errors.length > 0 ? ['', 'Errors:'] : []),
    ...errors.flatMap(error => [line(error), ...(error.suggestion ? [`    → ${error.suggestion}`] : [])]),
    ...(warnings.length > 0 ? ['', 'Warnings:', ...warnings.map(line)] : []),
  ].join('\n')
}

export type JsonFileResult = { data: unknown } | { error: string }

export async function readJsonFileResult(filePath: string): Promise<JsonFileResult> {
  let text: string
  try {
    text = await readFile(filePath, 'utf8')
  } catch {
    return { error: 'File not found' }
  }
  try {
    return { data: safeJsonParse(text) }
  } catch (error) {
    return { error: `Invalid JSON: ${failureReason(error)}` }
  }
}

/** Asks only for the presence of the fields: any value will do. */
export async function validateJsonFileHasFields(
  filePath: string,
  fields: readonly string[],
): Promise<SessionValidationResult> {
  const file = await readJsonFileResult(filePath)
  if ('error' in file) {
    return singleErrorResult(filePath, file.error, 'Check file exists and contains valid JSON')
  }
  const config = file.data
  if (!isRecord(config)) return singleErrorResult(filePath, 'Config must be an object')
  // Own keys only: a field called 'toString' counts as missing unless the file itself has it.
  const missing = fields.filter(field => !Object.hasOwn(config, field))
  return invalidResult(missing.map(field => ({ path: field, message: `Missing required field: ${field}` })))
}
