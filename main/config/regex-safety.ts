import { setFlagsFromString } from 'node:v8'
import { type Context, createContext, Script } from 'node:vm'
import { type AST, parseRegExpLiteral, visitRegExpAST } from '@eslint-community/regexpp'

/** By the clock: on a busy machine a harmless match can take a hundred times its usual part of a millisecond. */
const LONGEST_MATCH_MS = 500

/** No time limit stops the engine as it compiles a pattern, which takes a minute for thousands of nested groups. */
const MOST_GROUPS = 300

/** As in (a+)+, also through further groups. On some texts it takes exponential time. */
export const repeatsRepetition = (regex: RegExp): boolean =>
  isAnyRepeated(regex, node => node.type === 'Quantifier' && node.max > 1 && node.min !== node.max)

/** As in (a|a)+. */
export const repeatsChoice = (regex: RegExp): boolean =>
  isAnyRepeated(regex, node => 'alternatives' in node && node.alternatives.length > 1)

function isAnyRepeated(regex: RegExp, isMeant: (node: AST.Quantifier | AST.Group | AST.CapturingGroup) => boolean) {
  let repetitions = 0
  let isFound = false
  const enterGroup = (group: AST.Group | AST.CapturingGroup) => {
    isFound ||= repetitions > 0 && isMeant(group)
  }
  visitRegExpAST(parseRegExpLiteral(regex), {
    onQuantifierEnter(quantifier) {
      isFound ||= repetitions > 0 && isMeant(quantifier)
      if (quantifier.max > 1) repetitions += 1
    },
    onQuantifierLeave({ max }) {
      if (max > 1) repetitions -= 1
    },
    onGroupEnter: enterGroup,
    onCapturingGroupEnter: enterGroup,
  })
  return isFound
}

const match = new Script('new RegExp(pattern, flags).test(text)')
const matchAll = new Script(
  'JSON.stringify(Array.from(text.matchAll(new RegExp(pattern, flags)), found => [...found]))',
)
/** Made at first use: it takes milliseconds, which a start doesn't have. */
let matchContext: Context | undefined

/**
 * Whether a pattern that somebody wrote finds something in a text. No check sees every pattern that takes ages, so the
 * engine is stopped after a while. That counts as no match, and so does a pattern that doesn't compile.
 */
export function matchesInTime(pattern: string, text: string, flags = '', longestMs = LONGEST_MATCH_MS): boolean {
  try {
    return runInTime(match, { pattern, flags, text }, longestMs) === true
  } catch {
    return false
  }
}

/** Every match with its groups, which are null where they took no part. Throws when it takes too long. */
export const matchAllInTime = (pattern: string, flags: string, text: string): (string | null)[][] =>
  JSON.parse(String(runInTime(matchAll, { pattern, flags, text }, LONGEST_MATCH_MS)))

function runInTime(script: Script, values: Record<'pattern' | 'flags' | 'text', string>, longestMs: number): unknown {
  if (values.pattern.split('(').length > MOST_GROUPS) throw new RangeError('The pattern has too many groups')
  matchContext ??= createContext()
  // Optimising a?a?a?…aaa… would take minutes, too.
  setFlagsFromString('--no-regexp-optimization')
  try {
    return script.runInContext(Object.assign(matchContext, values), { timeout: longestMs })
  } finally {
    setFlagsFromString('--regexp-optimization')
    matchContext.text = ''
  }
}

export function validateRegex(pattern: string): RegExp | undefined {
  try {
    return new RegExp(pattern)
  } catch {
    return undefined
  }
}

export const escapeRegexLiteral = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
