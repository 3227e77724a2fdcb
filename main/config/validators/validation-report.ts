/*
 * Holds the steps that the validators share for collecting issues and building results. Text is
 * parsed first and then given to a check, which usually applies a schema and, if that succeeds,
 * runs further rules that write to a report. Bad input and broken rules come back as results, not
 * as exceptions. A result is valid when it has no errors, whatever warnings it carries.
 */
import type { z } from 'zod'
import { safeJsonParse } from '../json-text'
import { schemaErrorToIssues, type ValidationIssue, type ValidationResult } from '../schemas/validation-result'

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : 'Unknown error')

/** Collects what is wrong with one document. An empty path means the whole of it. */
export class ValidationReport {
  /**
   * Errors and warnings share one list in the order they were reported; splitting it later keeps
   * that order within each group.
   */
  readonly #issues: ValidationIssue[] = []

  constructor(private readonly file: string) {}

  error(path: string, message: string, suggestion?: string): void {
    this.#issues.push({ file: this.file, path, message, severity: 'error', suggestion })
  }

  warning(path: string, message: string, suggestion?: string): void {
    this.#issues.push({ file: this.file, path, message, severity: 'warning', suggestion })
  }

  result(): ValidationResult {
    const errors = this.#issues.filter(issue => issue.severity === 'error')
    const warnings = this.#issues.filter(issue => issue.severity === 'warning')
    return { valid: errors.length === 0, errors, warnings }
  }
}

/**
 * This one object is returned to many callers, so its arrays must not be changed. Combining
 * results is fine, as that builds new arrays.
 */
export const VALID: ValidationResult = { valid: true, errors: [], warnings: [] }

export function singleError(file: string, message: string, suggestion?: string): ValidationResult {
  const report = new ValidationReport(file)
  report.error('', message, suggestion)
  return report.result()
}

export function singleWarning(file: string, message: string): ValidationResult {
  const report = new ValidationReport(file)
  report.warning('', message)
  return report.result()
}

/**
 * Issues keep the order of the results given. An empty list of results is valid, because `every`
 * is true for it.
 */
export const combineResults = (results: readonly ValidationResult[]): ValidationResult => ({
  valid: results.every(result => result.valid),
  errors: results.flatMap(result => result.errors),
  warnings: results.flatMap(result => result.warnings),
})

/** Checks the form first: the further rules see only a document that has it. */
export function checkDocument<Schema extends z.ZodType>(
  document: unknown,
  schema: Schema,
  file: string,
  checkRules: (document: z.output<Schema>, report: ValidationReport) => void,
): ValidationResult {
  // `safeParse` returns a failure instead of throwing. The schema's errors are then the whole
  // result, and the rules don't run.
  const parsed = schema.safeParse(document)
  if (!parsed.success) return { valid: false, errors: schemaErrorToIssues(parsed.error, file), warnings: [] }
  const report = new ValidationReport(file)
  // The rules get the schema's output, not the raw document, so defaults and conversions of the
  // schema are already applied.
  checkRules(parsed.data, report)
  return report.result()
}

/** The same for a text, as an agent is about to write it. */
export function checkJsonText(
  jsonText: string,
  file: string,
  check: (document: unknown) => ValidationResult,
): ValidationResult {
  let document: unknown
  // Only the parsing is inside the `try`. An exception thrown by the check would otherwise be
  // reported as invalid JSON.
  try {
    document = safeJsonParse(jsonText)
  } catch (error) {
    return singleError(file, `Invalid JSON: ${messageOf(error)}`)
  }
  return check(document)
}
