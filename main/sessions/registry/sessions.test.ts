/*
 * Tests the session services together on a store of their own, from loading and editing to unread
 * counts, deletion and quitting. Each test opens fresh sessions in which the turn state, the
 * message queue and the agents are mocks, so queued messages are handed over but not run. The
 * helpers look at a session from different sides: `stored` reads the store, `load` gives the
 * record in memory, and `open` has the transcript read first. Many tests compare these views after
 * a change.
 */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import type { StoredMessage } from '../../../common/sessions/session-types'
import { sessionPersistenceQueue } from '../../config/sessions/persistence-queue'
import { ensureSessionDirForPersistence } from '../../config/sessions/session-folders'
import { removeSessionLeftovers } from '../../config/sessions/session-leftovers'
import { saveWorkspaceConfig } from '../../config/workspace-config'
import { getPermissionMode } from '../../permissions/modes/mode-manager'
import type { ManagedSession } from '../records/managed-session'
import type { SessionManager } from '../session-manager'
import { defaultSessionRuntimeHooks, setSessionRuntimeHooks } from '../session-runtime-hooks'
import { openSessions, type SessionsOfTest } from '../testing/open-sessions'

let sessions: SessionsOfTest
let services: SessionManager
const turnState = { enqueue: vi.fn() }
const messageQueue = { processNextQueuedMessage: vi.fn() }
/**
 * Ending an agent succeeds unless a test makes it fail.
 */
const agents = { dropAgent: vi.fn(async () => {}) }

beforeEach(() => {
  // The mocks are created once for the whole file, so calls from an earlier test would otherwise
  // still be counted.
  vi.clearAllMocks()
  sessions = openSessions({ turnState, messageQueue, agents })
  services = sessions.services
})
afterEach(() => sessions.close())

/**
 * The content follows from the id, so `message('q')` reads `<q>` and the expectations below can
 * tell messages apart by their text.
 */
const message = (id: string, type: StoredMessage['type'] = 'assistant', fields: Partial<StoredMessage> = {}) => ({
  id,
  type,
  content: `<${id}>`,
  timestamp: 1,
  ...fields,
})

/**
 * Goes past the registry and the write queue, so a change that still waits to be written doesn't
 * show here.
 */
const stored = (id: string) => sessions.store.loadSession(sessions.workspace.rootPath, id)

/**
 * Registers the session if it isn't in memory yet, and fails at once when none is stored.
 */
function load(id: string): ManagedSession {
  const session = services.registry.load(id)
  if (!session) throw new Error(`No session ${id}`)
  return session
}

/**
 * Asking for the conversation loads the transcript. From then on the record counts as in use and
 * is written whole, through the queue.
 */
async function open(id: string): Promise<ManagedSession> {
  await services.conversations.getSession(id)
  return load(id)
}

it('starts with the newest 200 sessions of a workspace and finds the others by their id', async () => {
  // `lastUsedAt` runs from 1 for `s0` to 201 for `s200`, so `s0` is the one that falls outside the
  // newest 200.
  for (let index = 0; index < 201; index++) sessions.storeSession({ id: `s${index}`, lastUsedAt: index + 1 })
  services.registry.reloadSessions()
  expect(services.registry.all()).toHaveLength(200)
  expect(services.registry.get('s0')).toBeUndefined()
  // Finds `s0` although the reload has left it out, because a single id is looked up in the store.
  expect(await services.conversations.getSession('s0')).toMatchObject({
    id: 's0',
    workspaceName: 'Sales',
    messages: [],
  })
  expect(await services.conversations.getSession('none')).toBeNull()
})

it('restores how far a session may go: its own mode, else that of its workspace', () => {
  const { id, name, slug, createdAt, rootPath } = sessions.workspace
  const fields = { localMcpServers: { enabled: true }, trustedDirectories: [], updatedAt: 1 }
  saveWorkspaceConfig(rootPath, { id, name, slug, createdAt, ...fields, defaults: { permissionMode: 'safe' } })
  // The first session stores a mode of its own; the second has none and falls back to the
  // workspace's `safe`.
  const [own, other] = [sessions.storeSession({ permissionMode: 'ask' }), sessions.storeSession()]
  services.registry.reloadSessions()
  // Asks the mode manager rather than the records, since registering a session has to restore the
  // mode there.
  expect([getPermissionMode(own), getPermissionMode(other)]).toEqual(['ask', 'safe'])
})

