/*
 * Exercises the session store through its public methods against a database that is set up before
 * each test and closed after it. Small builders supply sessions and messages whose ids are single
 * letters, so a transcript can be written and compared as a string such as "abc". Most tests
 * persist a session, persist or change it again, and then check what loading, listing or searching
 * gives back. The last test calls the preview and snippet functions directly.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { StoredMessage, StoredSession } from '../../../common/sessions/session-types'
import { installStructuredStateStore } from '../../config/structured-state/testing'
import type { DatabaseRuntime } from '../../store/database-runtime'
import { extractSearchSnippet } from './message-search'
import { extractPreview } from './session-rows'
import { SqliteSessionStateStore } from './sqlite-session-state-store'

let database: DatabaseRuntime
let store: SqliteSessionStateStore

// Two workspaces exist, so that tests can also ask for a session through the one it does not
// belong to.
beforeEach(() => {
  ;({ database } = installStructuredStateStore('/w', '/other'))
  store = new SqliteSessionStateStore(database)
})
afterEach(() => database.close())

/**
 * The content defaults to the id, which lets the transcript tests compare texts and ids alike.
 */
const message = (id: string, content = id, fields: Partial<StoredMessage> = {}): StoredMessage => ({
  id,
  content,
  timestamp: 5,
  type: 'assistant',
  ...fields,
})

/**
 * An empty string splits into no letters and so gives an empty transcript.
 */
const messages = (ids: string): StoredMessage[] => ids.split('').map(id => message(id))

/**
 * Starts with the assistant messages a, b and c. Fields passed in replace the defaults whole, so a
 * given messages array is not appended to them.
 */
const session = (fields: Partial<StoredSession> = {}): StoredSession => ({
  id: 's',
  workspaceRootPath: '/w',
  createdAt: 1,
  lastUsedAt: 2,
  labels: [],
  enabledSourceSlugs: [],
  messages: messages('abc'),
  tokenUsage: { inputTokens: 1, outputTokens: 2, totalTokens: 3, contextTokens: 0, costUsd: 0.5 },
  ...fields,
})

const stored = (id = 's') => store.loadSession('/w', id)
const storedTexts = () => stored()?.messages.map(({ content }) => content)
const anchorOf = (messageId: string) => store.getProviderTurnAnchor('s', messageId, 'claude-message-uuid')?.anchorId
/**
 * A session that branches off s at its message b. Tests spread it into a session of their own and
 * add the messages.
 */
const branch = { id: 'child', branchFromSessionId: 's', branchFromMessageId: 'b', branchFromSdkSessionId: 'sdk' }

it('gives back every field of a session that it was given', () => {
  // Mixes fields from the different kinds of storage: text and flag columns, times, lists, and
  // fields that share the additional JSON.
  const full = session({
    name: 'Plan',
    isFlagged: true,
    archivedAt: 9,
    isArchived: true,
    labels: ['bug', 'due::2026-01-01'],
    permissionMode: 'ask',
    appToolsetStaleAt: '2026-01-02T03:04:05.000Z',
    allowedSkillSlugs: ['pdf'],
    channelMeta: { conversationId: 'c' },
    pendingPlanExecution: { planPath: '/p.md', awaitingCompaction: true },
    triggeredBy: { automationName: 'Daily', timestamp: 3 },
  })
  store.persistSession(full)
  expect(stored()).toEqual(full)
  // The second write must clear as well as set: the undefined fields disappear, while the new
  // creation time is ignored in favour of the first.
  store.persistSession(session({ ...full, name: undefined, channelMeta: undefined, createdAt: 77, isFlagged: false }))
  expect(stored()).not.toHaveProperty('name')
  expect(stored()).not.toHaveProperty('channelMeta')
  expect(stored()).toMatchObject({ createdAt: 1 })
  expect(store.loadSession('/other', 's')).toBeNull()
})

