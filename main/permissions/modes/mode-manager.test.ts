/*
 * Follows a session's permission mode through changes, cycling, listeners and restarts, using the
 * shared mode manager on top of a store opened anew for each test. A restart is imitated by
 * dropping the manager's memory while the store stays open, so whatever is still known afterwards
 * was saved. The text given to the model is checked too, as producing it also marks the user's
 * change as told.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { installStructuredStateStore } from '../../config/structured-state/testing'
import type { DatabaseRuntime } from '../../store/database-runtime'
import {
  cleanupModeState,
  cyclePermissionMode,
  getPermissionMode,
  getPermissionModeDiagnostics,
  hydratePreviousPermissionMode,
  initializeModeState,
  modeManager,
  setPermissionMode,
} from './mode-manager'
import { formatSessionState } from './session-state-text'

const id = 'session-1'
let database: DatabaseRuntime

beforeEach(() => {
  database = installStructuredStateStore('/w').database
  // The session gets a row of its own in the store, unlike "never-stored" below, which shows the
  // defaults.
  database.transaction(connection =>
    connection.exec(
      `INSERT INTO sessions (id, workspace_id, token_usage_json, created_at, last_used_at)
       VALUES ('${id}', '/w', '{}', 1, 1)`,
    ),
  )
})
afterEach(() => {
  // The manager outlives each test. Without this the next one would begin with the old mode,
  // version and callbacks beside an empty store.
  cleanupModeState(id)
  database.close()
})

/** What a restart leaves of a session. */
const restart = () => cleanupModeState(id)

describe('the mode of a session', () => {
  it('begins in Execute without a change', () => {
    expect(getPermissionModeDiagnostics('never-stored')).toMatchObject({
      permissionMode: 'allow-all',
      modeVersion: 0,
      lastChangedBy: 'system',
      userModeSignalPending: false,
    })
    // There is no previous mode yet, and the text shows "Unknown" in its place.
    expect(formatSessionState('never-stored')).toMatch(/by system at \S+Z \(Unknown -> Execute, modeVersion=0\)/)
  })

  it('counts changes, and remembers the mode before', () => {
    const onStateChange = vi.fn()
    // The first restore raises the version from 0 to 1 but records no previous mode, since nobody
    // had chosen the default.
    initializeModeState(id, { permissionMode: 'safe' }, { onStateChange })
    expect(getPermissionModeDiagnostics(id)).toMatchObject({ modeVersion: 1, lastChangedBy: 'restore' })
    expect(getPermissionModeDiagnostics(id).previousPermissionMode).toBeUndefined()
    // Setting the current mode again and setting an unknown one both answer false and leave the
    // version at 1.
    expect(setPermissionMode(id, 'safe', { changedBy: 'user' })).toBe(false)
    expect(setPermissionMode(id, 'sudo' as never)).toBe(false)
    expect(setPermissionMode(id, 'ask', { changedBy: 'user' })).toBe(true)
    // One call for the restore to Explore and one for the change to Ask; the two rejected attempts
    // made none.
    expect(onStateChange).toHaveBeenCalledTimes(2)
    // An unknown name must not replace the remembered mode, which the transition after the restart
    // confirms.
    hydratePreviousPermissionMode(id, 'sudo' as never)

    restart()
    expect(getPermissionModeDiagnostics(id)).toMatchObject({
      permissionMode: 'ask',
      modeVersion: 2,
      transitionDisplay: 'Explore -> Ask to Edit',
    })
  })

  it('goes round with the user', () => {
    setPermissionMode(id, 'ask')
    expect([1, 2, 3].map(() => cyclePermissionMode(id))).toEqual(['allow-all', 'safe', 'ask'])
    // The current mode "ask" isn't in this list, so its index is -1 and the next one is entry 0.
    expect(cyclePermissionMode(id, ['safe', 'allow-all'])).toBe('safe')
    // A list with a single mode offers nothing to cycle through, so the full order is used and
    // "safe" is followed by "ask".
    expect(cyclePermissionMode(id, ['safe'])).toBe('ask')
  })

  it('reaches its listeners until they leave', () => {
    const listener = vi.fn()
    const leave = modeManager.subscribe(id, listener)
    setPermissionMode(id, 'safe')
    leave()
    setPermissionMode(id, 'ask')
    expect(listener).toHaveBeenCalledTimes(1)
    // Leaving ends the notifications, not the changes themselves.
    expect(getPermissionMode(id)).toBe('ask')
  })
})

it("tells the model of the user's change once, also across a restart", () => {
  setPermissionMode(id, 'safe', { changedBy: 'restore' })
  setPermissionMode(id, 'ask', { changedBy: 'user', changedAt: '2026-01-02T03:04:05.000Z' })
  // The user's change hasn't been told yet, so the signal has to survive in the store.
  restart()
  // The restore made version 1 and the user's change version 2. An empty data folder gets no line.
  expect(formatSessionState(id, { plansFolderPath: '/run/plans', dataFolderPath: '' })).toBe(
    [
      '<session_state>',
      'sessionId: session-1',
      'permissionMode: ask',
      'modeTransition: Explore -> Ask to Edit',
      'modeChangedBy: user',
      'modeChangedAt: 2026-01-02T03:04:05.000Z',
      'modeVersion: 2',
      'modeChangeSummary: Last mode change by user at 2026-01-02T03:04:05.000Z (Explore -> Ask to Edit, modeVersion=2)',
      'modeChangeUserSignal: The user changed mode manually. Apply this mode immediately for this turn.',
      'plansFolderPath: /run/plans',
      '</session_state>',
    ].join('\n'),
  )
  // The text above used up the signal for version 2. Dropping the memory again shows that this was
  // saved as well.
  restart()
  expect(formatSessionState(id)).not.toContain('modeChangeUserSignal')
})
