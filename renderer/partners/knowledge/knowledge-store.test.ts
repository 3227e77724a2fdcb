/*
 * Runs the store against a fake bridge and fake timers, to show that an import stops blocking the
 * next one once its files are listed, even though its own request still hangs.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { KnowledgeSourceRow } from '../../../common/knowledge/records'
import { KnowledgeStore } from './knowledge-store'

vi.mock('../../shell/feedback/toast', () => ({ appToast: { success: vi.fn(), error: vi.fn() } }))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it('shows the files of an import that still copies others, and takes the next ones meanwhile', async () => {
  const sources: KnowledgeSourceRow[] = []
  let endCopying = (_result: unknown) => {}
  const invoke = async (channel: string) => {
    // The request stays open until the test calls endCopying, as a long copy would.
    if (channel.includes('import')) return new Promise(resolve => (endCopying = resolve))
    if (channel.includes('knowledge')) return { folders: [], documents: [], uploaded: { sources: [...sources] } }
    return { knowledgeSettings: { cloudParsing: { enabled: false } } }
  }
  vi.stubGlobal('window', { genericChannelBridge: { invoke } })
  const store = new KnowledgeStore('w')
  const end = store.start()
  // Moves no time, but lets the promises of the first load settle.
  await vi.advanceTimersByTimeAsync(0)

  const importing = store.importFiles([])
  // Several polls pass without a new file, so the import still counts as picking.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(store.state.importing).toBe(true)
  sources.push({ id: 's', title: '价目', extractionStatus: 'processing' })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(store.state.library?.uploaded.sources).toEqual(sources)
  // False already, though endCopying has not been called.
  expect(store.state.importing).toBe(false)

  endCopying({ imported: [], failed: [] })
  await importing
  end()
})
