/** On one line. Only the first characters are read, so a long text isn't tidied as a whole; single blanks stay as they are. */
const toLine = (text: string, limit: number): string =>
  text
    .slice(0, limit * 4)
    .replace(/[^\S ]\s*| \s+/g, ' ')
    .trim()

/** Ends with `end` when something is missing, and never in the middle of a character. */
const cut = (line: string, limit: number, kept: number, end: string): string =>
  line.length > limit ? line.slice(0, kept).replace(/[\uD800-\uDBFF]$/, '') + end : line

/** Of a tool's result or an agent run's input: up to 160 characters on one line. */
export const summarizeToolContent = (text: string): string => cut(toLine(text, 160), 160, 157, '...')

/** A text as a label shows it; nothing when it is blank. */
export const getVisibleText = (text: string | undefined, limit = 42): string | undefined =>
  cut(toLine(text ?? '', limit), limit, limit, '…') || undefined
