import type { z } from 'zod'

export interface ValidationIssue {
  /** The label of the checked document, such as "config.json". */
  file: string
  /** Where in the document; empty for the whole of it. */
  path: string
  message: string
  severity: 'error' | 'warning'
  suggestion?: string
}

export interface ValidationResult {
  valid: boolean
  errors: ValidationIssue[]
  warnings: ValidationIssue[]
}

export const schemaErrorToIssues = (error: z.ZodError, file: string): ValidationIssue[] =>
  error.issues.map(issue => ({
    file,
    path: issue.path.map(String).join('.') || 'root',
    message: issue.message,
    severity: 'error',
  }))
