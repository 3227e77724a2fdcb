/** Something to look for in a text, in small letters. */
export interface QuestionPiece {
  text: string
  /** Whether a word has to begin there: "age" doesn't stand in "package". */
  startsWord: boolean
  /** Whether it has to end there too, or may have another ending: "receipts" are found by "receipt". */
  endsWord: 'yes' | 'any-ending' | 'no'
}

/** Writings without blanks, and Korean, whose words change at their ends. */
const UNSPACED = String.raw`\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Thai}`
const WORD = String.raw`(?:(?![${UNSPACED}])[\p{L}\p{M}\p{N}])+`

const UNSPACED_CHARACTER = new RegExp(`[${UNSPACED}]`, 'u')
const RUNS = new RegExp(`(?<unspaced>[${UNSPACED}]+)|${WORD}`, 'gu')
/** Such as "b-217", "2024-03-15" or "read-only". */
const CODES = new RegExp(`${WORD}(?:[-._/:+@]${WORD})+`, 'gu')
const ENDINGS = ['', 's', 'es', 'e', 'ed', 'd', 'ing', 'y', 'ies']

/** They say that something is asked, not what. Answers seldom have them, so they would count as rare words. */
const ASKING = new RegExp(
  [
    '请问|告诉我|帮我|我想知道|查一下|一下|是不是|有没有|能不能|可不可以|是否|吗|呢',
    '[是有要在]?(?:什么(?:时候|意思)?|怎么[样办]?|怎样|如何|多少|多久|多长时间|哪[里儿个些]?|为什么|为何|谁)[是的]?',
    String.raw`\bhow (?:much|many|long|often|old|far)\b`,
    String.raw`\b(?:what|which|who|whom|whose|where|when|why|how|is|are|was|were|be|do|does|did|can|could|should|would|will)\b`,
    String.raw`\b(?:may|must|have|has|had|the|an?|of|to|in|on|at|by|for|and|or|i|me|my|we|our|you|your|its|this|that)\b`,
    String.raw`\b(?:there|with|from|as|not|if|please|tell|about)\b`,
  ].join('|'),
  'g',
)

/** Never empty for a question that isn't. */
export function questionPieces(question: string): QuestionPiece[] {
  const phrase = question.toLowerCase()
  const pieces = piecesOf(phrase.replace(ASKING, ' '))
  if (pieces.length > 0) return pieces
  const all = piecesOf(phrase)
  return all.length > 0 ? all : [{ text: phrase.trim(), startsWord: false, endsWord: 'no' }]
}

function piecesOf(text: string): QuestionPiece[] {
  const pieces = new Map<string, QuestionPiece>()
  const add = (piece: string, startsWord: boolean, endsWord: QuestionPiece['endsWord']) =>
    pieces.set(piece, { text: piece, startsWord, endsWord })

  for (const [code] of text.matchAll(CODES)) add(code, true, 'yes')
  for (const { 0: run, index, groups } of text.matchAll(RUNS)) {
    const characters = [...run]
    if (groups?.unspaced) {
      for (let place = 1; place < characters.length; place++)
        add(characters.slice(place - 1, place + 1).join(''), false, 'no')
      if (characters.length === 1) add(run, false, 'no')
      continue
    }
    // "货品59" and "59号": by themselves the digits are found in every price.
    const [before = '', after = ''] = [text[index - 1], text[index + run.length]]
    if (UNSPACED_CHARACTER.test(before)) add(before + run, false, 'yes')
    if (UNSPACED_CHARACTER.test(after)) add(run + after, true, 'no')
    if (characters.length > 1) addWord(run, add)
  }
  return [...pieces.values()]
}

function addWord(word: string, add: (piece: string, startsWord: boolean, endsWord: QuestionPiece['endsWord']) => void) {
  const stem = word.replace(/(?:ies|es|ed|ing|[sey])$/, '')
  if (/^[a-z]{3,}$/.test(stem)) add(stem, true, 'any-ending')
  else add(word, true, 'yes')
}

export const isWordEnding = (letters: string): boolean => ENDINGS.includes(letters)

let wordUnits: Uint8Array | undefined

/** By code unit: 1 for what a word is made of, where words have blanks between them. */
export function unitsOfWords(): Uint8Array {
  if (wordUnits) return wordUnits
  const units = new Uint8Array(0x10000)
  const all = Array.from(units, (_, unit) => String.fromCharCode(unit)).join('')
  for (const { 0: run, index } of all.matchAll(new RegExp(WORD, 'gu'))) units.fill(1, index, index + run.length)
  wordUnits = units
  return units
}
