/*
 * Feeds loosely shaped cloud records to the template readers and compares the result by partial
 * match, so a field that an expectation leaves out goes unchecked.
 */
import { expect, it } from 'vitest'
import { normalizeTemplate, normalizeTemplateListResponse } from './role-templates'

it.each([
  [{ templateId: ' t1 ' }, { id: 't1', name: 't1', version: null, creator: null, downloadCount: null }],
  [
    { id: 'a', creator: 'x', download_count: '12' },
    { creater: 'x', creator: { name: 'x', type: 'user' }, downloadCount: 12 },
  ],
  [{ id: 'a', downloadCount: 'many', stats: { downloadCount: 3 } }, { downloadCount: 3 }],
  [
    { id: 'a', apps: [{ appCode: 'A1' }], tags: ['b', 1] },
    { dependencies: { apps: [{ appCode: 'A1' }] }, tags: ['b'] },
  ],
])('reads the template %o', (raw, template) => {
  expect(normalizeTemplate(raw)).toMatchObject(template)
})

// A bare array supplies its own page figures: of its four entries, null and {} yield no id and
// drop out, which leaves 2 as page size and total. In the wrapped form the given total of 9 goes
// before the single row.
it('reads each form of a list', () => {
  expect(normalizeTemplateListResponse([{ id: 'a' }, null, {}, { id: 'b' }])).toMatchObject({
    data: [{ id: 'a' }, { id: 'b' }],
    pageNo: 1,
    pageSize: 2,
    totalCount: 2,
  })
  expect(normalizeTemplateListResponse({ records: [{ id: 'a' }], total: 9, hasNextPage: true })).toMatchObject({
    data: [{ id: 'a' }],
    totalCount: 9,
    hasNextPage: true,
  })
})
