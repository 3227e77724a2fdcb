/** A repeated group with a repetition inside takes exponential time on some texts. */
export const CATASTROPHIC_BACKTRACKING_PATTERNS: readonly RegExp[] = [/\([^)]*[+*][^)]*\)[+*]/, /\([^)]*[+*][^)]*\)\{/]

export function validateRegex(pattern: string): RegExp | undefined {
  try {
    return new RegExp(pattern)
  } catch {
    return undefined
  }
}

export const escapeRegexLiteral = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
