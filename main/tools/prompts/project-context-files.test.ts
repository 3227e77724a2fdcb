/*
 * Runs the search for context files on real temporary folders, covering its order, its exclusions,
 * its limit and its cache.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import {
  findAllProjectContextFiles,
  getProjectContextFilesPrompt,
  invalidateContextFileCache,
} from './project-context-files'

let project: string
// The cache is keyed by directory and outlives a test, so each test needs a path of its own.
beforeEach(() => {
  project = mkdtempSync(join(tmpdir(), 'korvane-project-'))
})
afterEach(() => rmSync(project, { recursive: true, force: true }))

function put(...files: string[]): void {
  for (const file of files) {
    mkdirSync(dirname(join(project, file)), { recursive: true })
    // Empty files will do, as the search goes by names alone.
    writeFileSync(join(project, file), '')
  }
}

it('lists the context files of a project, but none of its dependencies and builds', async () => {
  put('AGENTS.md', 'b/claude.md', 'a/deep/CLAUDE.md', 'README.md')
  put('node_modules/x/CLAUDE.md', 'a/dist/AGENTS.md', '.github/AGENTS.md')
  // This link leads back to the project. If it were followed, the same files would turn up again
  // under `a/loop`.
  symlinkSync(project, join(project, 'a', 'loop'))
  expect(await getProjectContextFilesPrompt(project)).toBe(
    `<project_context_files working_directory="${project}">
- AGENTS.md (root)
- b/claude.md
- a/deep/CLAUDE.md
</project_context_files>`,
  )
})

it('keeps the thirty shallowest, and looks again only when told to', async () => {
  // Starting at 10 keeps the numbers at two digits, so sorting by name gives the same order as
  // counting.
  const packages = Array.from({ length: 45 }, (_, index) => `packages/p${index + 10}`)
  put(...packages.map(folder => `${folder}/AGENTS.md`), 'z/CLAUDE.md')
  const files = await findAllProjectContextFiles(project)
  // `z` lies one level higher and comes first, which leaves 29 of the 45 packages.
  expect(files).toEqual(['z/CLAUDE.md', ...packages.slice(0, 29).map(folder => `${folder}/AGENTS.md`)])

  put('AGENTS.md')
  expect(await findAllProjectContextFiles(project)).toEqual(files)
  invalidateContextFileCache(project)
  expect((await findAllProjectContextFiles(project))[0]).toBe('AGENTS.md')
})

// A failed search is not cached, so the second one looks again without being told to.
it('finds nothing in a folder that is not there, and then finds it once it is', async () => {
  const later = join(project, 'later')
  expect(await getProjectContextFilesPrompt(later)).toBe('')
  put('later/AGENTS.md')
  expect(await findAllProjectContextFiles(later)).toEqual(['AGENTS.md'])
})
