/** A longer line is no sentence. */
const LONGEST_LINE = 4000
const FENCE = /^[ \t>]*(?:(?:[-*+]|\d+[.)])[ \t]+)*(?:```|~~~)/gm

/**
 * Ends what the last line of a growing text has begun: bold words, code and links. Without this their marks would show
 * until the other half of the pair has arrived.
 */
export function closeOpenMarks(text: string): string {
  const lineStart = text.lastIndexOf('\n') + 1
  const line = text.slice(lineStart)
  const isCode = (text.match(FENCE)?.length ?? 0) % 2 === 1
  if (isCode) return text
  const whole = withoutOpenEnd(line)
  const closed = whole.length > LONGEST_LINE ? whole : closeLink(whole)
  return closed === line ? text : text.slice(0, lineStart) + closed
}

const OPEN_PICTURE = /^!\[[^\]]*(?:\](?:\([^)]*)?)?$/
const OPEN_TAG = /^<(?:\/?[a-z][\w-]*|\/|[a-z][\w-]*\s+[a-z-]+=[^>]*)?$/i

/** Without a picture, a tag or a formula whose end is on its way. A picture's address can be the whole picture. */
function withoutOpenEnd(line: string): string {
  const formulas = line.split('$$')
  const starts = [
    OPEN_PICTURE.test(line.slice(line.lastIndexOf('!['))) ? line.lastIndexOf('![') : -1,
    OPEN_TAG.test(line.slice(line.lastIndexOf('<'))) ? line.lastIndexOf('<') : -1,
    line.lastIndexOf('\\(') > line.lastIndexOf('\\)') ? line.lastIndexOf('\\(') : -1,
    formulas.length % 2 === 0 ? line.lastIndexOf('$$') : -1,
  ].filter(start => start >= 0)
  const start = Math.min(...starts)
  // Code is about such marks.
  const inCode = (line.slice(0, start).match(/`/g)?.length ?? 0) % 2 === 1
  return starts.length > 0 && !inCode ? line.slice(0, start) : line
}

const closeLink = (line: string): string => closeCode(line.replace(OPEN_LINK, '$1'))

/** A path may hold blanks and brackets. */
const OPEN_LINK =
  /(?<!!)\[((?:[^[\]]|!\[[^[\]]*\]\([^()\s]*\))+)\]\((?:[^()\s]*|(?:~?\/|\.{1,2}\/|[a-z]:)(?:[^()\n]|\([^()\n]*\))*(?:\([^()\n]*)?)$/i

function closeCode(line: string): string {
  // Inside code other marks stand for themselves, and longer runs of backticks may hold single ones.
  const plain = line.replace(/(`+)(?!`).*?(?<!`)\1(?!`)/g, code => ' '.repeat(code.length))
  const open = /(`+)([^`]*)$/.exec(plain)
  if (!open) return closeBold(line, plain)
  const [run, ticks = '', code = ''] = open
  if (code.trim() === '') return line.slice(0, line.length - run.length)
  return ticks.length < 3 ? line + ticks : line
}

function closeBold(line: string, plain: string): string {
  if ((plain.match(/\*\*/g)?.length ?? 0) % 2 === 0) return line
  const said = plain.slice(plain.lastIndexOf('**') + 2)
  if (said.trim() === '') return line.replace(/\*\*\s*$/, '')
  // Half of the closing mark is there, or a blank before which none would count.
  return `${line.replace(/[\s*]+$/, '')}**`
}
