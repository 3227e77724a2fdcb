/*
 * Checks what is sent for blank text, padded text and files alone, and in which order sending and
 * clearing happen.
 */
import { expect, it } from 'vitest'
import type { UploadDescriptor } from '../../../common/sessions/session-types'
import { buildChatSenderSubmitPayload, submitChatSenderContent } from './submit-content'

const file: UploadDescriptor = { id: '1', type: 'pdf', name: 'a.pdf', mimeType: 'application/pdf', size: 1 }

it.each([
  [' \u00a0\n\u3000', [], undefined],
  ['\u00a0看 [skill:pdf]\u00a0好\u00a0\n', [], { effectiveText: '看 [skill:pdf]\u00a0好' }],
  ['  ', [file], { effectiveText: '请处理我上传的文件。', attachments: [file] }],
])('%j', (text, attachments, payload) => expect(buildChatSenderSubmitPayload(text, attachments)).toEqual(payload))

// The handler waits once, so "cleared" can stand before "answered" only if clearing does not wait
// for it.
it('empties the composer before it waits for the answer', async () => {
  const steps: string[] = []
  const onSubmit = async (text: string) => {
    steps.push(text)
    await Promise.resolve()
    steps.push('answered')
  }
  await submitChatSenderContent({ text: '你好', onSubmit, clearAfterSubmit: () => steps.push('cleared') })
  expect(steps).toEqual(['你好', 'cleared', 'answered'])
})