it('clears an LLM connection that is gone, and keeps sessions in use when it reads the store again', async () => {
  // No connection with the slug `gone` is configured, so the session is orphaned from the start.
  const id = sessions.storeSession({ llmConnection: 'gone', connectionLocked: true, messages: [message('a')] })
  services.registry.reloadSessions()
  expect(services.registry.get(id)).toMatchObject({ llmConnection: undefined, connectionLocked: false })
  // Opening loads the transcript, which marks the record as in use for the second reload.
  const session = await open(id)
  services.registry.reloadSessions()
  // `toBe` compares identity: an equal but new record would fail here.
  expect(services.registry.get(id)).toBe(session)
})

describe('a transcript', () => {
  it('is read once, and what waited in it is sent', async () => {
    const waiting = message('q', 'user', { isQueued: true })
    const id = sessions.storeSession({ messages: [message('a', 'user'), message('b'), waiting] })
    // Set up before the first read, so that each read of the store is counted.
    const read = vi.spyOn(sessions.store, 'loadSession')
    // Both requests start before either has finished. A single read shows that the second one
    // joins the first instead of loading again.
    const [first, second] = await Promise.all([
      services.conversations.getSession(id),
      services.conversations.getSession(id),
    ])
    expect(read).toHaveBeenCalledTimes(1)
    expect(second).toEqual(first)
    expect(first?.messages.map(({ role, lane }) => [role, lane])).toEqual([
      ['user', undefined],
      ['assistant', 'response'],
      ['user', undefined],
    ])
    // The message that was stored as queued goes back to the turn state under its old id, attached
    // to the registered record.
    expect(turnState.enqueue).toHaveBeenCalledWith(load(id), { message: '<q>', messageId: 'q' })
    // The queue may be started after the conversation has been returned, so the test polls for it.
    await vi.waitFor(() => expect(messageQueue.processNextQueuedMessage).toHaveBeenCalledWith(id))
  })

  it('gets back after a kill what only the agent program has stored', async () => {
    // Points the agent program's folder into the test's own folder, where the transcript below is
    // written.
    vi.stubEnv('KORVANE_CLAUDE_HOME', join(sessions.folder, 'claude'))
    onTestFinished(() => void vi.unstubAllEnvs())
    const text = (text: string) => ({ type: 'text', text })
    const call = { type: 'tool_use', id: 'c', name: 'Bash', input: {} }
    const said = (id: string, ...content: object[]) => ({ type: 'assistant', id, content })
    // What the agent program has stored: `r0` is older than anything the session knows, `r1` is
    // known, and the texts of `r2` and `r3` are missing from the session.
    const lines = [
      said('r0', text('Long ago.')),
      { type: 'user', uuid: 'u1', content: [text('How much?')] },
      said('r1', text('Known.'), call),
      { type: 'user', uuid: 'u2', content: [{ type: 'tool_result', tool_use_id: 'c', content: '' }] },
      said('r2', text('I count.'), call),
      said('r3', text('It is')),
    ]
    mkdirSync(join(sessions.folder, 'claude/sessions'), { recursive: true })
    // The file is named after the `sdkSessionId` of the session, which is how the two are matched.
    writeFileSync(
      join(sessions.folder, 'claude/sessions/own.jsonl'),
      lines.map(line => JSON.stringify(line)).join('\n'),
    )
    // Its `turnId` ties this message to `r1`, so what follows `r1` in the file is what may be
    // missing.
    const known = message('known', 'assistant', { turnId: 'r1', isIntermediate: true })
    // The tool call of `r2` was stored, but not the text that came before it.
    const messages = [message('question', 'user'), known, message('call', 'tool', { turnId: 'r2' })]
    const session = await open(sessions.storeSession({ sdkSessionId: 'own', messages }))
    expect(session.messages.map(({ content, isIntermediate = false }) => [content, isIntermediate])).toEqual([
      ['<question>', false],
      ['<known>', true],
      ['I count.', true],
      ['<call>', false],
      ['It is', false],
      ['Response interrupted', false],
    ])
  })

  it('is written with every kind of change, but without passing states', async () => {
    const id = sessions.storeSession({ messages: [message('a', 'user'), message('b'), message('c')] })
    const session = await open(id)
    const { transcript, persistence } = services
    // A status message is shown in memory but left out of what is stored.
    transcript.append(session, { role: 'status', content: 'Compacting' })
    // The tool message itself is stored, but without its `isPending`, which means nothing once the
    // program has ended.
    transcript.append(session, { role: 'tool', content: 'Run', isPending: true })
    transcript.change(session, 'a', { content: 'changed' })
    transcript.remove(session, ['b'])
    // Changing a message that was removed returns `undefined` and doesn't bring it back.
    expect(transcript.change(session, 'b', { content: 'too late' })).toBeUndefined()
    persistence.persistSession(session)
    // `persistSession` only queues the write; the flush makes sure that it is in the store before
    // it is read.
    await persistence.flushSession(id)
    // `a` has its new text, `b` is gone, `c` is untouched and `Run` is added at the end.
    expect(stored(id)?.messages.map(({ content }) => content)).toEqual(['changed', '<c>', 'Run'])
    expect(stored(id)?.messages[2]).not.toHaveProperty('isPending')
  })

  it('takes messages of the program itself', async () => {
    const id = sessions.storeSession()
    const first = await services.conversations.appendLocalMessage(id, { role: 'user', content: ' Run  the\nreport ' })
    const second = await services.conversations.appendLocalMessage(id, { role: 'info', content: 'Done' })
    // Strictly greater, even if both messages are appended within the same millisecond, so their
    // order stays clear.
    expect(second.timestamp).toBeGreaterThan(first.timestamp)
    // The preview has its blanks and line breaks reduced to single spaces. The `info` message
    // counts as a message, but the last role remains `user`.
    expect(load(id)).toMatchObject({ preview: 'Run the report', lastMessageRole: 'user', messageCount: 2 })
    // The list holds a single event: the `info` message sends none.
    expect(sessions.events).toMatchObject([{ type: 'user_message', sessionId: id, status: 'accepted', message: first }])
    const local = services.conversations.appendLocalMessage('none', { role: 'user', content: '' })
    await expect(local).rejects.toThrow('Session none not found')
  })
})

