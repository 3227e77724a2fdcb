import { describe, expect, it, onTestFinished, vi } from 'vitest'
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

  it('outlives the window until the message has arrived', async () => {
    const stored = new Map<string, string>()
    vi.stubGlobal('localStorage', {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, value: string) => stored.set(key, value),
      removeItem: (key: string) => stored.delete(key),
    })
    vi.stubGlobal('window', { genericChannelBridge: { invoke: async (_channel: string, text: string) => text } })
    onTestFinished(() => void vi.unstubAllGlobals())
    const draft = draftOf('kept')
    draft.write('第一条')
    let arrive = (_isSent: boolean) => {}
    const arrival = new Promise<boolean>(resolve => {
      arrive = resolve
    })
    const sending = draft.send(() => arrival)
    await vi.waitFor(() => expect([...stored.values()]).toEqual(['第一条']))
    draft.write('下一条')
    arrive(true)
    await sending
    await vi.waitFor(() => expect([...stored.values()]).toEqual(['下一条']))
  })

  it('is one for each partner', () => {
    expect(draftOf('w1')).toBe(draftOf('w1'))
    expect(draftOf('w1')).not.toBe(draftOf('w2'))
  })
})
