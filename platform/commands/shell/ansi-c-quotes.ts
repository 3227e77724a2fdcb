import { ShellSyntaxError } from './tokens'

const ESCAPES: Readonly<Record<string, string>> = {
  a: '\x07',
  b: '\b',
  e: '\x1b',
  E: '\x1b',
  f: '\f',
  n: '\n',
  r: '\r',
  t: '\t',
  v: '\v',
  '\\': '\\',
  '"': '"',
  '?': '?',
}

const PART = /[^'\\]+|\\(?:([0-7]{1,3})|x([0-9a-fA-F]{1,2})|u([0-9a-fA-F]{1,4})|U([0-9a-fA-F]{1,8})|([abeEfnrtv\\"?]))/y

/**
 * The value of a text that began with $' and the place behind its closing quote. An escaped quote is refused: it closes
 * the text in a plain "sh", which knows no such texts.
 */
export function decodeAnsiCQuotes(text: string, start: number): { value: string; end: number } {
  let value = ''
  let at = start
  while (text[at] !== "'") {
    PART.lastIndex = at
    const part = PART.exec(text)
    if (!part) throw new ShellSyntaxError("A text in $'…' is not closed or not plain")
    at = PART.lastIndex
    const [all, octal, hex, shortCode, longCode, letter] = part
    const code = octal ? Number.parseInt(octal, 8) : Number.parseInt(hex ?? shortCode ?? longCode ?? '', 16)
    if (letter) value += ESCAPES[letter]
    else if (Number.isNaN(code)) value += all
    // Bytes above ASCII would have to be put together, and a zero byte cuts the text.
    else if (code === 0 || code > 0x10ffff || (code > 0x7f && (octal || hex))) {
      throw new ShellSyntaxError(`"${all}" in $'…' is not supported`)
    } else value += String.fromCodePoint(code)
  }
  return { value, end: at + 1 }
}
