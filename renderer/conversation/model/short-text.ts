/** On one line. Nobody reads further than the first characters, so a long text isn't tidied as a whole. */
const toLine = (text: string, limit: number): string =>
  text
    .slice(0, limit * 20)
    .replace(/\s+/g, ' ')
    .trim()

/** Ends with `end` when something is missing, and never in the middle of a character. */
function cut(line: string, limit: number, kept: number, end: string): string {
  return line.length > limit ? line.slice(0, kept).replace(/[\uD800-\uDBFF]$/, '') + end : line
}

/** Of a tool's result or an agent run's input: up to 160 characters on one line. */
export const summarizeToolContent = (text: string): string => cut(toLine(text, 160), 160, 157, '...')

/** A text as a label shows it; nothing when it is blank. */
export function getVisibleText(text: string | undefined, limit = 42): string | undefined {
  return cut(toLine(text ?? '', limit), limit, limit, '…') || undefined
}
