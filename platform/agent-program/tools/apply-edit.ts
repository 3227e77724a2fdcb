/**
 * Replaces a quoted piece of text in a string, without touching any file. applyEdit refuses edits
 * that are empty, without effect, not found or ambiguous, and throws a message that helps the
 * model to correct its call. The helpers serve these messages: one finds the lines of the
 * occurrences, the other looks for a place that differs only in white space.
 */
export interface TextEdit {
  old_string: string
  new_string: string
  replace_all?: boolean
}

/** The text after a replacement. The failures tell the model what to send instead. */
export function applyEdit(text: string, { old_string, new_string, replace_all }: TextEdit): string {
  if (old_string === new_string) throw new Error('old_string and new_string are the same: there is nothing to change.')
  if (old_string === '') throw new Error('old_string is empty. Quote the text to replace, or use Write for a new file.')
  const first = text.indexOf(old_string)
  if (first === -1) throw new Error(notFoundText(text, old_string))
  // The replacement is a function because replaceAll would expand patterns such as $& in a plain
  // string.
  if (replace_all) return text.replaceAll(old_string, () => new_string)
  const places = lineNumbersOf(text, old_string)
  if (places.length > 1) {
    throw new Error(
      `old_string occurs ${places.length} times (lines ${places.slice(0, 10).join(', ')}${places.length > 10 ? ', …' : ''}). ` +
        'Quote more of the text around the right place, or set replace_all to change them all.',
    )
  }
  return text.slice(0, first) + new_string + text.slice(first + old_string.length)
}

function lineNumbersOf(text: string, part: string): number[] {
  const lines: number[] = []
  let line = 1
  let counted = 0
  for (let at = text.indexOf(part); at !== -1; at = text.indexOf(part, at + part.length)) {
    for (let end = text.indexOf('\n', counted); end !== -1 && end < at; end = text.indexOf('\n', counted)) {
      line++
      counted = end + 1
    }
    lines.push(line)
  }
  return lines
}

function notFoundText(text: string, wanted: string): string {
  const reason = 'old_string was not found in the file.'
  if (/^\s*\d+\t/.test(wanted)) return `${reason} Leave out the line numbers that Read puts before each line.`
  // The usual slip is other white space: then the real text helps more than reading the file again.
  const lines = text.split('\n')
  const wantedLines = wanted.trim().split('\n').map(withoutSpace)
  // Compares line by line with all white space removed, so a line indented by blanks matches the
  // same one indented by a tab. Lines past the end of the file count as empty.
  const start = lines.findIndex((_, index) =>
    wantedLines.every((line, i) => withoutSpace(lines[index + i] ?? '') === line),
  )
  if (start === -1) return `${reason} Read the file again: the text must match exactly, blanks and line ends included.`
  const real = lines.slice(start, start + wantedLines.length).join('\n')
  return `${reason} Only blanks or tabs differ from line ${start + 1}, which reads:\n${real}`
}

function withoutSpace(line: string): string {
  return line.replace(/\s+/g, '')
}
