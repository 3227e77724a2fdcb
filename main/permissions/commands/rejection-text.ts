/*
 * Turns a refusal into the text that the model reads, and gives hints about refused write targets.
 * A refused command goes through one switch on the reason's type; a command without a matching
 * pattern gets several blocks of lines, joined at the end. The hints come from comparing path
 * strings alone, so the folders needn't exist. Nothing is kept between calls.
 */
import { UNCLOSED_DOUBLE_QUOTE } from '../../../platform/commands/shell/word-lexer'
import type { MergedPermissionsConfig } from '../../config/permission-rules/safe-mode-config'
import type { BashRejectionReason } from './rejection-reason'

/** Why a command doesn't run in Explore, for the model. */
export function formatBashRejectionMessage(reason: BashRejectionReason, config: MergedPermissionsConfig): string {
  const switchHint = `Switch to Ask or Allow All mode (${config.shortcutHint}) to run it.`
  switch (reason.type) {
    case 'control_char':
      return `Bash command blocked: contains "${reason.char}" character. ${reason.explanation}. ${switchHint}`
    case 'dangerous_operator':
      // The explanation continues a sentence here, so it has to start with a verb, as "overwrites
      // file contents" does. In the other cases it stands as a sentence of its own, without the
      // final period.
      return `Bash command blocked: contains "${reason.operator}" operator. This ${reason.explanation}. Run commands separately or switch to Ask mode.`
    case 'dangerous_substitution':
      return `Bash command blocked: contains ${reason.pattern} syntax. ${reason.explanation}. ${switchHint}`
    case 'parse_error':
      return [
        `Bash command blocked: could not parse command safely (${reason.error}).`,
        ...(reason.error === UNCLOSED_DOUBLE_QUOTE ? SINGLE_QUOTE_ADVICE : []),
        '',
        switchHint,
      ].join('\n')
    case 'no_safe_pattern':
      // Without permission paths the guidance is an empty string that still takes a line, so two
      // blank lines come before the switch hint.
      return [...describeMissingPattern(reason), formatPermissionGuidance(config), '', switchHint].join('\n')
  }
}

const SINGLE_QUOTE_ADVICE = [
  '',
  'This looks like trouble with the quotes of the command, not necessarily unsafe intent.',
  'Try using single quotes for regex/text arguments instead of double quotes.',
  'Problematic patterns often involve `$` (and sometimes `)`) inside double-quoted strings.',
  'Example: `rg -n "a|b|$|c" ...` → `rg -n \'a|b|$|c\' ...`',
]

type MissingPattern = Extract<BashRejectionReason, { type: 'no_safe_pattern' }>

function describeMissingPattern({
  command,
  commandHint,
  mismatchAnalysis,
  relevantPatterns,
}: MissingPattern): string[] {
  const lines = [`Bash command \`${command}\` is not in the read-only allowlist.`]
  if (commandHint) {
    const { reason, context, tryInstead = [], example } = commandHint
    lines.push('', `Why: ${reason}`)
    if (context) lines.push(`Context: ${context}`)
    if (tryInstead.length > 0) lines.push('Try instead:', ...tryInstead.map(item => `  • ${item}`))
    if (example) lines.push(`Example: \`${example}\``)
  }
  // A mismatch analysis takes the place of the pattern list; the two don't appear together.
  if (mismatchAnalysis) {
    const { matchedPrefix, failedAtPosition, failedToken, suggestion, bestMatchPattern } = mismatchAnalysis
    lines.push('', `Matched: \`${matchedPrefix}\` (${failedAtPosition} chars)`)
    if (failedToken) lines.push(`Failed at: \`${failedToken}\` (position ${failedAtPosition})`)
    if (suggestion) lines.push('', suggestion)
    if (bestMatchPattern.comment) lines.push('', `Closest allowlist hint (heuristic): ${bestMatchPattern.comment}`)
  } else if (relevantPatterns.length > 0) {
    lines.push('', 'Heuristic relevant pattern(s):')
    for (const { source, comment } of relevantPatterns) {
      // Sources of up to 80 characters stay whole. One of 81 is cut to 77 plus three dots, which
      // makes 80 again.
      lines.push(`  Pattern: \`${source.length > 80 ? `${source.slice(0, 77)}...` : source}\``)
      if (comment) lines.push(`  → ${comment}`)
    }
    lines.push('', 'The command must match an allowlist pattern exactly from the start.')
  }
  return lines
}

function formatPermissionGuidance({ permissionPaths }: MergedPermissionsConfig): string {
  if (!permissionPaths) return ''
  const { workspacePath, appDefaultPath } = permissionPaths
  return [
    '',
    'To see what commands are allowed in Explore mode, read:',
    `  • ${workspacePath}`,
    ...(appDefaultPath ? [`  • ${appDefaultPath}`] : []),
  ].join('\n')
}

/**
 * Compared with a lowercased path, so the names must be in lower case.
 */
const CONFIG_FOLDER_NAMES = ['.korvane', '.drellis-agent']

/** What may have gone wrong with a write target in Explore. */
export function getPathHint(targetPath: string, plansFolderPath: string, dataFolderPath?: string): string | null {
  const comparable = (path: string) => path.replaceAll('\\', '/').toLowerCase()
  const target = comparable(targetPath)
  // The slashes on both sides keep a folder such as ".korvane-old" from matching.
  const holdsFolder = (suffix: string) => CONFIG_FOLDER_NAMES.some(name => target.includes(`/${name}/${suffix}`))

  // Comes before the comparison of sessions, so "/sessions/s2/a.md" gets this hint even when S1 is
  // current.
  if (target.includes('/sessions/') && !target.includes('/plans/') && !target.includes('/data/')) {
    return 'Hint: Write to the /plans/ or /data/ subfolder, not the session folder directly.'
  }
  // Taken from the path as given, so the hint shows "S1" in its own case while the comparison
  // below ignores case. If either path names no session, the check is skipped.
  const currentSession = /sessions\/([^/]+)/i.exec(plansFolderPath.replaceAll('\\', '/'))?.[1]
  const targetSession = /sessions\/([^/]+)/.exec(target)?.[1]
  if (currentSession && targetSession && targetSession !== currentSession.toLowerCase()) {
    return `Hint: Wrong session ID. Current session is "${currentSession}".`
  }
  if (holdsFolder('workspaces/') && !target.includes('/sessions/')) {
    return dataFolderPath
      ? 'Hint: In Explore mode, write intermediate data to dataFolderPath or plans to plansFolderPath; final outputs need execution mode.'
      : 'Hint: Write to the session plans folder, not the workspace root.'
  }
  // Reached for the plans folder of the current session too: inside a config folder with none of
  // the mistakes above, there is nothing to suggest.
  if (holdsFolder('')) return null
  return dataFolderPath
    ? 'Hint: Files must be written to plansFolderPath or dataFolderPath from <session_state>.'
    : 'Hint: Files must be written to the session plans folder. Use plansFolderPath from <session_state>.'
}
