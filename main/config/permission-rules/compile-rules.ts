import type { BlockedCommandHint } from '../../../common/config/permissions'
import { debug } from '../../logging/debug-logger'
import { FEATURE_FLAGS } from '../feature-flags'
import { validateRegex } from '../regex-safety'
import type { NormalizedPermissions } from './rule-sets'
import { type CompiledBlockedCommandHint, compileBashPattern, type MergedPermissionsConfig } from './safe-mode-config'

/** Where a layer of rules comes from. The rules of a source reach only the tools of that source. */
export type RuleOrigin = { type: 'defaults' | 'workspace' } | { type: 'source'; slug: string }

type CompiledRules = Pick<
  MergedPermissionsConfig,
  'readOnlyBashPatterns' | 'readOnlyMcpPatterns' | 'allowedApiEndpoints' | 'allowedWritePaths' | 'blockedCommandHints'
>

/** Compiles one layer. A rule that doesn't compile is left out and the others still count. */
export function compileRules(rules: NormalizedPermissions, origin: RuleOrigin): CompiledRules {
  return {
    readOnlyBashPatterns: rules.allowedBashPatterns.filter(shouldCompileBashPattern).flatMap(({ pattern, comment }) => {
      const regex = compileBashPattern(pattern)
      if (regex) return [{ regex, source: pattern, comment }]
      debug(`[Permissions] Invalid ${labelOf(origin)}bash pattern, skipping: ${pattern}`)
      return []
    }),
    readOnlyMcpPatterns: rules.allowedMcpPatterns.flatMap(pattern => compileMcpPattern(pattern, origin) ?? []),
    allowedApiEndpoints: rules.allowedApiEndpoints.flatMap(({ method, path }) => {
      const pathPattern = validateRegex(path)
      if (pathPattern) return [{ method, pathPattern }]
      debug(`[Permissions] Invalid API endpoint path pattern, skipping: ${path}`)
      return []
    }),
    allowedWritePaths: rules.allowedWritePaths,
    blockedCommandHints: rules.blockedCommandHints.flatMap(hint => compileBlockedCommandHint(hint) ?? []),
  }
}

const labelOf = (origin: RuleOrigin): string => (origin.type === 'defaults' ? 'default ' : '')

/** Patterns for the upstream command-line tool count only while that tool is switched on. */
function shouldCompileBashPattern({ pattern }: { pattern: string }): boolean {
  if (FEATURE_FLAGS.drellisAgentsCli || !pattern.startsWith('^drellis-agent\\s')) return true
  debug(`[Permissions] Skipping drellis-agent bash pattern (feature disabled): ${pattern}`)
  return false
}

function compileMcpPattern(pattern: string, origin: RuleOrigin): RegExp | undefined {
  const regex = validateRegex(pattern)
  if (!regex) debug(`[Permissions] Invalid ${labelOf(origin)}MCP pattern, skipping: ${pattern}`)
  if (!regex || origin.type !== 'source') return regex
  // Without the group, the second half of "list|get" would match the tools of every server.
  const scoped = `mcp__${origin.slug}__.*${pattern.includes('|') ? `(?:${pattern})` : pattern}`
  debug(`[Permissions] Scoped MCP pattern for ${origin.slug}: ${pattern} → ${scoped}`)
  return validateRegex(scoped)
}

export function compileBlockedCommandHint(hint: BlockedCommandHint): CompiledBlockedCommandHint | null {
  const command = hint.command.trim().toLowerCase()
  if (!command) return null
  if (hint.whenNotMatching === undefined) return { ...hint, command }
  const whenNotMatchingRegex = validateRegex(hint.whenNotMatching)
  if (whenNotMatchingRegex) return { ...hint, command, whenNotMatchingRegex }
  debug(`[Permissions] Invalid blockedCommandHints.whenNotMatching regex, skipping: ${hint.whenNotMatching}`)
  return null
}
