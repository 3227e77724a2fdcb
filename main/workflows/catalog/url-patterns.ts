import { type Context, createContext, Script } from 'node:vm'

const TIME_LIMIT_MS = 50

const test = new Script('new RegExp(pattern, "i").test(text)')
let context: Context | undefined

/**
 * Holds the regular expressions of manifests against one text. A careless one can backtrack for minutes, and only `vm`
 * can stop it. What takes too long or doesn't compile is no match.
 */
export function createPatternMatcher(text: string): (pattern: string) => boolean {
  const known = new Map<string, boolean>()
  return pattern => {
    const isMatch = known.get(pattern) ?? matchesInTime(pattern, text)
    known.set(pattern, isMatch)
    return isMatch
  }
}

function matchesInTime(pattern: string, text: string): boolean {
  context ??= createContext()
  try {
    return test.runInContext(Object.assign(context, { pattern, text }), { timeout: TIME_LIMIT_MS }) === true
  } catch {
    return false
  } finally {
    context.text = ''
  }
}
