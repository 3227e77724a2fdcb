/*
 * Runs creation, loading and deletion of sessions against a store in memory, the real persistence
 * queue and real folders below a temporary directory. Each test starts with a new directory and a
 * new store. The queue is shared by the whole module, so tests flush it to show that no cancelled
 * write is still waiting there.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sessionPersistenceQueue } from './persistence-queue'
import { getSessionPath } from './session-folders'
import { createSession, deleteSession, loadSession } from './session-storage'
import { SessionsInMemory, storedSession } from './testing'

const root = '/work/notes'
let contentHome: string
let store: SessionsInMemory

beforeEach(() => {
  contentHome = mkdtempSync(join(tmpdir(), 'korvane-sessions-'))
  // The folder functions read these variables at each call, so it is enough to set them before a
  // test creates its first session.
  vi.stubEnv('KORVANE_CONTENT_HOME', contentHome)
  vi.stubEnv('KORVANE_RUNTIME_HOME', contentHome)
  store = new SessionsInMemory()
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(contentHome, { recursive: true, force: true })
})

it('creates a session with its folders, stored unless the caller does that', async () => {
  const created = await createSession(root, { name: 'Trip', workingDirectory: '/work/trip', labels: ['travel'] })
  expect(loadSession(root, created.id)).toMatchObject({
    name: 'Trip',
    sdkCwd: '/work/trip',
    labels: ['travel'],
    systemPromptPreset: 'runtime',
    messages: [],
  })
  expect(existsSync(join(contentHome, 'sessions', created.id, 'large-responses'))).toBe(true)

  // Deferring skips only the write: the folder is there at once, but the store knows nothing of
  // the session yet.
  const deferred = await createSession(root, { deferPersistence: true })
  expect(deferred.sdkCwd).toBe(root)
  expect(loadSession(root, deferred.id)).toBeNull()
  expect(existsSync(getSessionPath(root, deferred.id))).toBe(true)
})

// Blank text counts as absent. "mini" therefore stays with a workspace code of two spaces, but
// gives way to "runtime" as soon as an agent is named.
it.each([
  [{}, 'runtime'],
  [{ systemPromptPreset: ' ' }, 'runtime'],
  [{ systemPromptPreset: 'mini' }, 'mini'],
  [{ systemPromptPreset: 'mini', businessWorkspaceCode: '  ' }, 'mini'],
  [{ systemPromptPreset: 'mini', agentId: 'agent-1' }, 'runtime'],
])('gives a session with %j the preset %s', async (options, preset) => {
  expect((await createSession(root, options)).systemPromptPreset).toBe(preset)
})

it('leaves nothing behind when a new session cannot be stored', async () => {
  // The failure hits the write inside `createSession`, which then has to cancel the queued
  // session. Without that, the `flushAll` below would store it after all.
  store.nextFailure = new Error('disk full')
  await expect(createSession(root)).rejects.toThrow('disk full')
  await sessionPersistenceQueue.flushAll()
  expect(store.sessions.size).toBe(0)
})

it('deletes a session for good, although a change of it was still to be written', async () => {
  const { id } = await createSession(root)
  // The store finds no such session in the other workspace, so the deletion ends before any files
  // are removed.
  expect(await deleteSession('/work/other', id)).toBe(false)
  expect(existsSync(getSessionPath(root, id))).toBe(true)

  // Leaves a write pending, which the deletion must cancel, or the `flushAll` below could bring
  // the session back.
  sessionPersistenceQueue.enqueue(storedSession({ id }))
  expect(await deleteSession(root, id)).toBe(true)
  await sessionPersistenceQueue.flushAll()
  expect(loadSession(root, id)).toBeNull()
  expect(existsSync(getSessionPath(root, id))).toBe(false)
  // An empty id would resolve to the parent folder of all sessions, so it has to be turned down
  // before anything is removed.
  expect(await deleteSession(root, '')).toBe(false)
  expect(existsSync(join(contentHome, 'sessions'))).toBe(true)
})
