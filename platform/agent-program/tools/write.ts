import { existsSync, statSync } from 'node:fs'
import { z } from 'zod'
import { defineTool } from './define-tool'
import { resolveToolPath } from './file-paths'
import { replaceFile } from './text-files'

export const writeTool = defineTool({
  name: 'Write',
  description: `Writes a whole file. Missing folders are made; an existing file is replaced.

- To change part of an existing file use Edit, and read a file before you replace it.
- Write no summaries, notes or other documents that nobody asked for.`,
  input: z.object({
    file_path: z.string().describe('The file, best as an absolute path'),
    content: z.string().describe('The whole new text of the file'),
  }),
  isReadOnly: false,
  async run({ file_path, content }, { cwd }) {
    const path = resolveToolPath(file_path, cwd)
    const existed = existsSync(path)
    if (existed && !statSync(path).isFile()) throw new Error(`${path} is no regular file and cannot be written.`)
    await replaceFile(path, content)
    return { content: `${existed ? 'Replaced' : 'Created'} ${path}` }
  },
})
