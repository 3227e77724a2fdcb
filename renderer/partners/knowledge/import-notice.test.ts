/*
 * Pins the wording and the kind of the import toast for a mixed batch.
 */
import { expect, it } from 'vitest'
import { buildWorkspaceKnowledgeImportToast } from './import-notice'

it('tells what became of imported files', () => {
  // The empty entry counts as searchable, as nothing speaks against it. With the second that makes
  // 2 searchable; the third and fourth are the 2 by name only.
  const files = [
    {},
    { extractionStatus: 'extracted', queryable: true },
    { extractionStatus: 'ref' },
    { extractionStatus: 'extracted', queryable: false },
    { extractionStatus: 'processing' },
  ] as const
  expect(buildWorkspaceKnowledgeImportToast([])).toBeUndefined()
  expect(buildWorkspaceKnowledgeImportToast(files)).toMatchObject({
    kind: 'success',
    text: '已加入 5 个本地知识文件：1 个解析中，2 个可查询，2 个仅登记',
  })
  expect(buildWorkspaceKnowledgeImportToast([...files, { extractionStatus: 'failed' }])?.kind).toBe('warning')
})
