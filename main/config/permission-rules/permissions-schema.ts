import { z } from 'zod'
import { validateRegex } from '../regex-safety'

export const HTTP_METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS'] as const

export const PatternSchema = z.union([z.string(), z.object({ pattern: z.string(), comment: z.string().optional() })])

export const ApiEndpointRuleSchema = z.object({
  method: z.enum(HTTP_METHODS),
  /** A regular expression over the path of the request. */
  path: z.string(),
  comment: z.string().optional(),
})

/** Tells the agent why a command is blocked and what to do in its place. */
export const BlockedCommandHintSchema = z.object({
  command: z.string(),
  reason: z.string(),
  context: z.string().optional(),
  tryInstead: z.array(z.string()).optional(),
  example: z.string().optional(),
  /** The hint is not for commands that match this regular expression. */
  whenNotMatching: z.string().optional(),
})

/** What an agent may still do in Explore mode. Every layer of rules has this form. */
export const PermissionsConfigSchema = z.object({
  version: z.string().optional(),
  /** Regular expressions over a whole shell command. */
  allowedBashPatterns: z.array(PatternSchema).optional(),
  /** Regular expressions over tool names such as "mcp__github__list_issues". */
  allowedMcpPatterns: z.array(PatternSchema).optional(),
  allowedApiEndpoints: z.array(ApiEndpointRuleSchema).optional(),
  /** Globs. */
  allowedWritePaths: z.array(PatternSchema).optional(),
  /** Accepted and ignored: the blocked tools are fixed. */
  blockedTools: z.array(PatternSchema).optional(),
  blockedCommandHints: z.array(BlockedCommandHintSchema).optional(),
})

export type HttpMethod = (typeof HTTP_METHODS)[number]
export type PatternEntry = z.infer<typeof PatternSchema>
export type ApiEndpointRule = z.infer<typeof ApiEndpointRuleSchema>
export type BlockedCommandHint = z.infer<typeof BlockedCommandHintSchema>
export type PermissionsConfig = z.infer<typeof PermissionsConfigSchema>

export const patternToValue = (entry: PatternEntry): { value: string; comment?: string } =>
  typeof entry === 'string' ? { value: entry } : { value: entry.pattern, comment: entry.comment }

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