describe('a transcript', () => {
  // Each row names a change to "abc", the transcript after it, and the ids passed as changed.
  // Undefined stands for a caller who does not say what changed, an empty list for one who reports
  // no changed message.
  it.each([
    ['grows', 'abcde', []],
    ['shrinks', 'ab', undefined],
    ['loses a message and gains one', 'acd', ['b']],
    ['loses a message in the middle', 'ac', ['b']],
    ['has a message moved in front of its last one', 'bac', ['a']],
    ['is turned round', 'cba', undefined],
    ['is replaced', 'xyz', undefined],
    ['is emptied', '', undefined],
  ])('that %s is stored as it is, and what stays keeps its anchor', (_case, after, changedIds) => {
    const anchor = { anchorId: 'msg_1', sdkSessionId: 'sdk' }
    store.persistSession(session(), [{ messageId: 'a', providerKind: 'claude-message-uuid', anchor }])
    store.persistSession(session({ messages: messages(after) }), [], changedIds)
    expect(storedTexts()).toEqual(after.split(''))
    // The anchor must survive any change that keeps message a, even a new position as in "cba",
    // and must be gone once a itself is gone, as in "xyz".
    expect(anchorOf('a')).toBe(after.includes('a') ? 'msg_1' : undefined)
  })

  it('keeps a change further back that comes with a new message, although a branch starts there', () => {
    store.persistSession(session())
    store.persistSession(session({ ...branch, messages: messages('ab') }))
    // Two changes arrive in one write: b gets a new text and d is appended. Handling just the
    // appended tail would lose the note on b.
    const changed = [message('a'), message('b', 'noted'), message('c'), message('d')]
    store.persistSession(session({ messages: changed }), [], ['b'])
    expect(storedTexts()).toEqual(['a', 'noted', 'c', 'd'])
    // The child's link points at b, so changing that message must not cost the child its link.
    expect(stored('child')).toMatchObject(branch)
  })

  it('can lose the message at which a branch starts: the branch keeps everything but the link', () => {
    store.persistSession(session())
    store.persistSession(session({ ...branch, messages: messages('ab') }))
    store.persistSession(session({ messages: messages('a') }))
    // The child still names b as its starting point, but the parent no longer has that message.
    // The store has to drop the link and accept the new message z all the same.
    store.persistSession(session({ ...branch, messages: messages('abz') }))
    expect(stored('child')).not.toHaveProperty('branchFromMessageId')
    expect(stored('child')?.messages).toHaveLength(3)
  })

  it('is not half written when one of its messages cannot be stored', () => {
    store.persistSession(session())
    // The blank id is refused after the session row with its new name has been written, so the old
    // state returns only if the whole transaction is rolled back.
    expect(() => store.persistSession(session({ name: 'new', messages: [...messages('abx'), message(' ')] }))).toThrow(
      'message.id must be a non-empty string',
    )
    expect(stored()).toEqual(session())
  })
})

it('keeps a deleted session deleted, whoever still writes it', () => {
  store.persistSession(session())
  expect(store.deleteSession('/w', 's')).toBe(true)
  // A late write to a deleted session is ignored without an error and must not revive it.
  store.persistSession(session({ messages: messages('abcd') }))
  expect([stored(), store.loadSessionConfigById('s'), store.listSessionIds('/w')]).toEqual([null, null, []])
  // Unlike the other lookups, the listing by prefix includes deleted sessions. A second deletion
  // fails, because the session no longer counts as found.
  expect(['', 's', 't'].map(prefix => store.listAllSessionIds(prefix))).toEqual([['s'], ['s'], []])
  expect(() => store.deleteSession('/w', 's')).toThrow('Session not found: s')
})

it('changes a header without touching the rest', () => {
  store.persistSession(session({ name: 'old', sharedUrl: 'https://x' }))
  // An undefined value in the update removes the field, while fields not mentioned, such as the
  // name, stay.
  store.updateSessionMetadata('/w', 's', { hasUnread: true, sharedUrl: undefined })
  expect(stored()).toEqual(session({ name: 'old', hasUnread: true }))
  // An unknown session is passed over silently here, whereas deleting one throws.
  expect(() => store.updateSessionMetadata('/w', 'none', { name: 'x' })).not.toThrow()
})

it('pages through sessions of the same time without gaps or repeats', () => {
  for (const [index, id] of [...'abcdefg'].entries()) {
    // Sessions a to e share the time 10, f and g the time 20, so pages of two must break between
    // sessions of equal time: gf, ed, cb, a.
    store.persistSession(session({ id, lastUsedAt: index < 5 ? 10 : 20, isArchived: id === 'c' }))
  }
  const found: string[] = []
  // An empty cursor starts at the newest session, just as no cursor does.
  let cursor = {}
  for (;;) {
    const page = store.listSessions('/w', { limit: 2, cursor })
    found.push(...page.items.map(({ id }) => id))
    if (!page.nextCursor) break
    cursor = page.nextCursor
  }
  expect(found.join('')).toBe('gfedcba')
  expect(store.listSessions('/w', { archived: true }).items.map(({ id }) => id)).toEqual(['c'])
  // Seven sessions fill this page exactly, and a full page alone must not promise another one.
  expect(store.listSessions('/w', { limit: 7 }).nextCursor).toBeNull()
  expect(() => store.listSessions('/w', { limit: 2.5 })).toThrow('Page limit must be a positive integer')
})

