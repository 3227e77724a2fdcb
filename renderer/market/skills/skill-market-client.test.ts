/*
 * Checks how raw market replies become skills, pages and download grants. `toMatchObject` compares
 * the named fields alone, so each case lists just those it is about.
 */
import { expect, it } from 'vitest'
import { normalizeDownload, normalizePage, normalizeSkill } from './skill-market-client'

it.each([
  [
    { skillId: '7', title: ' kit ', name_cn: null, isRecommended: '1', tags: ['a', ' a', '', 3] },
    { id: 7, name: 'kit', nameCn: 'kit', folderName: 'kit', version: 'latest', recommended: true, tags: ['a'] },
  ],
  [
    { id: 1, name: '', title: 'unused', icon: ' ' },
    { name: '', folderName: '', iconUrl: null },
  ],
])('reads the entry %o', (raw, skill) => {
  expect(normalizeSkill(raw)).toMatchObject(skill)
})

// Entries without a usable id are dropped. Where the reply does not say whether more follows, the
// total decides: two pages of 10 leave one of 21. A stated `false` wins even over a total of 99.
it.each([
  [
    [{ id: 1 }, { id: 'x' }, null, { id: 2 }],
    { data: [{ id: 1 }, { id: 2 }], pageSize: 2, totalCount: 2, hasNextPage: false },
  ],
  [
    { items: [], page_no: '2', page_size: 10, total_count: 21 },
    { pageNo: 2, hasNextPage: true },
  ],
  [
    { data: [], totalCount: 99, hasNextPage: false },
    { pageSize: 20, hasNextPage: false },
  ],
])('reads the page %o', (raw, page) => {
  expect(normalizePage(raw)).toMatchObject(page)
})

// An unreadable size becomes 0, an empty one null.
it.each([
  ['12', 12],
  ['many', 0],
  ['', null],
])('reads the size "%s" of a grant as %s', (artifactSize, size) => {
  expect(normalizeDownload({ artifactSize, artifactSha256: 'AB' })).toMatchObject({ size, sha256: 'ab' })
})
