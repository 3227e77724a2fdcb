import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { SessionMessage } from '../../../common/sessions/session-types'
import type { AgentFields } from '../agents/agent-fields'
import type { ManagedSession } from '../records/managed-session'
import { openSessions, type SessionsOfTest } from '../testing/open-sessions'
import { ScriptedBackend } from '../testing/scripted-backend'
import type { SessionTitles } from './session-titles'

vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
})

let sessions: SessionsOfTest
let session: ManagedSession
let titles: SessionTitles
const backend = new ScriptedBackend()

async function open(fields: Parameters<SessionsOfTest['storeSession']>[0] = {}): Promise<void> {
  const id = sessions.storeSession(fields)
  await sessions.services.conversations.getSession(id)
  const loaded = sessions.services.registry.get(id)
  if (!loaded) throw new Error('The session was not stored')
  session = loaded
  const agentFields: AgentFields = session
  agentFields.agent = backend
}

beforeEach(() => {
  sessions = openSessions()
  titles = sessions.services.titles
  backend.miniAnswer = null
})
afterEach(() => sessions.close())

const say = (content: string, fields: Partial<SessionMessage> = {}) =>
  sessions.services.transcript.append(session, { role: 'user', content, ...fields })
const shownTitles = () => sessions.events.flatMap(event => (event.type === 'title_generated' ? [event.title] : []))

it.each([
  ['x'.repeat(50), 'x'.repeat(50)],
  ['x'.repeat(51), `${'x'.repeat(50)}…`],
  ['Ask @crm, not @crm', 'Ask Customers, not @crm'],
])('names a session after its first message: %s', async (content, title) => {
  await open()
  await titles.nameAfterFirstMessage(session, say(content, { badges: [{ rawText: '@crm', label: 'Customers' }] }))
  expect([session.name, shownTitles()]).toEqual([title, [title]])
})

it('takes a better name from the model, and leaves sessions alone that have one', async () => {
  await open()
  backend.miniAnswer = 'Sales by Region'
  await titles.nameAfterFirstMessage(session, say('Show me the sales'))
  await vi.waitFor(() => expect(shownTitles()).toEqual(['Show me the sales', 'Sales by Region']))
  await titles.nameAfterFirstMessage(session, say('And now?'))
  await open({ triggeredBy: { automationName: 'Daily', timestamp: 1 } })
  await titles.nameAfterFirstMessage(session, say('Report'))
  expect(shownTitles()).toHaveLength(2)
})

it('finds a new name on request, and says why when there is none', async () => {
  await open({ name: 'Old' })
  expect(await titles.refreshTitle('none')).toEqual({ success: false, error: 'Session not found' })
  const nothingSaid = { success: false, error: 'No user messages to generate title from' }
  expect(await titles.refreshTitle(session.id)).toEqual(nothingSaid)
  say('Compare the regions of last year')
  expect(await titles.refreshTitle(session.id)).toEqual({ success: false, error: 'Failed to generate title' })
  backend.miniAnswer = 'Regions Compared'
  expect(await titles.refreshTitle(session.id)).toEqual({ success: true, title: 'Regions Compared' })
  expect(sessions.events.at(-1)).toMatchObject({ type: 'async_operation', isOngoing: false })
})

it('completes a text for other parts of the program', async () => {
  await open()
  sessions.services.agents.getOrCreateAgent = async () => backend
  backend.miniAnswer = ' 42 '
  expect(await titles.runUtilityCompletion(session.id, 'Sum')).toBe('42')
  backend.miniAnswer = ' '
  const empty = titles.runUtilityCompletion(session.id, 'Sum')
  await expect(empty).rejects.toThrow('Utility completion returned empty response')
})
