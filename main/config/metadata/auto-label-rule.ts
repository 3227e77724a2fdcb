import { matchAllInTime, repeatsRepetition } from '../regex-safety'

export interface AutoLabelRuleCheck {
  valid: boolean
  errors: string[]
  warnings: string[]
}

/** Checks a pattern that will scan every message for label values. */
export function validateAutoLabelRule(pattern: string, flags?: string): AutoLabelRuleCheck {
  const effectiveFlags = !flags ? 'gi' : flags.includes('g') ? flags : `${flags}g`
  let regex: RegExp
  let groupCount: number
  try {
    regex = new RegExp(pattern, effectiveFlags)
    // With an empty alternative the pattern matches the empty text, and the match lists every capture group.
    groupCount = (matchAllInTime(`${pattern}|`, effectiveFlags, '')[0]?.length ?? 1) - 1
  } catch (error) {
    const reason = error instanceof Error ? error.message : 'Unknown error'
    return { valid: false, errors: [`Invalid regex pattern: ${reason}`], warnings: [] }
  }
  const isRisky = repeatsRepetition(regex)
  return {
    valid: !isRisky,
    errors: isRisky
      ? [
          'Pattern contains nested quantifiers which can cause catastrophic backtracking (ReDoS). Simplify the pattern to avoid nested repetition like (a+)+.',
        ]
      : [],
    warnings:
      groupCount === 0
        ? [
            'Pattern has no capture groups. The entire match will be used as the label value. Add capture groups (parentheses) to extract specific parts.',
          ]
        : [],
  }
}