it('pages through messages from the newest back, or on from a place', () => {
  store.persistSession(session({ messages: Array.from({ length: 250 }, (_, index) => message(`m${index}`)) }))
  const page = (options = {}) => {
    const { items, nextSequence } = store.loadMessages('/w', 's', options)
    return [items[0]?.id, items.at(-1)?.id, nextSequence]
  }
  // The default page holds 100 messages. Sequences match the indexes here, so 150 is the oldest
  // message given and the place to go on from.
  expect(page()).toEqual(['m150', 'm249', 150])
  expect(page({ beforeSequence: 50 })).toEqual(['m0', 'm49', null])
  // Going forward, the next place is the last message given, 209, and the position itself is
  // excluded from the page.
  expect(page({ afterSequence: 199, limit: 10 })).toEqual(['m200', 'm209', 209])
  expect(() => store.loadMessages('/other', 's')).toThrow('Session not found: s')
})

it('finds what was said, whatever characters the query holds', () => {
  // Only the first message should match: the intermediate answer and the tool result hold the word
  // too, but are not searched.
  const said = [
    message('1', 'Ship the "blue (boat)" AND go', { type: 'user' }),
    message('2', 'blue narration', { isIntermediate: true }),
    message('3', 'blue result', { type: 'tool' }),
  ]
  store.persistSession(session({ messages: said }))
  store.persistSession(session({ id: 'hidden', hidden: true, messages: said }))
  const search = (query: string, options = {}) => store.searchMessages('/w', query, options)
  // Quotes, brackets and AND must be taken as plain text, not as search syntax. The equal messages
  // of the hidden session must not show up as a second result.
  expect(search(' "blue (boat)" AND ')).toMatchObject([{ sessionId: 's', matchCount: 1, matches: [{ lineNumber: 1 }] }])
  expect(search('BLUE')).toHaveLength(1)
  expect(search('BLUE', { ignoreCase: false })).toEqual([])
  store.persistSession(session({ messages: [message('1', 'red', { type: 'user' })] }))
  expect(search('blue')).toEqual([])
})

it('marks the sessions of a partner as stale once for each reason', () => {
  store.persistSession(session({ businessWorkspaceCode: 'p' }))
  const mark = (reason: string) => store.markWorkspaceAppToolsetsStale('p', reason, 1000)
  // Repeating a reason reports nothing, while a new reason reports the session again although it
  // is already stale.
  expect([mark('new app'), mark('new app'), mark('other')]).toEqual([['s'], [], ['s']])
  expect(stored()).toMatchObject({ appToolsetStale: true, appToolsetStaleAt: '1970-01-01T00:00:01.000Z' })
})

it('remembers up to where a session was distilled', () => {
  store.persistSession(session())
  expect(store.getMemoryDistillationState('s')).toEqual({})
  const state = { lastFinalMessageId: 'c', updatedAt: '2026-01-02T03:04:05.000Z' }
  store.saveMemoryDistillationState('s', state)
  // An ordinary write in between must leave the remembered position alone.
  store.persistSession(session({ name: 'later' }))
  expect(store.getMemoryDistillationState('s')).toEqual(state)
  expect(() => store.saveMemoryDistillationState('none', state)).toThrow('Session not found: none')
})

it('cuts previews and snippets to what a reader needs', () => {
  const content = '<edit_request>\nlong</edit_request> Fix  <b>this</b> [file:/a/b.ts]  now'
  expect(extractPreview([message('0'), message('1', content, { type: 'user' })])).toBe('Fix this now')
  const text = `${'a'.repeat(300)}needle${'b'.repeat(94)}`
  // The text has 400 characters with the match at 300. The snippet takes 150 of them from 75
  // before the match, and dots mark the cut at both ends.
  expect(extractSearchSnippet(text, 'Needle')).toBe(`...${text.slice(225, 375)}...`)
  // With the match at the start there is nothing to cut in front: "needle " and 143 letters make
  // up the 150 characters.
  expect(extractSearchSnippet(`  needle ${text}`, 'needle')).toMatch(/^needle a{143}\.\.\.$/)
})
