/*
 * Drives the store of revisions on content opened anew for each test. The first test applies two
 * changes through the service, then compares what the service reads and diffs with what a plain
 * git prints from the same repository. The other two call the revision store directly and chain
 * commits by passing the oid of one as the parent of the next.
 */
import { execFileSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { applyPatch, createPatch } from 'diff'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { sha256 } from '../../../platform/sha256'
import type { ChangeSetOperation } from '../commands/apply-command'
import { type ContentOfTest, openContent } from '../testing'

let content: ContentOfTest
beforeEach(async () => {
  content = await openContent()
})
afterEach(() => content.remove())

const bytesOf = (text: string) => ({ content: Buffer.from(text), contentSha256: sha256(text) })
const create = (path: string, text: string): ChangeSetOperation => ({ kind: 'create', path, ...bytesOf(text) })
const existing = (path: string, text: string) => ({ path, expectedBlobSha256: sha256(text) })
/**
 * createPatch writes header lines of its own. Everything before the first "@" is dropped, and
 * headers in git's form, with "a/" and "b/", take their place. The path must therefore hold no
 * "@".
 */
const patchOf = (path: string, from: string, to: string) =>
  `--- a/${path}\n+++ b/${path}\n${createPatch(path, from, to).replace(/^[^@]*/, '')}`
const numbered = (count: number) => Array.from({ length: count }, (_, line) => `第 ${line} 行\n`).join('')

const workset = { workspaceId: 'w1', worksetId: 'set' }
const commit = async (parentGitOid: string | null, ...operations: ChangeSetOperation[]) =>
  (await content.revisions.prepare({ ...workset, applyId: 'apply', parentGitOid, operations })).gitOid

it('keeps a row of changes so that other programs read the same', async () => {
  const { service, actor, storage } = content
  const long = numbered(40)
  const edited = long.replace('第 3 行', '改了').replace('第 30 行\n', '')
  // Names that git could take for a pattern, a pathspec with magic or an option. The attributes in
  // docs would make git turn CRLF into LF and shorten the $Id$ text on adding, so windows.txt
  // reads the same only if its bytes escape both conversions.
  const first = {
    '报告 一.txt': long,
    'a[1].txt': 'one\n',
    'a1.txt': 'other\n',
    ':x.md': 'x\n',
    '-n "q".txt': 'gone\n',
    'docs/.gitattributes': '* text eol=lf ident\n',
    'docs/windows.txt': '$Id: mine $\r\n',
  }
  const { '-n "q".txt': _, ...kept } = first
  const second = { ...kept, '报告 一.txt': edited, 'a[1].txt': 'one\ntwo\n', 'a1.txt': '', ':x.md': 'y\n' }

  const older = await service.applyControlledChange({
    ...actor,
    operationId: 'first',
    target: { kind: 'new', worksetKind: 'document' },
    operations: Object.entries(first).map(([path, text]) => create(path, text)),
    outputPaths: ['报告 一.txt'],
  })
  expect(older.previewStatus).toBe('available')
  const { worksetId } = older
  const newer = await service.applyControlledChange({
    ...actor,
    operationId: 'second',
    target: { kind: 'existing', worksetId, expectedHead: older.revisionId },
    operations: [
      { kind: 'patch', ...existing('报告 一.txt', long), unifiedDiff: patchOf('报告 一.txt', long, edited) },
      { kind: 'delete', ...existing('-n "q".txt', 'gone\n') },
      ...(['a[1].txt', 'a1.txt', ':x.md'] as const).map(
        path => ({ kind: 'replace', ...existing(path, first[path]), ...bytesOf(second[path]) }) as const,
      ),
    ],
  })

  const repository = join(storage.workspaceContentRepositoriesDir, 'w1', `${worksetId}.git`)
  const git = (...args: string[]) =>
    execFileSync('git', ['--git-dir', repository, ...args], { stdio: 'pipe' }).toString()
  git('fsck', '--strict')
  const states = [[older, first] as const, [newer, second] as const]
  // Both revisions are read after the second change, so this also shows that the newer one left
  // the older one as it was.
  for (const [{ revisionId }, files] of states) {
    const gitOid = content.commit.getRevision('w1', worksetId, revisionId)?.gitOid
    for (const [path, text] of Object.entries(files)) {
      const source = await service.readSource({ ...actor, worksetId, revisionId, path })
      expect([source.content, git('show', `${gitOid}:${path}`)]).toEqual([text, text])
    }
  }

  const toNewer = { ...actor, worksetId, toRevisionId: newer.revisionId }
  const diff = await service.diffRevisions({ ...toNewer, fromRevisionId: older.revisionId })
  // One line is added in each of 报告 一.txt, a[1].txt and :x.md, which makes 3. Two are deleted in
  // 报告 一.txt and one each in a1.txt, :x.md and the removed file, which makes 5.
  expect(diff).toMatchObject({ filesChanged: 5, additions: 3, deletions: 5, truncated: false })
  const [before, after] = [new Map(Object.entries(first)), new Map(Object.entries(second))]
  // The returned hunks must turn the old text into the new one. A deleted file is missing from the
  // second map, so its hunks have to leave an empty text.
  for (const { path, hunks = [] } of diff.files) {
    const patch = { oldFileName: path, newFileName: path, oldHeader: '', newHeader: '', hunks }
    expect(applyPatch(before.get(path) ?? '', patch)).toBe(after.get(path) ?? '')
  }
  // Without fromRevisionId there is nothing to compare with, so each of the six files counts as
  // added, even the empty a1.txt.
  const whole = await service.diffRevisions(toNewer)
  expect(whole.files.map(({ status }) => status)).toEqual(Object.keys(second).map(() => 'added'))
  expect(readdirSync(storage.workspaceContentApplyStagingDir)).toEqual([])
})

it('refuses changes that are stale, or reach beyond their file', async () => {
  const parent = await commit(null, create('a.txt', 'a\n'), create('b.txt', 'b\n'))
  const patch = (unifiedDiff: string) => ({ kind: 'patch', ...existing('a.txt', 'a\n'), unifiedDiff }) as const
  // All cases start from the same parent. In the hash case the later contentSha256 overwrites the
  // right one from bytesOf. The last patch is well formed but removes a line "z" that a.txt
  // doesn't have, so git itself refuses it with status 1.
  const cases: [ChangeSetOperation, string | RegExp][] = [
    [create('a.txt', ''), 'create target already exists: a.txt'],
    [create('A.txt', ''), /collision|already exists/],
    [create('a.txt/b', ''), 'crosses a non-directory'],
    [create('x/.GIT/config', ''), 'traversal or internal Git state'],
    [create('.GitModules/x', ''), 'behavior files are reserved'],
    [{ kind: 'create', path: 'c', ...bytesOf('c'), contentSha256: sha256('d') }, 'content hash mismatch: c'],
    [{ kind: 'delete', ...existing('a.txt', 'stale') }, 'expected blob hash mismatch: a.txt'],
    [patch(patchOf('a.txt', 'a\n', '') + patchOf('b.txt', 'b\n', '')), 'must modify exactly the declared path'],
    [patch('diff --git a/b.txt b/a.txt\nrename from b.txt\nrename to a.txt\n'), 'rename and copy patches'],
    [patch(patchOf('a.txt', 'z\n', '')), 'Managed Git command failed (1)'],
  ]
  for (const [operation, refusal] of cases) await expect(commit(parent, operation)).rejects.toThrow(refusal)
  await expect(content.revisions.verifyCommit('w1', '../set', parent)).rejects.toThrow('worksetId is not a safe')
})

it('bounds reads and diffs, and tells renamed and binary files', async () => {
  const { revisions } = content
  const long = numbered(200)
  const fromGitOid = await commit(null, create('d/long.txt', long), create('old.png', '\0picture'))
  // Changes the lines whose number ends in 5, from 5 to 195. They lie ten apart and each makes a
  // hunk of its own, 20 in all.
  const toGitOid = await commit(
    fromGitOid,
    { kind: 'replace', ...existing('d/long.txt', long), ...bytesOf(long.replaceAll('5 行', '改')) },
    { kind: 'delete', ...existing('old.png', '\0picture') },
    create('new.png', '\0picture'),
  )
  const commits = { ...workset, fromGitOid, toGitOid, fromRevisionId: 'a', toRevisionId: 'b' }
  const diff = await revisions.diff(commits)
  // The additions count all 20 lines although only 16 hunks come back. Deleting old.png and
  // creating new.png with the same bytes shows as one renamed file, so two files changed, not
  // three.
  expect(diff).toMatchObject({ filesChanged: 2, additions: 20, truncated: true })
  const binaryChange = { mediaType: 'image/png', beforeBytes: 8, afterHash: sha256('\0picture') }
  expect(diff.files).toMatchObject([{ hunks: { length: 16 } }, { previousPath: 'old.png', binaryChange }])
  // toMatchObject also compares the length of arrays: two lines leave room for one file with a cut
  // hunk, one byte for no file. With up to 64 hunks all 20 fit, and nothing is truncated.
  const limited = [
    [
      { maxReturnedLines: 2 },
      [{ hunks: expect.arrayContaining([expect.objectContaining({ truncated: true })]) }],
      true,
    ],
    [{ maxEncodedBytes: 1 }, [], true],
    [{ path: 'd', maxHunksPerFile: 64 }, [{ hunks: { length: 20 } }], false],
  ] as const
  for (const [limits, files, truncated] of limited) {
    expect(await revisions.diff({ ...commits, limits })).toMatchObject({ files, truncated })
  }
  expect(await revisions.summarizeChanges(commits)).toMatchObject({ created: 1, replaced: 1, deleted: 1 })

  const read = (path: string) => revisions.readFile({ ...workset, gitOid: toGitOid, path, maxBytes: 7 })
  // The first is gone from this commit and the second is a folder, and neither is an error.
  // new.png has 8 bytes, one more than the limit.
  expect([await read('old.png'), await read('d')]).toEqual([undefined, undefined])
  await expect(read('new.png')).rejects.toThrow('Workspace content read exceeds 7 bytes')
})
