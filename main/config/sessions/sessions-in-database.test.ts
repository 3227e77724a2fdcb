/*
 * Runs session storage over a real SQLite file to check what depends on the database: ids that
 * stay taken after a deletion, and writes that survive a failure and a restart. Sessions go
 * through the persistence queue into the store, and closing and reopening the database stands for
 * the restart. The word lists are cut to one word each, so sessions of the same day compete for
 * the same id.
 */
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { StoredMessage } from '../../../common/sessions/session-types'
import { SqliteSessionStateStore } from '../../sessions/store/sqlite-session-state-store'
import { configureAppStateStore, SqliteAppStateStore } from '../../store/app-state-store'
import { DatabaseRuntime } from '../../store/database-runtime'
import { type ConfigurationOfTest, openConfiguration } from '../testing'
import { createWorkspaceAtPath } from '../workspace-config'
import { sessionPersistenceQueue } from './persistence-queue'
import { configureSessionStateStore, getSessionStateStore } from './session-state-store'
import { createSession, deleteSession, loadSession, saveSession } from './session-storage'

// Every new session draws the same words.
vi.mock('./session-words', () => ({ ADJECTIVES: ['calm'], NOUNS: ['river'] }))

let configuration: ConfigurationOfTest
let database: DatabaseRuntime
let roots: string[]

/** As the program does at its start, over the same file each time. */
function openDatabase(): void {
  // The path stays the same within a test, so a second call finds what the first database wrote.
  // Both stores are built over the runtime just opened and must be configured anew each time.
  database = DatabaseRuntime.open(join(configuration.folder, 'korvane.db'))
  configureAppStateStore(new SqliteAppStateStore(database))
  configureSessionStateStore(new SqliteSessionStateStore(database))
}

beforeEach(() => {
  configuration = openConfiguration()
  vi.stubEnv('KORVANE_CONTENT_HOME', join(configuration.folder, 'content'))
  openDatabase()
  roots = ['sales', 'support'].map(name => join(configuration.folder, name))
  for (const root of roots) createWorkspaceAtPath(root, root)
})
// The database lies in the configuration's folder, so it is closed before the configuration is.
afterEach(() => {
  database.close()
  vi.unstubAllEnvs()
  configuration.close()
})

/**
 * The content doubles as the message id, which lets an anchor refer to the message as "answer".
 */
const message = (content: string): StoredMessage => ({ id: content, type: 'assistant', content })

it('never gives an id twice, so that no session takes over the messages of another', async () => {
  // The defaults only satisfy the type checker, as `beforeEach` fills in both roots.
  const [sales = '', support = ''] = roots
  const create = async (root: string, content: string) => {
    const header = await createSession(root)
    const tokenUsage = { inputTokens: 0, outputTokens: 0, totalTokens: 0, contextTokens: 0, costUsd: 0 }
    // `createSession` has already stored the session without messages; this second write adds one.
    await saveSession({ ...header, messages: [message(content)], tokenUsage })
    return header.id
  }
  const deleted = await create(sales, 'first')
  expect(await deleteSession(sales, deleted)).toBe(true)
  const second = await create(sales, 'second')
  const third = await create(support, 'third')
  // The deleted session keeps its bare id, so the next one gets "-2". The third gets "-3" although
  // it is in another workspace, because taken ids are looked up across all of them.
  expect([second, third]).toEqual([`${deleted}-2`, `${deleted}-3`])
  expect(loadSession(sales, deleted)).toBeNull()
  expect(loadSession(sales, second)?.messages).toMatchObject([{ content: 'second' }])
  expect(loadSession(support, third)?.messages).toMatchObject([{ content: 'third' }])
})

it('has a message and its anchor after a restart, although the first try to save them failed', async () => {
  const [root = ''] = roots
  const { id } = await createSession(root)
  const session = loadSession(root, id)
  if (!session) throw new Error('Not stored')
  const anchor = { messageId: 'answer', providerKind: 'claude-message-uuid', anchor: { anchorId: 'uuid-1' } } as const
  const run = (sql: string) => database.read(connection => connection.exec(sql))

  run("CREATE TRIGGER full BEFORE INSERT ON session_messages BEGIN SELECT RAISE(ABORT, 'disk full'); END")
  sessionPersistenceQueue.enqueue({ ...session, messages: [message('answer')] }, [anchor])
  await expect(sessionPersistenceQueue.flush(id)).rejects.toThrow('disk full')
  run('DROP TRIGGER full')

  // Nothing is queued again here: the failed flush must have kept both the message and its anchor
  // for this one to write.
  await sessionPersistenceQueue.flushAll()
  database.close()
  // Loading through a newly opened database shows that the data comes from the file and not from
  // the memory of the earlier store.
  openDatabase()
  expect(loadSession(root, id)?.messages).toMatchObject([{ content: 'answer' }])
  expect(getSessionStateStore().getProviderTurnAnchor(id, 'answer', 'claude-message-uuid')).toEqual(anchor.anchor)
})
