import { matchesInTime } from '../../config/regex-safety'

/** Shorter than usual: all apps together have many patterns, and each search tries them. */
const LONGEST_MATCH_MS = 50

/** Holds the regular expressions of manifests against one text, each once. */
export function createPatternMatcher(text: string): (pattern: string) => boolean {
  const known = new Map<string, boolean>()
  return pattern => {
    const isMatch = known.get(pattern) ?? matchesInTime(pattern, text, 'i', LONGEST_MATCH_MS)
    known.set(pattern, isMatch)
    return isMatch
  }
}
