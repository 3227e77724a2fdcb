/*
 * Tests the document session against a fake main process and a clock moved by hand, so that each
 * save and reply falls on a known second. `open` builds both sides; the tests write, let time pass
 * and compare what was stored, shown and asked.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { KnowledgeDocument, KnowledgeDocumentPatch } from '../../../../common/knowledge/records'
import { registerConfirmPresenter } from '../../../shell/feedback/confirm-requests'
import { appToast } from '../../../shell/feedback/toast'
import { KnowledgeDocumentSession } from './document-session'

vi.mock('../../../shell/feedback/toast', () => ({ appToast: { success: vi.fn(), error: vi.fn() } }))

const REPLY_MS = 1000

/** A session on a main process that takes a second for each answer. */
function open() {
  const main = {
    document: {
      id: 'd',
      title: '价目表',
      folderId: null,
      order: 0,
      status: 'draft',
      createdAt: '0',
      updatedAt: '0',
      labels: [],
      tags: {},
      keywords: [],
      permissionTags: [],
      contentJson: null,
      contentMarkdown: '',
    } satisfies KnowledgeDocument as KnowledgeDocument,
    saved: [] as string[],
    refusal: '',
  }
  const invoke = async (channel: string, _wkpCode: string, _id: string, patch?: KnowledgeDocumentPatch) => {
    await new Promise(resolve => setTimeout(resolve, REPLY_MS))
    if (!patch) return main.document
    const { baseUpdatedAt, ...change } = patch
    if (main.refusal) throw new Error(main.refusal)
    // A patch without `baseUpdatedAt` passes: that is how the session overwrites.
    if (baseUpdatedAt && baseUpdatedAt !== main.document.updatedAt) throw new Error('文档已在别处修改')
    // The time grows from `0` to `0+` to `0++`, so each store differs from the one before.
    main.document = { ...main.document, ...change, updatedAt: `${main.document.updatedAt}+` }
    // Thrown after the document has moved on, like a synchronisation that breaks half-way.
    if (channel.includes('sync')) throw new Error('索引已损坏')
    main.saved.push(main.document.contentMarkdown)
    return main.document
  }
  vi.stubGlobal('window', { genericChannelBridge: { invoke } })
  const user = { asked: [] as unknown[], agrees: false }
  registerConfirmPresenter(({ options, resolve }) => {
    user.asked.push(options.title)
    resolve(user.agrees)
  })
  const session = new KnowledgeDocumentSession('w', main.document, () => {})
  // Hands over a function, as the editor does; the session decides when to read.
  const write = (text: string) => session.contentChanged(() => ({ contentJson: null, contentMarkdown: text }))
  return { session, main, user, write }
}

/**
 * The async variant lets promise callbacks run between timers; otherwise a reply could not lead to
 * the next request.
 */
const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)
/**
 * Moves the clock before awaiting, as the work would never end by itself. The longest chain, a
 * failed sync, takes three replies: save, sync and fetch.
 */
const ended = async <T>(work: Promise<T>) => pass(5 * REPLY_MS).then(() => work)

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  // The toast mocks are shared by the tests, so old calls would spoil `not.toHaveBeenCalled`.
  vi.clearAllMocks()
})

it('saves who writes without a pause, and keeps what is typed during the save', async () => {
  const { session, main, write } = open()
  for (let second = 0; second < 30; second++) {
    write(`第 ${second} 秒`)
    await pass(1000)
  }
  // Later writes do not move the timer of the first: it fires at 30 s, with the text of second 29.
  expect(session.state.saveStatus).toBe('saving')
  write('后来')
  session.change({ title: '价目表 二 ' })
  await pass(REPLY_MS)
  expect(main.saved).toEqual(['第 29 秒'])
  expect(session.state).toMatchObject({ saveStatus: 'dirty', draft: { title: '价目表 二 ', contentMarkdown: '后来' } })
  // The write at 30 s set a new timer, which fires at 60 s; the reply arrives at 61 s, as this
  // wait ends.
  await pass(30_000)
  expect(main.document).toMatchObject({ title: '价目表 二', contentMarkdown: '后来' })
  expect(session.state).toMatchObject({ saveStatus: 'saved', draft: { title: '价目表 二 ' } })
})

it('sends one request at a time, and the last word after the page is gone', async () => {
  const { session, main, user, write } = open()
  write('一')
  session.leave()
  // Waits for the first save and then picks up `一二`, so `end` finds nothing left to send.
  session.leave()
  write('一二')
  session.end()
  await pass(100_000)
  expect([main.saved, user.asked]).toEqual([['一', '一二'], []])
})

it('shows a failed save until one succeeds, and can be closed all the same', async () => {
  const { session, main, user, write } = open()
  main.refusal = '磁盘已满'
  write('一')
  await pass(31_000)
  write('一二')
  await pass(1000)
  expect(session.state.saveStatus).toBe('error')
  expect(appToast.error).not.toHaveBeenCalled()
  await ended(session.sync())
  expect(appToast.error).toHaveBeenCalledWith('磁盘已满')
  expect(await ended(session.close())).toBe(false)
  main.refusal = ''
  // The failed close set another timer. Four of its 30 seconds went by in `ended`, so the retry
  // and its reply fit in.
  await pass(30_000)
  expect([session.state.saveStatus, main.saved]).toEqual(['saved', ['一二']])

  main.refusal = '未找到知识库文档'
  user.agrees = true
  write('不要了')
  expect(await ended(session.close())).toBe(true)
  main.refusal = ''
  // Time for three autosaves, but giving up the text has stopped the timer.
  await pass(100_000)
  expect(main.saved).toEqual(['一二'])
})

it('overwrites a change from elsewhere only when told to, and does not ask again and again', async () => {
  const { session, main, user, write } = open()
  main.document = { ...main.document, updatedAt: 'elsewhere' }
  write('我的')
  // Saves at 30, 61 and 92 s are all refused, yet only the first asks, because the no is
  // remembered.
  await pass(100_000)
  expect([main.saved, user.asked]).toEqual([[], ['文档已在别处修改']])
  user.agrees = true
  // Closing is decisive, so it asks once more.
  expect(await ended(session.close())).toBe(true)
  expect(main.saved).toEqual(['我的'])
})

it('does not take its own broken synchronisation for a change from elsewhere', async () => {
  const { session, main, user, write } = open()
  // Leaves the stored time at `0++` while the session knew `0+`. It fetches the document and,
  // finding the content unchanged, adopts the new time; otherwise the next save would ask about
  // overwriting.
  await ended(session.sync())
  expect(appToast.error).toHaveBeenCalledWith('索引已损坏')
  write('之后')
  expect(await ended(session.close())).toBe(true)
  expect([main.document.contentMarkdown, user.asked]).toEqual(['之后', []])
})
