/*
 * Changes one piece of text in an existing file and shows the model the result. The path is
 * resolved and checked, the file read with its encoding and state, and the edit applied in memory;
 * replaceFile comes last, so an edit that doesn't fit leaves the file as it was. The answer quotes
 * the changed place with line numbers, found by comparing the lines from both ends.
 */
import { z } from 'zod'
import { applyEdit } from './apply-edit'
import { defineTool } from './define-tool'
import { resolveToolPath, statFile } from './file-paths'
import { cutLine } from './line-range'
import { readEditableText, replaceFile } from './text-files'

export const editSchema = z.object({
  old_string: z.string().describe('The text to replace, exactly as it stands in the file'),
  new_string: z.string().describe('The text to put in its place'),
  replace_all: z.boolean().optional().describe('Replace every occurrence, as when renaming'),
})

export const editTool = defineTool({
  name: 'Edit',
  description: `Replaces a piece of text in a file.

- Read the file first. \`old_string\` must match the file exactly, with its indentation, but without the line numbers that Read shows.
- \`old_string\` must occur only once: take in as many lines around it as needed, or set \`replace_all\` to change every occurrence.
- For several changes in one file use MultiEdit.`,
  input: z.object({ file_path: z.string().describe('The file, best as an absolute path'), ...editSchema.shape }),
  isReadOnly: false,
  async run({ file_path, ...edit }, { cwd, knownFiles }) {
    const path = resolveToolPath(file_path, cwd)
    await statFile(path, cwd)
    // encode and state belong to this very reading. They go to replaceFile with the new text, so
    // the file must not be read anew in between.
    const { text, encode, state } = await readEditableText(path)
    const changed = applyEdit(text, edit)
    await replaceFile(path, encode(changed), state, knownFiles)
    return { content: `Changed ${path}:\n${changedLines(text, changed)}` }
  },
})

const LINES_AROUND = 3
const MOST_LINES_SHOWN = 40
const LONGEST_LINE_SHOWN = 500

/** The place of the first change as the file now reads, for a check without another Read. */
function changedLines(before: string, after: string): string {
  const [old, now] = [before.split('\n'), after.split('\n')]
  let first = 0
  while (first < now.length && old[first] === now[first]) first++
  let same = 0
  // The limit keeps the equal lines at the end from overlapping those at the beginning. When a\na
  // becomes a, one line is equal from the top, and without the limit it would be counted from the
  // bottom again.
  while (same < Math.min(old.length, now.length) - first && old.at(-1 - same) === now.at(-1 - same)) same++
  const start = Math.max(0, first - LINES_AROUND)
  const end = Math.min(now.length, now.length - same + LINES_AROUND, start + MOST_LINES_SHOWN)
  return now
    .slice(start, end)
    .map((line, index) => `${String(start + index + 1).padStart(5)}\t${cutLine(line, LONGEST_LINE_SHOWN)}`)
    .join('\n')
}
