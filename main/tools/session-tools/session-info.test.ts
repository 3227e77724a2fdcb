import { expect, it, vi } from 'vitest'
import type { SessionScopedToolCallbacks } from '../session-server/session-tool-callbacks'
import { textOf, toolContextOfTest } from '../testing'
import { handleSendAgentMessage } from './agent-message'
import { handleGetSessionInfo, handleSetSessionLabels, handleSetSessionStatus } from './session-info'

const info = (id: string) => ({
  id,
  name: `Session ${id}`,
  labels: [],
  status: 'todo',
  permissionMode: 'ask' as const,
  createdAt: 0,
  isActive: true,
})

/** A workspace with the sessions "own" and "other", the labels "bug" and "idea", and the status "done". */
function sessions(callbacks: SessionScopedToolCallbacks = {}) {
  const setSessionLabelsFn = vi.fn()
  const setSessionStatusFn = vi.fn()
  const sendAgentMessageFn = vi.fn(async () => {})
  const available = ['bug', 'idea']
  const context = toolContextOfTest({
    callbacks: {
      setSessionLabelsFn,
      setSessionStatusFn,
      sendAgentMessageFn,
      getSessionInfoFn: (id = 'own') => (['own', 'other'].includes(id) ? info(id) : null),
      resolveLabelsFn: labels => ({
        resolved: labels.map(label => label.toLowerCase()).filter(label => available.includes(label)),
        unknown: labels.filter(label => !available.includes(label.toLowerCase())),
        available,
      }),
      resolveStatusFn: status => ({ resolved: status === 'Done' ? 'done' : null, available: ['done'] }),
      ...callbacks,
    },
  })
  return { context, setSessionLabelsFn, setSessionStatusFn, sendAgentMessageFn }
}

it('sets labels by id and changes nothing when one is unknown', async () => {
  const { context, setSessionLabelsFn } = sessions()
  const set = async (labels: string[], sessionId?: string) =>
    textOf(await handleSetSessionLabels(context, { labels, sessionId }))

  expect(await set(['Bug', 'idea'], 'other')).toBe('Labels set on session other: bug, idea')
  expect(await set([])).toBe('Labels cleared on current session.')
  expect(await set(['bug', 'x'])).toBe('[ERROR] Unknown labels: x. Available label IDs: bug, idea')
  expect(await set(['bug'], 'gone')).toBe('[ERROR] Session not found: gone')
  expect(setSessionLabelsFn.mock.calls).toEqual([
    ['other', ['bug', 'idea']],
    [undefined, []],
  ])
})

it('sets a status that exists on a session that exists', async () => {
  const { context, setSessionStatusFn } = sessions()
  const set = async (status: string, sessionId?: string) =>
    textOf(await handleSetSessionStatus(context, { status, sessionId }))

  expect(await set('Done')).toBe('Status set to "done" on current session.')
  expect(await set('late')).toBe('[ERROR] Unknown status: "late". Available status IDs: done')
  expect(await set('Done', 'gone')).toBe('[ERROR] Session not found: gone')
  expect(setSessionStatusFn).toHaveBeenCalledOnce()
})

it('describes the own session or another one', async () => {
  const { context } = sessions()
  expect(JSON.parse(textOf(await handleGetSessionInfo(context, {})))).toEqual(info('own'))
  expect(textOf(await handleGetSessionInfo(context, { sessionId: 'gone' }))).toBe('[ERROR] Session not found: gone')
})

it('sends a message in an envelope that can be answered', async () => {
  const { context, sendAgentMessageFn } = sessions()
  await handleSendAgentMessage(context, { sessionId: 'other', message: ' Look here ' })
  const envelope = `[Message from session "own" (Session own)]
Use send_agent_message with sessionId "own" to reply.

---

 Look here `
  expect(sendAgentMessageFn.mock.calls).toEqual([['other', envelope, undefined]])

  const refused = await handleSendAgentMessage(context, { sessionId: 'own', message: 'Hello me' })
  expect(textOf(refused)).toMatch(/^\[ERROR\] Cannot send a message to your own session/)
  expect(sendAgentMessageFn).toHaveBeenCalledOnce()
})

it('tells the model why a session could not be reached', async () => {
  const sendAgentMessageFn = async () => {
    throw new Error('Target session not found: gone')
  }
  const { context } = sessions({ sendAgentMessageFn })
  const result = await handleSendAgentMessage(context, { sessionId: 'gone', message: 'Hello' })
  expect(result).toMatchObject({ isError: true })
  expect(textOf(result)).toBe('[ERROR] Failed to send message: Target session not found: gone')
})
