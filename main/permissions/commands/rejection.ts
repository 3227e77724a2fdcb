/*
 * Decides whether a command may run in Explore and, if not, says why in a form that can be shown
 * to the model. The trimmed text goes to the PowerShell validator or the Bash validator, depending
 * on the platform and the look of the command. A validator's own reason is then translated, and a
 * command that fits no pattern is enriched with near patterns and a hint from the config. Null
 * means allowed; a refusal without a reason still ends as a refusal.
 */
import { host } from '../../../platform/commands/host'
import type {
  CompiledBlockedCommandHint,
  MergedPermissionsConfig,
} from '../../config/permission-rules/safe-mode-config'
import { debug } from '../../logging/debug-logger'
import { isApproval, validateBashCommand } from './bash-validator'
import type { ValidationReason, WriteScope } from './command-validation'
import { analyzePatternMismatch } from './pattern-mismatch'
import { isPowerShellAvailable } from './powershell-parser'
import { looksLikePowerShell } from './powershell-text'
import { validatePowerShellCommand } from './powershell-validator'
import type { BashRejectionReason, PatternInfo } from './rejection-reason'
import { looksLikeCmdBuiltin, normalizeWindowsPathsForBashParser } from './windows-commands'

export type { BashRejectionReason }

/** Null when the command only reads. Its output may go into the folders of the write scope. */
export function getBashRejectionReason(
  command: string,
  config: MergedPermissionsConfig,
  writeScope?: WriteScope,
): BashRejectionReason | null {
  // Trimmed first, because the test for CMD syntax is anchored at the start of the text.
  const trimmed = command.trim()
  if (trimmed.includes('\0')) {
    // The character is given as a visible backslash and zero, so the message doesn't contain a
    // real null byte.
    return { type: 'control_char', char: '\\0', explanation: 'Null byte can truncate strings unexpectedly' }
  }
  // Elsewhere Bash runs the text, in which a backtick starts a command that PowerShell takes for an escape.
  if (host.platform === 'win32' && looksLikePowerShell(trimmed) && isPowerShellAvailable()) {
    debug('[Mode] Using PowerShell validator for command:', trimmed)
    return getPowerShellRejectionReason(trimmed, config, writeScope)
  }
  return judgeByBash(trimmed, config, writeScope)
}

/**
 * Passes no write scope, so no folder is open for output here.
 */
export const isReadOnlyBashCommandWithConfig = (command: string, config: MergedPermissionsConfig): boolean =>
  getBashRejectionReason(command, config) === null

/** The same by the rules alone: what the user has approved for always may write. */
export const isReadOnlyByRules = (command: string, config: MergedPermissionsConfig): boolean =>
  isReadOnlyBashCommandWithConfig(command, {
    ...config,
    readOnlyBashPatterns: config.readOnlyBashPatterns.filter(pattern => !isApproval(pattern)),
  })

function judgeByBash(
  command: string,
  config: MergedPermissionsConfig,
  writeScope: WriteScope | undefined,
): BashRejectionReason | null {
  const isWindows = host.platform === 'win32'
  // Has to come before the Bash check, which would take `copy a b` for an ordinary command named
  // copy.
  if (isWindows && looksLikeCmdBuiltin(command)) {
    const error =
      'Windows CMD syntax (if/for/set/copy/move) is not supported in Explore mode. Use PowerShell equivalents or bash commands instead.'
    return { type: 'parse_error', error }
  }
  // Only the check sees the rewritten text: `cat C:\a\b.txt` is judged as `cat C:/a/b.txt`.
  const text = isWindows ? normalizeWindowsPathsForBashParser(command) : command
  // Bash drops the backslashes of an unquoted path, so its output would land somewhere else.
  const scope = text === command ? writeScope : undefined
  // An unquoted `> C:\plans\a.txt` is changed by the rewrite and so loses the scope; the same path
  // in quotes is left alone and keeps it.
  const { allowed, reason } = validateBashCommand(text, config.readOnlyBashPatterns, scope)
  if (allowed) {
    debug('[Mode] Command allowed via AST validation:', command)
    return null
  }
  if (reason) return translateReason(reason, config)
  debug('[Mode] Unexpected: AST rejected but no reason provided')
  // Without a reason the whole command is reported, as returning null here would let it run.
  return rejectWhole(command, config)
}