describe('a change of the header', () => {
  it('reaches the store, whether or not the transcript was read, and leaves the session in its place', async () => {
    const ids = [sessions.storeSession(), sessions.storeSession()] as const
    services.registry.reloadSessions()
    // Only the second session is opened. The first is thus written at once and in part, the second
    // whole and through the queue.
    await open(ids[1])
    for (const id of ids) {
      await services.edits.archiveSession(id)
      await services.edits.setPendingPlanExecution(id, '/plan.md')
      await services.edits.markCompactionComplete(id)
      // Returns without waiting for the write, so the flush in the next line is needed before the
      // store is read.
      services.persistence.changeHeader(load(id), { permissionMode: 'safe' })
      await services.persistence.flushSession(id)
      const pendingPlanExecution = { planPath: '/plan.md', awaitingCompaction: false }
      // `lastUsedAt` is still 1: a changed header doesn't move the session up in the lists.
      expect(stored(id)).toMatchObject({
        isArchived: true,
        permissionMode: 'safe',
        lastUsedAt: 1,
        pendingPlanExecution,
      })
    }
    // One event per session, from archiving. The plan and the permission mode change without one.
    expect(sessions.eventTypes()).toEqual(['session_archived', 'session_archived'])
  })

  it('also reaches a session that is older than those in memory', async () => {
    // Nothing is reloaded here, so the session isn't in memory and the edit has to fetch it by its
    // id.
    const id = sessions.storeSession()
    await services.edits.renameSession(id, 'Old figures')
    await services.unread.markSessionUnread(id)
    expect(stored(id)).toMatchObject({ name: 'Old figures', hasUnread: true })
  })

  it('is not undone by an older write that still waits', async () => {
    const session = await open(sessions.storeSession())
    // Leaves a write in the queue that was made before the session became unread.
    services.persistence.persistSession(session)
    await services.unread.markSessionUnread(session.id)
    // If the older snapshot still waited, this would write it over the newer header.
    await services.quit.flushAllSessions()
    expect(stored(session.id)).toMatchObject({ hasUnread: true })
  })
})

describe('unread answers', () => {
  const summary = () => services.unread.getUnreadSummary().totalUnreadSessions

  it('are those that the user does not look at', async () => {
    const [seen, missed] = [sessions.storeSession(), sessions.storeSession({ messages: [message('a')] })]
    services.registry.reloadSessions()
    const { id: workspaceId } = sessions.workspace
    services.unread.setActiveViewingSession(seen, workspaceId)
    // Both sessions get a new answer, but only `missed` becomes unread, because the user is
    // looking at `seen`.
    for (const id of [seen, missed]) await services.unread.noteNewAnswer(load(id))
    expect([load(seen).hasUnread, load(missed).hasUnread, summary()]).toEqual([undefined, true, 1])
    await open(missed)
    services.unread.setActiveViewingSession(missed, workspaceId)
    // Marking as read is not awaited by `setActiveViewingSession`, so the test polls the store
    // until the last read message is there.
    await vi.waitFor(() => expect(stored(missed)).toMatchObject({ lastReadMessageId: 'a' }))
    expect(summary()).toBe(0)
  })

  it('count only in sessions that are listed', async () => {
    setSessionRuntimeHooks({ isPartnerOfAccount: code => code !== 'of-another-account' })
    // The hooks are shared by the whole process and would otherwise carry over into later tests.
    onTestFinished(() => setSessionRuntimeHooks(defaultSessionRuntimeHooks))
    // All four are stored as unread, but only the one without extra fields is listed: the others
    // are hidden, archived or of another account. Hence the total of 1.
    for (const fields of [{}, { hidden: true }, { isArchived: true }, { businessWorkspaceCode: 'of-another-account' }])
      sessions.storeSession({ hasUnread: true, ...fields })
    services.registry.reloadSessions()
    const { id } = sessions.workspace
    expect(services.unread.getUnreadSummary()).toEqual({
      totalUnreadSessions: 1,
      byWorkspace: { [id]: 1 },
      hasUnreadByWorkspace: { [id]: true },
    })
    await services.unread.markAllSessionsRead(id)
    // Reading all sessions of the workspace announces the new summary once, not once per session.
    expect([summary(), sessions.pushes]).toEqual([0, ['sessions:unreadSummaryChanged']])
  })
})

