import { ShellSyntaxError, type WordToken } from './tokens'

/** More words than this are not worth judging. */
const MAX_WORDS = 256

/**
 * The words that the shell makes of a word with brace lists: a{b,c} gives ab and ac. Forms in which shells differ are
 * a ShellSyntaxError.
 */
export function expandWordBraces({ text, marks, quotedFrom }: WordToken): string[] {
  const specials = new Map(marks.map(at => [at, text[at]]))
  const hasBraces = marks.some(at => text[at] === '{')
  const hasList = marks.some(at => text[at] === ',') || text.includes('..')
  if (!hasBraces || !hasList) return [text]

  let at = 0
  let count = 0

  /** Reads up to the end, or to the "}" that closes the group around it. */
  function readAlternatives(isGroup: boolean): string[][] {
    const alternatives: string[][] = []
    let words = ['']
    for (; at < text.length; at++) {
      const special = specials.get(at)
      if (special === '{') words = combine(words, readGroup())
      else if (special === '}') {
        if (!isGroup) break
        return [...alternatives, words]
      } else if (special === ',' && isGroup) {
        alternatives.push(words)
        words = ['']
      } else {
        const start = at
        while (at + 1 < text.length && !'{},'.includes(specials.get(at + 1) ?? 'none')) at++
        words = words.map(word => word + text.slice(start, at + 1))
      }
    }
    if (isGroup || at < text.length) throw new ShellSyntaxError('The braces of a word are not balanced')
    return [words]
  }

  function readGroup(): string[] {
    if (++count > MAX_WORDS) throw new ShellSyntaxError('A word has too many brace lists')
    const start = ++at
    const alternatives = readAlternatives(true)
    if (alternatives.length > 1) return alternatives.flat()
    const content = text.slice(start, at)
    // Without a comma or a range the braces stand for themselves.
    if (!content.includes('..')) return (alternatives[0] ?? []).map(word => `{${word}}`)
    if (quotedFrom !== undefined) throw new ShellSyntaxError('A range stands in a quoted word')
    return expandRange(content)
  }

  return readAlternatives(false).flat()
}

function combine(heads: string[], tails: string[]): string[] {
  if (heads.length * tails.length > MAX_WORDS) throw new ShellSyntaxError('A brace list makes too many words')
  return heads.flatMap(head => tails.map(tail => head + tail))
}

function expandRange(content: string): string[] {
  const numbers = /^(-?[1-9]\d{0,8}|0)\.\.(-?[1-9]\d{0,8}|0)$/.exec(content)
  const letters = /^([a-z])\.\.([a-z])$/.exec(content) ?? /^([A-Z])\.\.([A-Z])$/.exec(content)
  const [, first = '', last = ''] = numbers ?? letters ?? []
  if (!first) throw new ShellSyntaxError(`The range {${content}} is not supported`)
  const from = numbers ? Number(first) : first.charCodeAt(0)
  const to = numbers ? Number(last) : last.charCodeAt(0)
  const length = Math.abs(to - from) + 1
  if (length > MAX_WORDS) throw new ShellSyntaxError('A brace list makes too many words')
  return Array.from({ length }, (_, index) => {
    const value = from + (to > from ? index : -index)
    return numbers ? String(value) : String.fromCharCode(value)
  })
}
