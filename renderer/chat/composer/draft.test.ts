/*
 * Exercises the draft of a composer through its public methods: taking a message out and putting
 * it back, referring to files, and surviving a new window. The first tests need nothing but a
 * `ChatDraft`. The one on persistence replaces storage and the bridge with in-memory stubs, then
 * plays the next window by loading a second draft under the same key.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { ChatDraft, draftOf } from './draft'
import { keepDraft } from './kept-draft'

describe('ChatDraft', () => {
  it('gives back text and files in front of newer ones, and a message that can be read only into an empty composer', () => {
    const draft = new ChatDraft()
    const card = (path: string) =>
      ({ path, descriptor: { id: path, type: 'text', name: path, mimeType: '', size: 1 } }) as const
    draft.write('第一条')
    draft.addCards([card('/a')])
    // The returned object is also the handle of the message: later calls find it by identity, so a
    // copy with equal text would not do.
    const written = draft.take()
    expect(draft.state).toMatchObject({ text: '', cards: [] })
    draft.write('下一条')
    draft.addCards([card('/b')])
    // Changes nothing here, because newer text and a file already stand in the composer.
    draft.offerAgain(written)
    expect(draft.state).toMatchObject({ text: '下一条', cards: [{ path: '/b' }] })
    draft.takeBack(written)
    expect(draft.state).toMatchObject({ text: '第一条\n下一条', cards: [{ path: '/a', isUsed: true }, { path: '/b' }] })
  })

  it('refers to a file in a line of its own', () => {
    const draft = new ChatDraft()
    const token = '[artifact:m1|title=%E6%8A%A5%E8%A1%A8|kind=spreadsheet|source=material]\u00a0'
    // Blank text is trimmed to nothing, so no line feed precedes the token; in the second case the
    // trailing space and line feed shrink to exactly one line feed.
    for (const [text, expected] of [
      [' ', token],
      ['看看 \n', `看看\n${token}`],
    ] as const) {
      draft.write(text)
      draft.mention({ artifactId: 'm1', title: '报表', kind: 'spreadsheet', source: 'material' })
      expect(draft.state.text).toBe(expected)
    }
  })

  it('outlives the window with its files, as do messages that have not left', async () => {
    const stored = new Map<string, string>()
    vi.stubGlobal('localStorage', {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, value: string) => stored.set(key, value),
      removeItem: (key: string) => stored.delete(key),
    })
    const deleteSession = vi.fn(async () => {})
    const inspectUploadFile = async (path: string) => ({ id: `new ${path}`, name: path })
    const getSession = async (id: string) => {
      if (id === 'broken') throw new Error('Unreadable')
      return { id, messages: [] }
    }
    vi.stubGlobal('window', {
      genericChannelBridge: { invoke: async (_channel: string, text: string) => text },
      aiApi: { inspectUploadFile, getSession, deleteSession },
    })
    onTestFinished(() => {
      vi.unstubAllGlobals()
      vi.restoreAllMocks()
    })
    const draft = draftOf('kept')
    await vi.waitFor(() => expect(stored.size).toBe(0))
    // Even an empty message counts as leaving. Its conversation cannot be read, which must not
    // keep the other one, `s1`, from being cleaned up.
    const unreadable = draft.take()
    draft.noteConversation(unreadable, 'broken')
    draft.write('第一条')
    // Awaited so that the card is there before `take`; otherwise `/a` would not belong to the
    // first message.
    await draft.addFiles(['/a'])
    const written = draft.take()
    draft.noteConversation(written, 's1')
    draft.write('下一条')
    await draft.addFiles(['/b'])
    const kept = () => JSON.parse([...stored.values()][0] ?? '{}')
    // Messages still leaving are stored in front of the current text and files, as one draft. The
    // empty one adds an id but no blank line.
    await vi.waitFor(() =>
      expect(kept()).toEqual({ text: '第一条\n下一条', paths: ['/a', '/b'], taskIds: ['broken', 's1'] }),
    )

    vi.spyOn(console, 'warn').mockImplementation(() => {})
    const next = new ChatDraft()
    await keepDraft(next, 'kept')
    const cards = [{ path: '/a' }, { path: '/b' }]
    expect(next.state).toMatchObject({ text: '第一条\n下一条', cards })
    expect(deleteSession).toHaveBeenCalledWith('s1')
    // Called on the old draft, since only that one knows these two objects. What is left to store
    // is the text and file written after them.
    for (const gone of [unreadable, written]) draft.noteGone(gone)
    await vi.waitFor(() => expect(kept()).toEqual({ text: '下一条', paths: ['/b'], taskIds: [] }))
  })

  it('is one for each partner', () => {
    expect(draftOf('w1')).toBe(draftOf('w1'))
    expect(draftOf('w1')).not.toBe(draftOf('w2'))
  })
})
