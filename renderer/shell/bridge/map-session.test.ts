/*
 * Checks how stored transcripts and sessions become the page's messages and tasks. Small builders
 * supply a plain entry and a bare session, and each test overrides just the fields it is about.
 * The last test joins two made messages, to show that a finished text can replace a streamed one
 * without losing what only the streamed one knew.
 */
import { expect, it } from 'vitest'
import type { SessionMessage } from '../../../common/sessions/session-types'
import { makeMessage, mapDrellisMessage, mapDrellisSession, type ReadSession } from './map-session'
import { mergeCompletedStreamTextMessage } from './stream-text'

const entry = (fields: Partial<SessionMessage>): SessionMessage => ({
  id: 'm1',
  role: 'assistant',
  content: 'Text',
  timestamp: 1000,
  ...fields,
})
/**
 * Has no name, preview or messages, so that the fallbacks come into play.
 */
const session: ReadSession = { id: 's1', workspaceRootPath: '/w', createdAt: 1000, lastUsedAt: 2000 }

// Each row gives the fields that differ from a plain assistant entry and the part of the message
// they must lead to. A lane beats the intermediate mark, an error mark beats the status
// "completed", and a tool without a result shows its content. The timestamp 1000 counts
// milliseconds, hence one second after the start of 1970.
it.each<[Partial<SessionMessage>, object]>([
  [{ role: 'warning' }, { type: 'system' }],
  [{ isIntermediate: true }, { type: 'reasoning', streamState: 'intermediate', reasoningLoading: false }],
  [{ lane: 'thinking', isIntermediate: true }, { type: 'thought' }],
  [{}, { type: 'assistant', streamState: 'final', timestamp: '1970-01-01T00:00:01.000Z' }],
  [
    { role: 'tool', toolStatus: 'executing' },
    { type: 'tool', status: 'loading', content: 'Text' },
  ],
  [
    { role: 'tool', toolStatus: 'completed', toolResult: 'Done', isError: true },
    { status: 'error', content: 'Done' },
  ],
])('maps the transcript entry %o', (fields, message) => {
  expect(mapDrellisMessage(entry(fields))).toMatchObject(message)
})

it('finds a title, a source and a state for each conversation', () => {
  expect(mapDrellisSession(session, 'W1')).toMatchObject({ prompt: '新对话', summary: '新对话', wkpCode: 'W1' })
  // The session's own code W2 must win over the asked W1, and the label alone is enough to set the
  // source.
  const robot = { ...session, name: 'Report', businessWorkspaceCode: 'W2', labels: ['source::dingtalk'] }
  const messages = [entry({}), entry({ role: 'user', content: 'Write it' })]
  // The assistant's entry comes first in the list, yet the prompt is the first text of the user;
  // the name goes to the summary.
  expect(mapDrellisSession({ ...robot, messages, isProcessing: true }, 'W1')).toMatchObject({
    prompt: 'Write it',
    summary: 'Report',
    wkpCode: 'W2',
    source: 'dingtalk',
    status: 'running',
  })
})

// The settled request stands after the open one, so taking the last request without looking at its
// status would fail here.
it('finds the credential that a reopened conversation still waits for', () => {
  const request = { role: 'auth-request', authRequestType: 'credential', authSourceSlug: 'crm' } as const
  const open = entry({ ...request, authRequestId: 'a2', authStatus: 'pending' })
  const done = entry({ ...request, authRequestId: 'a1', authStatus: 'completed' })
  const read = (messages: SessionMessage[]) => mapDrellisSession({ ...session, messages }, 'W1').authRequest
  // The entry names no mode, so "bearer" is the default showing through.
  expect(read([open, done])).toMatchObject({ requestId: 'a2', sessionId: 's1', sourceSlug: 'crm', mode: 'bearer' })
  expect(read([done])).toBeUndefined()
})

it('puts the finished text in the place of the streamed one', () => {
  const live = makeMessage('assistant-t1', 'assistant', 'Hel', { status: 'loading', turnId: 't1', isPending: true })
  // The empty content and the missing turnId are the point: the merge must keep "Hel" and "t1"
  // from the live message, and its id as well, while the pending and loading marks go.
  const complete = makeMessage('m9', 'assistant', '', { isPending: false, turnId: undefined })
  expect(mergeCompletedStreamTextMessage(live, complete)).toMatchObject({
    id: 'assistant-t1',
    content: 'Hel',
    status: undefined,
    turnId: 't1',
    isPending: false,
  })
})
