/*
 * Checks that callers of `waitForInit` share the outcome of `initialize`, be it the loaded
 * sessions or the error.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openSessions, type SessionsOfTest } from '../testing/open-sessions'

let sessions: SessionsOfTest
beforeEach(() => {
  sessions = openSessions()
})
afterEach(() => sessions.close())

it('lets others wait until the stored sessions are there', async () => {
  const id = sessions.storeSession()
  const { startUp } = sessions.services
  // Waiting begins before `initialize` is called, and the list is read only once the gate opens.
  const ready = startUp.waitForInit().then(() => sessions.services.registry.getSessions().map(session => session.id))
  await startUp.initialize()
  expect(await ready).toEqual([id])
})

it('fails everybody who waits when the sessions cannot be read', async () => {
  const loadSessions = vi.fn().mockRejectedValue(new Error('disk'))
  const { startUp, registry } = sessions.services
  // Replaces the method on the live registry, which `startUp` calls later.
  Object.assign(registry, { loadSessions })
  await expect(startUp.initialize()).rejects.toThrow('disk')
  await expect(startUp.waitForInit()).rejects.toThrow('disk')
})
