/*
 * Applies a list of replacements to one file as a single write. The text is read once, goes
 * through the edits in memory, and is written back after the last edit has fitted.
 */
import { z } from 'zod'
import { errorText } from '../../../common/error-text'
import { applyEdit } from './apply-edit'
import { defineTool } from './define-tool'
import { editSchema } from './edit'
import { resolveToolPath, statFile } from './file-paths'
import { readEditableText, replaceFile } from './text-files'

export const multiEditTool = defineTool({
  name: 'MultiEdit',
  description: `Makes several replacements in one file, in the given order.

- Each edit follows the rules of Edit and sees the text that the edits before it have left.
- Either all edits are made or none: when one does not fit, the file stays as it was.`,
  input: z.object({
    file_path: z.string().describe('The file, best as an absolute path'),
    edits: z.array(editSchema).min(1).describe('The replacements, in order'),
  }),
  isReadOnly: false,
  async run({ file_path, edits }, { cwd, knownFiles }) {
    const path = resolveToolPath(file_path, cwd)
    await statFile(path, cwd)
    const { text, encode, state } = await readEditableText(path)
    // The result of one edit is the input of the next, so the order counts, and a later edit has
    // to quote text as the earlier ones left it.
    const changed = edits.reduce((current, edit, index) => {
      try {
        return applyEdit(current, edit)
      } catch (error) {
        const reason = errorText(error)
        // Index 1 of three edits reads "Edit 2 of 3". The throw leaves before replaceFile is
        // reached.
        throw new Error(`Nothing was changed. Edit ${index + 1} of ${edits.length} does not fit: ${reason}`)
      }
    }, text)
    await replaceFile(path, encode(changed), state, knownFiles)
    return { content: `Made ${edits.length} ${edits.length === 1 ? 'change' : 'changes'} in ${path}` }
  },
})
