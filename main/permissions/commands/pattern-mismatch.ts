/*
 * Finds out how far a command gets through each pattern and explains where the best one stops. The
 * command's text goes to matchLongestPrefix once per pattern, the longest result wins, and the
 * word at that position is reported together with a suggestion if one fits.
 */
import { matchLongestPrefix } from './pattern-prefix'
import type { PatternInfo, PatternMismatchAnalysis } from './rejection-reason'

/** Where a command leaves the pattern that comes closest to it. A hint for the model, not a decision. */
export function analyzePatternMismatch(
  command: string,
  patterns: readonly PatternInfo[],
): PatternMismatchAnalysis | undefined {
  const text = command.trim()
  let best: { pattern: PatternInfo; length: number } | undefined
  for (const pattern of patterns) {
    // The prefix walk gives zero for a pattern that holds an assertion, so the outer anchors and
    // word boundaries have to go first. An anchor elsewhere in the pattern still leads to zero.
    const simplified = pattern.source.replace(/^\^/, '').replace(/\$$/, '').replaceAll('\\b', '')
    const length = matchLongestPrefix(simplified, text)
    // Of patterns that get equally far the first one stays, and a length of zero never counts as a
    // match.
    if (length > (best?.length ?? 0)) best = { pattern, length }
  }
  if (!best) return undefined
  const { pattern, length } = best
  const matchedPrefix = text.slice(0, length)
  // For "git -C /repo status" and a pattern that wants "git status", the prefix is "git " with
  // length 4 and the token is "-C". The token can begin inside a word, and is empty when the text
  // ends there.
  const failedToken = /\S+/.exec(text.slice(length))?.[0] ?? ''
  const suggestion = generateMismatchSuggestion(text, failedToken, pattern)
  return {
    matchedPrefix,
    failedAtPosition: length,
    failedToken,
    bestMatchPattern: { source: pattern.source, ...(pattern.comment && { comment: pattern.comment }) },
    ...(suggestion && { suggestion }),
  }
}

const COMMANDS_WITH_SUBCOMMANDS = new Set(['git', 'gh', 'docker', 'kubectl', 'npm', 'yarn', 'cargo'])
const READING_SUBCOMMANDS = ['status', 'log', 'diff', 'show', 'branch', 'list', 'view', 'get', 'describe']

function generateMismatchSuggestion(command: string, failedToken: string, pattern: PatternInfo): string | undefined {
  const [first = '', ...words] = command.split(/\s+/)
  const program = first.toLowerCase()
  if (COMMANDS_WITH_SUBCOMMANDS.has(program) && failedToken.startsWith('-')) {
    // Flags and words with a slash are passed over: in "git -C /repo status" this skips "-C" and
    // "/repo" and finds "status".
    const subcommand = words.find(word => !word.startsWith('-') && !word.includes('/'))
    return subcommand
      ? `The pattern expects \`${program} <subcommand>\` directly, but found flag \`${failedToken}\` first. Try running from within the target directory, or use: \`${program} ${subcommand} ...\``
      : `The pattern expects a subcommand after \`${program}\`, but found flag \`${failedToken}\`. Run from the target directory or switch to Ask/Execute mode.`
  }
  const comment = pattern.comment?.toLowerCase()
  if (!comment || failedToken.startsWith('-')) return undefined
  const token = failedToken.toLowerCase()
  const meant = READING_SUBCOMMANDS.find(
    name =>
      comment.includes(name) &&
      Math.abs(name.length - token.length) <= 2 &&
      name !== token &&
      name.slice(0, 2) === token.slice(0, 2),
  )
  return meant && `Did you mean \`${program} ${meant}\` instead of \`${program} ${failedToken}\`?`
}
