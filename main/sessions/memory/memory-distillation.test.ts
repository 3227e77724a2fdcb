/*
 * Drives memory distillation through a real set of session services, with a scripted backend for
 * the model and a hook that collects what would be remembered. Each test opens a stored
 * conversation, schedules one or more answers and waits until the session is no longer distilling.
 * It then looks at three traces: the prompts the model got, the memories written, and the mark in
 * the state store. The runtime hooks are shared by the whole module, so each test starts by
 * setting them and ends by restoring the defaults.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { StoredMessage } from '../../../common/sessions/session-types'
import type { AgentFields } from '../agents/agent-fields'
import type { ManagedSession } from '../records/managed-session'
import {
  defaultSessionRuntimeHooks,
  type RuntimeMemoryInput,
  type RuntimeMemorySummary,
  setSessionRuntimeHooks,
} from '../session-runtime-hooks'
import { openSessions, type SessionsOfTest } from '../testing/open-sessions'
import { hold, ScriptedBackend } from '../testing/scripted-backend'
import { normalizeMemoryOutput } from './distill-memory'
import type { MemoryDistillation } from './memory-distillation'

const MEMORY: RuntimeMemorySummary = { id: 'm', kind: 'k', confidence: 1, sensitivity: 's', retention: 'r' }

let sessions: SessionsOfTest
let distillation: MemoryDistillation
let backend: ScriptedBackend
let written: RuntimeMemoryInput[]

beforeEach(() => {
  sessions = openSessions()
  distillation = sessions.services.distillation
  backend = new ScriptedBackend()
  backend.miniAnswer = '- 用户偏好简短回答'
  written = []
  setSessionRuntimeHooks({
    writeRuntimeMemory(memory) {
      written.push(memory)
      // Any memory given back counts as success. Without one, the distillation would be skipped
      // and no mark set.
      return MEMORY
    },
  })
})
afterEach(() => {
  setSessionRuntimeHooks(defaultSessionRuntimeHooks)
  sessions.close()
})

const said = (id: string, type: StoredMessage['type'], content: string): StoredMessage => ({ id, type, content })
const CONVERSATION = [
  said('1', 'user', 'Hello'),
  said('2', 'assistant', 'Hi'),
  said('3', 'user', 'Be brief'),
  said('4', 'assistant', 'Fine'),
]

/**
 * Stores the messages and loads them back, so the record is built as in the running program. The
 * messages have to be loaded before scheduling, which reads them from the record at once.
 */
async function open(messages = CONVERSATION): Promise<ManagedSession> {
  const session = sessions.services.registry.load(sessions.storeSession({ messages }))
  if (!session) throw new Error('No session')
  await sessions.services.conversations.ensureMessagesLoaded(session)
  // The record is read-only except through its group of fields. Without an agent, scheduling would
  // return without doing anything.
  const fields: AgentFields = session
  fields.agent = backend
  return session
}

async function distil(session: ManagedSession, messageId: string): Promise<void> {
  distillation.scheduleSessionMemoryDistillation(session, messageId)
  // Scheduling sets the flag before it returns, so false can't be left over from before the run.
  // If nothing had been started on a new record, the flag would be undefined and the wait would
  // fail.
  await vi.waitFor(() => expect(session.memoryDistillationInFlight).toBe(false))
}
const markOf = ({ id }: ManagedSession) => sessions.store.getMemoryDistillationState(id).lastFinalMessageId

it('remembers each finished answer once', async () => {
  const session = await open()
  await distil(session, '4')
  // This second run starts, but ends at the stored mark before it reaches the model.
  await distil(session, '4')
  expect(written).toMatchObject([
    { sessionId: session.id, sourceSessionId: session.id, kind: 'session_summary', content: '- 用户偏好简短回答' },
  ])
  expect(backend.miniPrompts).toHaveLength(1)
  expect(backend.miniPrompts[0]).toContain('User: Be brief\n\nAssistant: Fine\n</conversation_transcript>')
  expect(markOf(session)).toBe('4')
})

it('waits for enough conversation, and tries again when nothing keeps the memory', async () => {
  // Five messages, of which three count: the fourth is blank and the fifth is a tool call.
  const short = await open([...CONVERSATION.slice(0, 3), said('4', 'assistant', '  '), said('5', 'tool', 'ls')])
  await distil(short, '4')
  expect(backend.miniPrompts).toEqual([])
  // The default hooks return no memory here, which stands for a partner that keeps none.
  setSessionRuntimeHooks(defaultSessionRuntimeHooks)
  const session = await open()
  await distil(session, '4')
  // The model was asked once, yet the answer has no mark, so the next call may ask again.
  expect([backend.miniPrompts.length, markOf(session)]).toEqual([1, undefined])
  // The marker also counts in lower case and with a full stop. Nothing is written, but the answer
  // is marked as done.
  backend.miniAnswer = 'no_memory.'
  await distil(session, '4')
  expect(markOf(session)).toBe('4')
})

it('learns nothing from a conversation that the user deletes meanwhile', async () => {
  const session = await open()
  // Holds the model in the middle of its answer: the test learns when it got there and decides
  // when it goes on.
  const { step, reached, release } = hold()
  backend.runMiniCompletion = async () => {
    await step()
    return '- 用户偏好简短回答'
  }
  distillation.scheduleSessionMemoryDistillation(session, '4')
  // Without this wait, the deletion could come before the model was asked, and the test would
  // check another path.
  await reached
  await sessions.services.removal.deleteSession(session.id)
  release()
  // The flag is freed for a deleted session too, and by then a memory would have been written.
  await vi.waitFor(() => expect(session.memoryDistillationInFlight).toBe(false))
  expect(written).toEqual([])
})

it('distils only the newest of the answers that came in the meantime', async () => {
  const session = await open()
  const { step, reached, release } = hold()
  // Bound before the method is replaced, so the replacement can still call the original and
  // doesn't call itself.
  const answer = backend.runMiniCompletion.bind(backend)
  backend.runMiniCompletion = async prompt => {
    await step()
    return answer(prompt)
  }
  // The first starts at once, "b" waits, and "c" takes its place. The ids needn't belong to a
  // message, as they are only compared and stored.
  for (const id of ['a', 'b', 'c']) distillation.scheduleSessionMemoryDistillation(session, id)
  await reached
  release()
  await vi.waitFor(() => expect(markOf(session)).toBe('c'))
  // One memory for "a" and one for "c". The mark is set after the write, so both are there once it
  // reads "c".
  expect(written).toHaveLength(2)
})

it.each([
  ['```markdown\n- A\n- B\n```', '- A\n- B'],
  ['```markdown\nNO_MEMORY\n```', ''],
  [`${'x'.repeat(3_999)}  ${'y'.repeat(1_000)}`, 'x'.repeat(3_999)],
  [null, ''],
])('takes the memory out of the answer %j', (answer, memory) => {
  expect(normalizeMemoryOutput(answer)).toBe(memory)
})
