/*
 * Checks the collecting of attachments with inspections that finish only when the test lets them,
 * and in another order than they began.
 */
import { expect, it } from 'vitest'
import type { UploadDescriptor } from '../../../../common/sessions/session-types'
import { collectChatSenderAttachments } from './collect-attachments'

const describeFile = (name: string): UploadDescriptor => ({ id: name, type: 'text', name, mimeType: '', size: 1 })

it('keeps the order of the paths, reads four at once, and counts what it leaves out', async () => {
  const answers: (() => void)[] = []
  const collecting = collectChatSenderAttachments({
    paths: ['a', 'listed', 'gone', 'b', 'a', 'c', 'd'],
    currentAttachments: [{ path: 'listed', descriptor: describeFile('listed') }],
    inspectUploadFile: path =>
      new Promise(answer => answers.push(() => answer(path === 'gone' ? null : describeFile(path)))),
  })
  // Five paths are wanted: a, gone, b, c and d. The fifth waits for a free place.
  expect(answers).toHaveLength(4)
  while (answers.length > 0) {
    // The latest is answered first; the pause then lets the next inspection begin and join
    // `answers`.
    answers.pop()?.()
    await new Promise(resolve => setImmediate(resolve))
  }
  const { added, ...counts } = await collecting
  expect(added.map(({ path }) => path)).toEqual(['a', 'b', 'c', 'd'])
  // Seven paths less five wanted leave two duplicates, the second `a` and `listed`; `gone` is the
  // failure.
  expect(counts).toEqual({ failedCount: 1, duplicateCount: 2 })
})
