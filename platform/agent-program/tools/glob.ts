/*
 * Turns a pattern and an optional folder into a list of paths, the latest changes first. All
 * matches are found and sorted before readableOnes filters them in batches, so the loop can stop
 * early without asking about the rest. A missing folder, or a file in its place, throws before the
 * search starts.
 */
import { z } from 'zod'
import { defineTool } from './define-tool'
import { resolveToolPath } from './file-paths'
import { existingFolder, findFiles, newestFirst, readableOnes } from './folder-search'

const MOST_FILES = 100

export const globTool = defineTool({
  name: 'Glob',
  description: `Finds files by their names, the latest changes first.

- Patterns are like \`*.md\` (in the folder itself), \`**/*.ts\` (at any depth), \`src/**/*.{ts,tsx}\` or \`**/config.*\`.
- Returns up to ${MOST_FILES} files. \`.git\` and \`node_modules\` are left out unless the pattern or the path names them.
- To find files by what stands in them use Grep.`,
  input: z.object({
    pattern: z.string().min(1).describe('The pattern that the path must match'),
    path: z.string().optional().describe('The folder to search; the working folder when left out'),
  }),
  isReadOnly: true,
  async run({ pattern, path }, context) {
    const folder = existingFolder(resolveToolPath(path || '.', context.cwd))
    const files = await newestFirst(await findFiles(pattern, folder, context))
    const shown: string[] = []
    for await (const { path: file } of readableOnes(files, context)) {
      // Checked before the push, so the notice takes a 101st readable file: exactly 100 are listed
      // without it.
      if (shown.length === MOST_FILES) {
        shown.push(`[There are more. Only the ${MOST_FILES} latest are shown: narrow the pattern or the path.]`)
        break
      }
      shown.push(file)
    }
    return { content: shown.join('\n') || `No files match ${pattern} in ${folder}.` }
  },
})
