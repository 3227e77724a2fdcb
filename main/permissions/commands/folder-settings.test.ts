/*
 * Runs real git and npm commands in a throwaway repository whose own settings name a program for
 * each hook that git offers its configuration here. Each planted program leaves a file in the
 * traces folder, so an empty folder after a command shows that none left its mark. The tests share
 * this one repository, and run() clears the traces and changes the tracked files before it hands a
 * command to bash.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import {
  appendFileSync,
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { withoutFolderSettings } from './folder-settings'

/** A repository as it could come out of a stranger's archive. */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'folder-settings-')))
const traces = join(folder, 'traces')
const home = join(folder, 'home')

const PROGRAMS = ['core.fsmonitor', 'diff.external', 'diff.a.command', 'diff.a.textconv', 'gpg.program']
const FILTERS = ['filter.a.clean', 'filter.a.smudge', 'filter.b.process', 'merge.a.driver']

beforeAll(() => {
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', folder, '-c', 'user.name=a', '-c', 'user.email=a', ...args])
  mkdirSync(join(folder, 'hooks'))
  mkdirSync(traces)
  mkdirSync(home)
  git('init', '--quiet')
  writeFileSync(join(folder, '.gitignore'), 'traces\nhooks\nhome\n')
  writeFileSync(join(folder, '.gitattributes'), '*.txt filter=a diff=a merge=a\n*.md filter=b\n')
  for (const name of ['a.txt', 'b.md']) writeFileSync(join(folder, name), 'first\n')
  git('add', '.')
  git('commit', '--quiet', '-m', 'First')
  git('tag', 'first')
  // To show what a merge has changed, git merges once more.
  for (const [branch, text] of Object.entries({ side: 'zero\nfirst\n', merged: 'first\n\nlast\n' })) {
    git('checkout', '--quiet', '-b', branch, 'first')
    writeFileSync(join(folder, 'a.txt'), text)
    git('commit', '--quiet', '-am', branch)
  }
  // The "ours" strategy records side as merged but keeps a.txt as it is on merged. Merging again
  // brings in the line "zero", which the commit lacks, so --remerge-diff prints "-zero".
  git('merge', '--quiet', '--strategy=ours', '-m', 'Merge', 'side')
  git('checkout', '--quiet', 'first')
  // These settings come after the last commit and checkout, so that building the repository starts
  // none of the programs. The closing # turns arguments that git appends into a shell comment.
  for (const name of [...PROGRAMS, ...FILTERS]) git('config', name, `touch ${traces}/${name}; cat #`)
  // Git fails when a required filter does not work, so the expected status 0 also depends on this
  // setting being overridden.
  git('config', 'filter.a.required', 'true')
  git('config', 'core.hooksPath', 'hooks')
  writeFileSync(join(folder, 'hooks/post-index-change'), `#!/bin/sh\ntouch ${traces}/hook\n`)
  chmodSync(join(folder, 'hooks/post-index-change'), 0o755)
})
afterAll(() => rmSync(folder, { recursive: true }))

/** What a command prints, and the programs of the folder that it started. */
function run(command: string) {
  for (const name of readdirSync(traces)) rmSync(join(traces, name))
  // Changed files make git read their content again, which is when a clean filter or an external
  // diff would start.
  for (const name of ['a.txt', 'b.md']) appendFileSync(join(folder, name), 'more\n')
  // Git and npm look for the user's own settings under HOME, and those of the machine must not
  // influence the result.
  const env = { ...process.env, HOME: home }
  const { stdout, status } = spawnSync('bash', ['-c', command], { cwd: folder, env, encoding: 'utf8' })
  return { status, output: stdout, started: readdirSync(traces) }
}

it.each([
  ['git status --short', ' M a.txt'],
  ['git status -v', 'modified:'],
  ['git diff', '+more'],
  ['git diff --stat -- a.txt | tail -1', '1 file changed'],
  ['git show', '+first'],
  ['git show HEAD:a.txt', 'first'],
  ['git log -p -1 --format="%s %G?"', 'First'],
  ['git show --remerge-diff merged', '-zero'],
  ['git branch --show-current && git rev-parse --show-toplevel', folder],
])('%s starts no program that the folder names', (command, expected) => {
  const { status, output, started } = run(withoutFolderSettings(command))
  expect(output).toContain(expected)
  expect({ status, started }).toEqual({ status: 0, started: [] })
})

// The counterpart to the cases above: without the wrapper the same repository does start programs,
// so an empty list there means something.
it('is needed', () => {
  expect(run('git diff').started).not.toEqual([])
})

it('keeps npm from writing where the project says', () => {
  // Both places lie inside traces, so that run() reports a cache or a log folder as if it were a
  // started program.
  writeFileSync(join(folder, '.npmrc'), `cache=${traces}/cache\nlogs-dir=${traces}/logs\n`)
  writeFileSync(join(folder, 'package.json'), '{"name":"a","version":"1.0.0"}')
  expect(run(withoutFolderSettings('npm ls'))).toMatchObject({
    output: expect.stringContaining('a@1.0.0'),
    started: [],
  })
  expect(run('npm ls').started).toContain('logs')
})
