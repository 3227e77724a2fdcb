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
  if (isCode || line.length > LONGEST_LINE) return text
  const closed = closeLink(line)
  return closed === line ? text : text.slice(0, lineStart) + closed
}

const closeLink = (line: string): string => closeCode(line.replace(/(?<!!)\[([^[\]]+)\]\([^()\s]*$/, '$1'))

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
