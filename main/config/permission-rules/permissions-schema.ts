import { z } from 'zod'
import {
  HTTP_METHODS,
  type PatternEntry,
  type PermissionsConfig,
  patternToValue,
} from '../../../common/config/permissions'
import { validateRegex } from '../regex-safety'

export const PatternSchema = z.union([z.string(), z.object({ pattern: z.string(), comment: z.string().optional() })])

export const ApiEndpointRuleSchema = z.object({
  method: z.enum(HTTP_METHODS),
  path: z.string(),
  comment: z.string().optional(),
})

export const BlockedCommandHintSchema = z.object({
  command: z.string(),
  reason: z.string(),
  context: z.string().optional(),
  tryInstead: z.array(z.string()).optional(),
  example: z.string().optional(),
  whenNotMatching: z.string().optional(),
})

export const PermissionsConfigSchema = z.object({
  version: z.string().optional(),
  allowedBashPatterns: z.array(PatternSchema).optional(),
  allowedMcpPatterns: z.array(PatternSchema).optional(),
  allowedApiEndpoints: z.array(ApiEndpointRuleSchema).optional(),
  allowedWritePaths: z.array(PatternSchema).optional(),
  blockedTools: z.array(PatternSchema).optional(),
  blockedCommandHints: z.array(BlockedCommandHintSchema).optional(),
}) satisfies z.ZodType<PermissionsConfig>

export const patternTexts = (entries: readonly PatternEntry[] = []): string[] =>
  entries.map(entry => patternToValue(entry).value)

/** An error text for each regular expression that doesn't compile. Write paths are globs. */
export function validatePermissionsConfig(config: PermissionsConfig): string[] {
  const problems = (patterns: readonly (string | undefined)[], place: (index: number) => string): string[] =>
    patterns.flatMap((pattern, index) =>
      pattern === undefined || validateRegex(pattern) ? [] : [`${place(index)}: Invalid regex pattern: ${pattern}`],
    )
  const { allowedApiEndpoints = [], blockedCommandHints = [] } = config
  return [
    ...problems(patternTexts(config.allowedBashPatterns), i => `allowedBashPatterns[${i}]`),
    ...problems(patternTexts(config.allowedMcpPatterns), i => `allowedMcpPatterns[${i}]`),
    ...problems(
      allowedApiEndpoints.map(rule => rule.path),
      i => `allowedApiEndpoints[${i}].path`,
    ),
    ...problems(
      blockedCommandHints.map(hint => hint.whenNotMatching),
      i => `blockedCommandHints[${i}].whenNotMatching`,
    ),
  ]
}