describe('a deleted session', () => {
  it('is gone with its files, and nobody who still holds it can bring it back', async () => {
    const id = sessions.storeSession()
    const folder = ensureSessionDirForPersistence({ id, workspaceRootPath: sessions.workspace.rootPath })
    const session = await open(id)
    // Leaves a write waiting, which the deletion has to cancel.
    services.persistence.persistSession(session)
    // The agent's end fails once, and the deletion must still go through.
    agents.dropAgent.mockRejectedValueOnce(new Error('stuck'))
    await services.removal.deleteSession(id)
    // From here on the test acts like a turn that still holds the record and ends late: it
    // appends, persists and saves a header.
    services.transcript.append(session, { role: 'assistant', content: 'late answer' })
    services.persistence.persistSession(session)
    await services.persistence.saveHeader(session, { name: 'late' })
    // Whatever one of these late calls had queued would now reach the store.
    await sessionPersistenceQueue.flushAll()
    expect([stored(id), services.registry.load(id), existsSync(folder)]).toEqual([null, null, false])
    expect(sessions.eventTypes()).toEqual(['session_deleted'])
    // A second deletion finds nothing and completes without an error.
    await expect(services.removal.deleteSession(id)).resolves.toBeUndefined()
  })

  it('leaves no file of its agent, and its transcript only until its last branch has a copy', async () => {
    vi.stubEnv('KORVANE_CLAUDE_HOME', join(sessions.folder, 'claude'))
    onTestFinished(() => void vi.unstubAllEnvs())
    const id = sessions.storeSession({ sdkSessionId: 'own', messages: [message('m1')] })
    // The branch has no agent transcript of its own yet and refers to `own`, that of the session
    // deleted below.
    const origin = { branchFromSessionId: id, branchFromMessageId: 'm1', branchFromSdkSessionId: 'own' }
    const branch = await open(sessions.storeSession(origin))
    const transcripts = join(sessions.folder, 'claude/sessions')
    const files = [join(sessions.folder, 'run/work/w1', id, 'turn-1/inputs/a.txt')]
    // Two of these transcripts belong to `own`. `unknown.jsonl` belongs to no session of the test
    // and has to survive.
    files.push(...['own.jsonl', 'own.agent-1.jsonl', 'unknown.jsonl'].map(name => join(transcripts, name)))
    for (const file of files) {
      mkdirSync(dirname(file), { recursive: true })
      writeFileSync(file, 'private')
    }
    await services.removal.deleteSession(id)
    // The work files go with the session at once, since no branch needs them.
    expect(readdirSync(join(sessions.folder, 'run/work/w1'))).toEqual([])
    // All three transcripts are still there, because the branch continues from `own`.
    expect(readdirSync(transcripts)).toHaveLength(3)

    // Gives the branch its own agent session and removes its reference to `own`, which was the
    // last one.
    await services.persistence.saveHeader(branch, { sdkSessionId: 'copy', branchFromSdkSessionId: undefined })
    await removeSessionLeftovers()
    // Both files of `own` are gone now, and the unknown one is left alone.
    expect(readdirSync(transcripts)).toEqual(['unknown.jsonl'])
    // The store no longer remembers the deleted session as one with files to remove.
    expect(sessions.store.listSessionsWithLeftovers()).toEqual([])
  })
})

it('writes nothing after the clean-up at quit', async () => {
  const session = await open(sessions.storeSession({ name: 'kept' }))
  services.quit.cleanup()
  // The record in memory still takes the new name, but after `cleanup` nothing is written, so the
  // store keeps `kept`.
  await services.persistence.saveHeader(session, { name: 'late' })
  expect(stored(session.id)).toMatchObject({ name: 'kept' })
})
