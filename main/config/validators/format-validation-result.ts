/*
 * Turns a validation result into Markdown text for the agent, errors before warnings, with a
 * suggestion on its own indented line under the issue it belongs to.
 */
import type { ValidationIssue, ValidationResult } from '../schemas/validation-result'

/** The result as the agent reads it. */
export function formatValidationResult({ valid, errors, warnings }: ValidationResult): string {
  // A valid result can still carry warnings, and these must not be hidden behind the short answer.
  if (valid && warnings.length === 0) return 'All configuration files are valid.'
  return [
    valid ? 'Configuration is valid with warnings:' : 'Configuration has errors:',
    '',
    ...(errors.length > 0 ? ['**Errors:**', ...errors.flatMap(issueLines), ''] : []),
    ...(warnings.length > 0 ? ['**Warnings:**', ...warnings.flatMap(issueLines)] : []),
  ].join('\n')
}

const issueLines = ({ file, path, message, suggestion }: ValidationIssue): string[] => [
  `- \`${file}\` at \`${path}\`: ${message}`,
  ...(suggestion ? [`  → ${suggestion}`] : []),
]
