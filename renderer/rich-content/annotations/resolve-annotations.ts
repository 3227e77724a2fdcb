import type { MessageAnnotation } from '../../../common/sessions/message-annotation'
import { findSelector } from './annotation-notes'
import type { TextRange } from './text-offsets'

interface Quote {
  exact: string
  prefix?: string
  suffix?: string
}

export interface ResolvedAnnotation {
  annotation: MessageAnnotation
  range: TextRange
  method: 'text-position' | 'text-quote'
}

export interface UnresolvedAnnotation {
  annotation: MessageAnnotation
  reason: 'missing-selectors' | 'invalid-position' | 'quote-not-found'
}

const collapse = (text = '') => text.replace(/\s+/g, ' ')

/** Each run of whitespace becomes one blank. `map` tells for each character where it came from. */
export function normalizeWhitespaceWithMap(input: string): { text: string; map: number[] } {
  const map: number[] = []
  let next = 0
  for (const { index, 0: run } of input.matchAll(/\s{2,}/g)) {
    while (next <= index) map.push(next++)
    next = index + run.length
  }
  while (next < input.length) map.push(next++)
  return { text: collapse(input), map }
}

function findInContext(text: string, { exact, prefix = '', suffix = '' }: Quote): TextRange | null {
  const found = text.indexOf(prefix + exact + suffix)
  return found < 0 ? null : { start: found + prefix.length, end: found + prefix.length + exact.length }
}

/** A search in one text, which is normalised once at most, however many quotes need it. */
function quoteSearch(fullText: string) {
  let normalized: ReturnType<typeof normalizeWhitespaceWithMap> | undefined
  return (quote: Quote): TextRange | null => {
    if (!quote.exact) return null
    const literal = findInContext(fullText, quote)
    if (literal) return literal
    normalized ??= normalizeWhitespaceWithMap(fullText)
    const { text, map } = normalized
    const found = findInContext(text, {
      exact: collapse(quote.exact),
      prefix: collapse(quote.prefix),
      suffix: collapse(quote.suffix),
    })
    return found && { start: map[found.start] ?? 0, end: (map[found.end - 1] ?? 0) + 1 }
  }
}

/** The first place where the quote stands in its context, literally or else with other whitespace. */
export const findQuoteRange = (fullText: string, quote: Quote) => quoteSearch(fullText)(quote)

const fits = ({ start, end }: TextRange, text: string) =>
  Number.isInteger(start) && Number.isInteger(end) && 0 <= start && start < end && end <= text.length

/**
 * Where records lie in the text as it is drawn now. That text changes by itself, as when a diagram takes the place of
 * its code, so a position at which other words stand counts only when the quote is found nowhere.
 */
export function resolveTextAnnotations(fullText: string, annotations: readonly MessageAnnotation[] = []) {
  const search = quoteSearch(fullText)
  const resolved: ResolvedAnnotation[] = []
  const unresolved: UnresolvedAnnotation[] = []
  for (const annotation of annotations) {
    const stored = findSelector(annotation, 'text-position')
    const quote = findSelector(annotation, 'text-quote')
    const position = stored && fits(stored, fullText) ? { start: stored.start, end: stored.end } : undefined
    const isInPlace = position && fullText.slice(position.start, position.end) === quote?.exact
    const quoted = quote && !isInPlace ? search(quote) : null
    if (quoted) resolved.push({ annotation, range: quoted, method: 'text-quote' })
    else if (position) resolved.push({ annotation, range: position, method: 'text-position' })
    else if (annotation.target.selectors.length === 0) unresolved.push({ annotation, reason: 'missing-selectors' })
    else unresolved.push({ annotation, reason: quote?.exact ? 'quote-not-found' : 'invalid-position' })
  }
  return { resolved, unresolved }
}

/** Whether exactly this range has a mark. Records count where they lie now, not where they were made. */
export const hasExistingTextRangeAnnotation = (
  fullText: string,
  annotations: readonly MessageAnnotation[],
  { start, end }: TextRange,
) =>
  resolveTextAnnotations(fullText, annotations).resolved.some(({ range }) => range.start === start && range.end === end)
