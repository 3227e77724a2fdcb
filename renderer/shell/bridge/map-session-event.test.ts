/*
 * Checks how single session events become updates of the page's conversation record. A table pairs
 * an event with the part of the update that matters, and one loop runs it through the mapper. Two
 * further tests cover what the table can't: that a live failure and a stored one read alike, and
 * that some keys or whole updates are absent.
 */
import { expect, it } from 'vitest'
import { NOTICES } from '../../../common/sessions/notices'
import type { SessionEventBody } from '../../../common/sessions/session-events'
import type { SessionMessage } from '../../../common/sessions/session-types'
import { explainFailure, failureOf } from '../../../common/sessions/typed-error'
import { mapDrellisMessage } from './map-session'
import { mapDrellisEvent } from './map-session-event'

/**
 * Adds the session id to each event, so that the table can leave it out; ids built from the
 * session therefore end in "s1".
 */
const map = (event: SessionEventBody) => mapDrellisEvent({ ...event, sessionId: 's1' })
const entry = (fields: Partial<SessionMessage>): SessionMessage => ({
  id: 'm1',
  role: 'user',
  content: 'Hello',
  timestamp: 1000,
  ...fields,
})
const permission = { requestId: 'perm-1', toolName: 'Bash', command: 'rm a', description: 'Delete a' }
const credential = { requestId: 'a1', sessionId: 's1', sourceSlug: 'crm', sourceName: 'CRM' }

/**
 * Each row holds a name, an event and the expected part of the update. Fields left out of the
 * third column are not checked, so a row says nothing about extra keys. Where an event has no
 * turnId, the message id falls back to the session, as in "assistant-s1".
 */
const cases: [string, SessionEventBody, object][] = [
  [
    'the user’s message comes back under the page’s own id',
    { type: 'user_message', message: entry({}), status: 'accepted', optimisticMessageId: 'optimistic-user-1' },
    { status: 'running', message: { id: 'optimistic-user-1', type: 'user', content: 'Hello' } },
  ],
  [
    'the result of an app run is no message of the user',
    { type: 'user_message', message: entry({ content: '<workspace_app_run_result>' }), status: 'processing' },
    { status: 'running' },
  ],
  [
    'answer text',
    { type: 'text_delta', delta: 'Hi', turnId: 't1' },
    { message: { id: 'assistant-t1', type: 'assistant', streamState: 'pending', status: 'loading', isPending: true } },
  ],
  [
    'narration, known by its mark alone',
    { type: 'text_delta', delta: 'I look', turnId: 't1', isIntermediate: true },
    { message: { id: 'reasoning-t1', type: 'reasoning', streamState: 'intermediate', reasoningLoading: true } },
  ],
  [
    'a lane weighs more than the mark',
    { type: 'text_delta', delta: 'Hi', isIntermediate: true, lane: 'response' },
    { message: { id: 'assistant-s1', type: 'assistant', isIntermediate: false } },
  ],
  [
    'a finished text has its stored id',
    { type: 'text_complete', text: 'Hi you', lane: 'response', messageId: 'm9', timestamp: 1, turnId: 't1' },
    { message: { id: 'm9', content: 'Hi you', streamState: 'final', isPending: false, reasoningLoading: false } },
  ],
  [
    'a tool keeps both names',
    { type: 'tool_start', toolName: 'mcp__official-web-search__search', toolUseId: 'u1', toolInput: {}, timestamp: 1 },
    { message: { id: 'u1', type: 'tool', toolName: 'web_search', content: '{}', status: 'loading' } },
  ],
  [
    'a failed tool',
    { type: 'tool_result', toolName: 'Bash', toolUseId: 'u1', result: 'no', isError: true },
    { message: { id: 'u1', content: 'no', canonicalToolName: 'Bash', status: 'error' } },
  ],
  [
    'a permission question',
    { type: 'permission_request', request: { ...permission, type: 'bash' } },
    { permissionRequest: { id: 'perm-1', taskId: 's1', promptType: 'bash', question: 'Delete a', filePath: 'rm a' } },
  ],
  [
    'a settled question says which',
    { type: 'user_input_resolved', requestId: 'q1' },
    { userInputRequest: null, userInputResolved: { requestId: 'q1' } },
  ],
  [
    'a source wants a password',
    { type: 'auth_request', message: entry({}), request: { ...credential, type: 'credential', mode: 'bearer' } },
    { authRequest: { requestId: 'a1', type: 'credential' } },
  ],
  ['the end clears what was asked', { type: 'complete' }, { permissionRequest: null, userInputRequest: null }],
  ['a stop that came after the answer', { type: 'interrupted', queuedMessages: ['Next'] }, { status: 'completed' }],
  [
    'the end of a compaction replaces the line that announced it',
    { type: 'info', message: NOTICES.compacted, statusType: 'compaction_complete' },
    { message: { id: 'status-s1', status: 'success' } },
  ],
  [
    'background work that was stopped',
    { type: 'task_completed', taskId: 'b1', status: 'stopped' },
    { message: { id: 'task-completed-b1', content: '后台任务 b1 已停止' } },
  ],
]

// The ids and the type are the same claim for each row, so they are added here. The change is
// spread last and is compared as a subset.
it.each(cases)('%s', (_name, event, change) => {
  expect(map(event)).toMatchObject({ taskId: 's1', sessionId: 's1', type: event.type, ...change })
})

// The live path takes the message straight from the event, while the reopened path goes through
// the stored entry's code, title and details. Both must end in the same sentence, or a failure
// would change its words when the conversation is loaded again.
it('a failure reads the same at once and when the conversation is opened again', () => {
  const error = explainFailure(failureOf('billing_error', { status: 402, reason: 'No credit left' }))
  // Renames the parts of the error to the field names a stored message uses.
  const { code: errorCode, title: errorTitle, message: content, details: errorDetails } = error
  expect(map({ type: 'typed_error', error })?.error).toBe(content)
  expect(mapDrellisMessage(entry({ role: 'error', content, errorCode, errorTitle, errorDetails })).content).toBe(
    content,
  )
})

// A subset match can't show that a key is missing, so these checks ask for its absence. The
// difference counts: null in an update clears a question, while a missing key says nothing about
// it.
it('leaves alone what an event does not speak of', () => {
  // A queued message must not set the status, since the turn before it may still be running.
  expect(map({ type: 'user_message', message: entry({}), status: 'queued' })).not.toHaveProperty('status')
  expect(map({ type: 'title_generated', title: 'Plan' })).not.toHaveProperty('permissionRequest')
  // The event has no turnId, and makeMessage drops undefined fields, so the key itself is gone and
  // can't wipe a turnId when laid over another message.
  expect(map({ type: 'text_delta', delta: 'Hi' })?.message).not.toHaveProperty('turnId')
  expect(map({ type: 'labels_changed', labels: [] })).toBeUndefined()
  const oauth = { ...credential, type: 'oauth' as const }
  // Only a credential request is put to the page; for another type the mapper returns undefined,
  // not an update without content.
  expect(map({ type: 'auth_request', message: entry({}), request: oauth })).toBeUndefined()
})