export function getPowerShellRejectionReason(
  command: string,
  config: MergedPermissionsConfig,
  writeScope?: WriteScope,
): BashRejectionReason | null {
  // The write scope isn't used for PowerShell; it is only handed on if the check falls back to
  // Bash.
  const { allowed, reason } = validatePowerShellCommand(command, config.readOnlyBashPatterns)
  if (allowed) {
    debug('[Mode] PowerShell command allowed via AST validation:', command)
    return null
  }
  // Callers can come here directly, without the availability test in getBashRejectionReason, so
  // this case is handled here as well.
  if (reason?.type === 'powershell_unavailable') {
    debug('[Mode] PowerShell unavailable, falling back to bash validation')
    return judgeByBash(command, config, writeScope)
  }
  if (reason) return translateReason(reason, config)
  debug('[Mode] Unexpected: PowerShell AST rejected but no reason provided')
  return rejectWhole(command, config)
}

/**
 * Needs a key for each reason type that reaches the default branch of translateReason; under
 * strict checks a gap is a type error there.
 */
const SUBSTITUTIONS = {
  command_expansion: '$()',
  process_substitution: '<() or >()',
  parameter_expansion: `\${} / $VAR`,
  env_assignment: 'VAR=value',
  wildcard_option: 'leading wildcard',
  subexpression: '$()',
  script_block: '{ }',
  invoke_expression: 'Invoke-Expression',
  dot_sourcing: '. (dot-sourcing)',
  powershell_unavailable: 'PowerShell',
} as const

function translateReason(reason: ValidationReason, config: MergedPermissionsConfig): BashRejectionReason {
  switch (reason.type) {
    case 'parse_error':
      return reason
    case 'redirect': {
      const { op = '>', target, explanation } = reason
      const operator = { type: 'dangerous_operator', operator: op, operatorType: 'redirect', explanation } as const
      // The key is left out, not set to undefined, when the redirect has no literal target.
      return target === undefined ? operator : { ...operator, target }
    }
    case 'background_execution':
    case 'assignment': {
      const operator = reason.type === 'assignment' ? '=' : '&'
      return { type: 'dangerous_operator', operator, operatorType: 'chain', explanation: reason.explanation }
    }
    case 'unsafe_command':
      return rejectCommand(reason.command, config)
    default: {
      const { type, explanation } = reason
      return { type: 'dangerous_substitution', pattern: SUBSTITUTIONS[type], explanation }
    }
  }
}

/**
 * Adds to the plain refusal what the patterns tell about this one command. The spread must come
 * first, or its empty pattern list would replace the one found here.
 */
function rejectCommand(command: string, config: MergedPermissionsConfig): BashRejectionReason {
  const { readOnlyBashPatterns: patterns } = config
  const mismatchAnalysis = analyzePatternMismatch(command, patterns)
  return {
    ...rejectWhole(command, config),
    relevantPatterns: findRelevantPatterns(command, patterns),
    ...(mismatchAnalysis && { mismatchAnalysis }),
  }
}

function rejectWhole(
  command: string,
  config: MergedPermissionsConfig,
): BashRejectionReason & { type: 'no_safe_pattern' } {
  const commandHint = findBlockedCommandHint(command, config)
  return { type: 'no_safe_pattern', command, relevantPatterns: [], ...(commandHint && { commandHint }) }
}

const firstWord = (command: string): string => /\S+/.exec(command)?.[0].toLowerCase() ?? ''

function findRelevantPatterns(command: string, patterns: readonly PatternInfo[]): PatternInfo[] {
  const word = firstWord(command)
  // An empty string is contained in any source, so without this the first three patterns would
  // count as relevant.
  if (!word) return []
  // A plain substring search in the pattern's source, so "cat" also finds "concat".
  const relevant = patterns.filter(({ source }) => source.toLowerCase().includes(word))
  return relevant.slice(0, 3).map(({ source, comment }) => ({ source, ...(comment && { comment }) }))
}

function findBlockedCommandHint(
  command: string,
  { blockedCommandHints }: MergedPermissionsConfig,
): CompiledBlockedCommandHint | undefined {
  // Drops the folder, so `/bin/RM -rf x` looks up the hint for "rm". Hints must therefore name
  // their command in lower case.
  const name = firstWord(command).split('/').at(-1)
  // The first fitting hint wins. One without a regex applies to any use of its command; one with a
  // regex is skipped when the command matches it.
  return blockedCommandHints.find(hint => hint.command === name && !hint.whenNotMatchingRegex?.test(command))
}
