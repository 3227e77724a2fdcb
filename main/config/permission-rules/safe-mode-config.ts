import type { BlockedCommandHint, HttpMethod } from '../../../common/config/permissions'
import { validateRegex } from '../regex-safety'

export interface ReadOnlyBashPattern {
  regex: RegExp
  source: string
  comment?: string
}

export interface CompiledBlockedCommandHint extends BlockedCommandHint {
  whenNotMatchingRegex?: RegExp
}

/** The rules of Explore mode, ready to be asked. */
export interface MergedPermissionsConfig {
  blockedTools: ReadonlySet<string>
  readOnlyBashPatterns: readonly ReadOnlyBashPattern[]
  blockedCommandHints: readonly CompiledBlockedCommandHint[]
  readOnlyMcpPatterns: readonly RegExp[]
  allowedApiEndpoints: readonly { method: HttpMethod; pathPattern: RegExp }[]
  /** Globs. */
  allowedWritePaths: readonly string[]
  displayName: string
  shortcutHint: string
  /** Where the rules are defined; absent for the built-in ones. */
  permissionPaths?: { workspacePath: string; appDefaultPath?: string }
}

const OPTIONAL_ARGUMENTS = '(\\s+[^;&|`$()<>]*)?\\s*$'
const FIND_ARGUMENTS =
  '\\s+[^;&|`$()<>]*(\\s+(-maxdepth|-mindepth|-name|-iname|-type|-path|-not|-print|-ls)\\s+[^;&|`$()<>]*)*\\s*$'

/**
 * Compiles a pattern over a shell command. The argument parts of the built-in patterns can match one text in many ways:
 * a long command that ends in a forbidden character would stop the program for minutes. They are compiled in a form
 * that matches exactly the same commands in one pass.
 */
export const compileBashPattern = (pattern: string): RegExp | undefined =>
  validateRegex(
    pattern
      .replace(OPTIONAL_ARGUMENTS, () => '(\\s[^;&|`$()<>]*)?$')
      .replace(FIND_ARGUMENTS, () => '\\s[^;&|`$()<>]*$'),
  )

const BUILT_IN_PATTERNS = [
  [`^\\s*(pwd|ls|cat|head|tail|wc|echo)${OPTIONAL_ARGUMENTS}`, 'Basic read-only file inspection commands'],
  [`^\\s*rg${OPTIONAL_ARGUMENTS}`, 'ripgrep read-only search'],
  [`^\\s*grep${OPTIONAL_ARGUMENTS}`, 'grep read-only search'],
  [`^\\s*find${FIND_ARGUMENTS}`, 'Restricted read-only find enumeration'],
] as const

/** The part of the Explore rules that no configuration changes. */
export const SAFE_MODE_CONFIG: MergedPermissionsConfig = {
  blockedTools: new Set(['Write', 'Edit', 'MultiEdit', 'NotebookEdit']),
  readOnlyBashPatterns: BUILT_IN_PATTERNS.flatMap(([source, comment]) => {
    const regex = compileBashPattern(source)
    return regex ? [{ regex, source, comment }] : []
  }),
  blockedCommandHints: [],
  readOnlyMcpPatterns: [],
  allowedApiEndpoints: [],
  allowedWritePaths: [],
  displayName: 'Explore',
  shortcutHint: 'SHIFT+TAB',
}
