import { describe, expect, it } from 'vitest'
import { ChatDraft, draftOf } from './draft'

describe('ChatDraft', () => {
  it('is empty at once and stays so when the message was sent', async () => {
    const draft = new ChatDraft()
    draft.write('你好')
    const sending = draft.send(async () => true)
    expect(draft.state.text).toBe('')
    draft.write('下一条')
    expect(await sending).toBe(true)
    expect(draft.state.text).toBe('下一条')
  })

  it.each([
    ['nothing was sent', () => Promise.resolve(false)],
    ['sending failed', () => Promise.reject(new Error('offline'))],
  ])('puts the text back in front of newer text when %s', async (_, deliver) => {
    const draft = new ChatDraft()
    draft.write('第一条')
    const sending = draft.send(deliver).catch(() => {})
    draft.write('下一条')
    await sending
    expect(draft.state.text).toBe('第一条\n下一条')
  })

  it('refers to a file in a line of its own', () => {
    const draft = new ChatDraft()
    const token = '[artifact:m1|title=%E6%8A%A5%E8%A1%A8|kind=spreadsheet|source=material]\u00a0'
    for (const [text, expected] of [
      [' ', token],
      ['看看 \n', `看看\n${token}`],
    ] as const) {
      draft.write(text)
      draft.mention({ artifactId: 'm1', title: '报表', kind: 'spreadsheet', source: 'material' })
      expect(draft.state.text).toBe(expected)
    }
  })

  it('is one for each partner', () => {
    expect(draftOf('w1')).toBe(draftOf('w1'))
    expect(draftOf('w1')).not.toBe(draftOf('w2'))
  })
})
