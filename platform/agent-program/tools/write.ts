/*
 * Gives the agent a tool that creates a text file or replaces one whole. The path is resolved and
 * what stands there is examined before anything is written: only a regular file that does not look
 * binary may be replaced. The known state of the file then goes to `replaceFile` together with the
 * new text.
 */
import { statSync } from 'node:fs'
import { z } from 'zod'
import { decodeText, looksBinary } from '../text-decoding'
import { defineTool } from './define-tool'
import { resolveToolPath } from './file-paths'
import { knownState } from './known-files'
import { readStart, replaceFile } from './text-files'

export const writeTool = defineTool({
  name: 'Write',
  description: `Writes a whole file. Missing folders are made.

- An existing file is replaced only if you have read or written it as it is. Otherwise read it first, or take another name.
- To change part of an existing file use Edit.
- Write no summaries, notes or other documents that nobody asked for.`,
  input: z.object({
    file_path: z.string().describe('The file, best as an absolute path'),
    content: z.string().describe('The whole new text of the file'),
  }),
  isReadOnly: false,
  async run({ file_path, content }, { cwd, knownFiles }) {
    const path = resolveToolPath(file_path, cwd)
    // A missing file gives undefined instead of an error, and that decides between creating and
    // replacing.
    const old = statSync(path, { throwIfNoEntry: false })
    if (old && !old.isFile()) throw new Error(`${path} is no regular file and cannot be written.`)
    const start = old ? await readStart(path) : Buffer.alloc(0)
    // Read shows the text of a Word file, say, which is not what the file is.
    if (looksBinary(start)) {
      throw new Error(
        `Nothing was written: ${path} is a binary file, and Write makes text files. Change it with a script, or take another name.`,
      )
    }
    const state = knownState(path, knownFiles)
    // Without its mark, Excel would show the Chinese of a table as garbage.
    const isMarked = !content.startsWith('\ufeff') && decodeText(start).hasByteOrderMark
    // A mark on the old file is carried over to the new text, and content that brings its own does
    // not get a second one.
    await replaceFile(path, isMarked ? `\ufeff${content}` : content, state, knownFiles)
    return { content: `${old ? 'Replaced' : 'Created'} ${path}` }
  },
})
