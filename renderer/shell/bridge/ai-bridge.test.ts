import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { UploadDescriptor } from '../../../common/sessions/session-types'
import { sanitizeRunnableAgentTracePayload } from './agent-trace'
import { aiBridge } from './ai-bridge'
import type { AITaskUpdateEvent } from './task-records'

type Listener = (...args: unknown[]) => void
const listeners = new Set<Listener>()
const push = (...args: unknown[]) => {
  for (const listener of [...listeners]) listener(...args)
}
const session = { id: 's1', workspaceRootPath: '/w', createdAt: 1, lastUsedAt: 1, messages: [] }

const aiApi = {
  createLocalProductTaskSession: vi.fn(async () => session),
  setThinkingLevel: vi.fn(async () => {}),
  renameSession: vi.fn(async () => Promise.reject(new Error('no name'))),
  setActiveSession: vi.fn(async () => {}),
  storeAttachment: vi.fn(async (_session: string, { id }: { id: string }) => ({ id })),
  sendMessage: vi.fn(async () => {}),
  followUpLocalProductTask: vi.fn(async (_input: object) => {}),
  respondToPermission: vi.fn(async () => true),
  on(_channel: string, listener: Listener) {
    listeners.add(listener)
    return () => listeners.delete(listener)
  },
}

beforeEach(() => {
  vi.useFakeTimers({ now: 5000 })
  vi.stubGlobal('window', {
    aiApi,
    workspaceSessionApi: { ensureSessionWorkspace: async (code: string) => ({ id: code, rootPath: `/w/${code}` }) },
    digitalHumanRuntimeApi: { startIfMatched: () => Promise.reject(new Error('no role')) },
  })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  vi.clearAllMocks()
})

it('begins a conversation with all that its first message needs', async () => {
  const attachments = [{ id: 'u1' }, { id: 'u2' }] as UploadDescriptor[]
  const prompt = 'x'.repeat(80)
  const task = await aiBridge.startTask({ wkpCode: ' ', agentId: ' W1 ', prompt, attachments, internal: false })
  expect(task).toMatchObject({ wkpCode: 'W1', status: 'running', messages: [{ id: 'optimistic-user-5000' }] })
  expect(aiApi.renameSession).toHaveBeenCalledWith('s1', 'x'.repeat(60))
  const options = { optimisticMessageId: 'optimistic-user-5000' }
  expect(aiApi.sendMessage).toHaveBeenCalledWith('s1', prompt, [{ id: 'u1' }, { id: 'u2' }], options)
  expect(listeners.size).toBe(0)

  await expect(aiBridge.startTask({ wkpCode: 'Default', prompt })).rejects.toThrow('请先选择数字伙伴后再发起任务')
  const silent = await aiBridge.startTask({ wkpCode: 'W1', prompt, suppressInitialMessage: true })
  expect(silent).toMatchObject({ status: 'completed', messages: [] })
})

it('ends a conversation as failed when its message could not be sent, once', async () => {
  const updates: AITaskUpdateEvent[] = []
  const stop = aiBridge.onTaskUpdate(update => updates.push(update))
  const task = await aiBridge.startTask({ wkpCode: 'W1', prompt: 'Go' })
  await vi.runAllTimersAsync()

  aiApi.followUpLocalProductTask.mockRejectedValueOnce(new Error('quitting'))
  await aiBridge.sendFollowUp(task, 'On')
  await vi.runAllTimersAsync()
  expect(updates).toMatchObject([
    { taskId: 's1', type: 'error', status: 'failed', error: expect.stringMatching(/^回答没有完成。[\s\S]*quitting$/) },
  ])

  aiApi.followUpLocalProductTask.mockImplementationOnce(async () => {
    push({ to: 'all' }, { payload: { type: 'error', sessionId: 's1', error: 'no model' } })
    throw new Error('no model')
  })
  await aiBridge.sendFollowUp(task, 'On')
  await vi.runAllTimersAsync()
  expect(updates.map(({ error }) => error)).toEqual([expect.stringContaining('quitting'), 'no model'])
  stop()
})

it('sends with a follow-up only what changes', async () => {
  const task = await aiBridge.startTask({ wkpCode: 'W1', prompt: 'Go', model: 'm1', thinkingLevel: 'low' })
  await vi.runAllTimersAsync()
  const unseen = await aiBridge.sendFollowUp(task, 'On', 'low', 'm2', undefined, { internal: true })
  await vi.runAllTimersAsync()
  expect(unseen).toMatchObject({ model: 'm2', messages: task.messages })
  expect(aiApi.followUpLocalProductTask).toHaveBeenCalledWith({
    sessionId: 's1',
    prompt: 'On',
    model: 'm2',
    options: { internal: true },
  })
})

it('keeps folders out of the console', () => {
  expect(sanitizeRunnableAgentTracePayload({ slug: 'a', workspaceRootPath: 'a' })).toEqual({
    slug: 'a',
    workspaceRootHash: 'e40c292c',
  })
})
