import {
  PERMISSION_MODE_CONFIG,
  PERMISSION_MODE_ORDER,
  type PermissionMode,
  parsePermissionMode,
} from '../../../common/config/permission-modes'
import { getConfiguredStructuredStateStore } from '../../config/structured-state/structured-state-store'
import { debug } from '../../logging/debug-logger'
import type { ModeChangeOrigin, PermissionModeDiagnostics } from './mode-types'

/** A session's mode and its last change. Each change makes a new record. */
export interface SessionPermissionState
  extends Omit<PermissionModeDiagnostics, 'transitionDisplay' | 'userModeSignalPending'> {
  sessionId: string
  /** The version at which the model was last told that the user changed the mode. */
  lastUserSignalConsumedModeVersion?: number
}

export interface ModeCallbacks {
  onStateChange(state: SessionPermissionState): void
}

export interface ModeChange {
  changedBy?: ModeChangeOrigin
  /** ISO-8601 */
  changedAt?: string
}

const ORIGINS: readonly ModeChangeOrigin[] = ['user', 'system', 'restore', 'automation', 'unknown']

export const parseChangedBy = (value: unknown): ModeChangeOrigin =>
  ORIGINS.find(origin => origin === value) ?? 'unknown'

/** Modes also come from stored and imported session records. */
const isPermissionMode = (mode: PermissionMode): boolean => PERMISSION_MODE_ORDER.includes(mode)

/** Keeps the mode of every session, in memory and in the store. */
export class ModeManager {
  private readonly states = new Map<string, SessionPermissionState>()
  private readonly callbacks = new Map<string, ModeCallbacks>()
  private readonly listeners = new Map<string, Set<() => void>>()

  getState(sessionId: string): SessionPermissionState {
    const state = this.states.get(sessionId) ?? loadState(sessionId) ?? freshState(sessionId)
    this.states.set(sessionId, state)
    return state
  }

  /** Answers whether the mode changed. */
  setPermissionMode(sessionId: string, mode: PermissionMode, { changedBy, changedAt }: ModeChange = {}): boolean {
    const old = this.getState(sessionId)
    if (old.permissionMode === mode || !isPermissionMode(mode)) return false
    const lastChangedBy = changedBy ?? 'unknown'
    // The first mode that a session is given replaces no mode that anybody chose.
    const isFirstRestore = old.modeVersion === 0 && lastChangedBy === 'restore'
    const state: SessionPermissionState = {
      ...old,
      previousPermissionMode: isFirstRestore ? undefined : old.permissionMode,
      permissionMode: mode,
      modeVersion: old.modeVersion + 1,
      lastChangedAt: changedAt ?? new Date().toISOString(),
      lastChangedBy,
    }
    this.save(state)
    debug(
      `[Mode] Set permission mode to ${mode} for session ${sessionId} ` +
        `(changedBy=${lastChangedBy}, modeVersion=${state.modeVersion})`,
    )
    this.callbacks.get(sessionId)?.onStateChange(state)
    for (const listener of [...(this.listeners.get(sessionId) ?? [])]) listener()
    return true
  }

  /** Notes that the model has been told of the user's change. */
  consumeUserModeSignal(sessionId: string): void {
    const state = this.getState(sessionId)
    if (state.lastChangedBy !== 'user' || state.lastUserSignalConsumedModeVersion === state.modeVersion) return
    this.save({ ...state, lastUserSignalConsumedModeVersion: state.modeVersion })
  }

  /** Restores what the session's record remembers; this is no change of mode. */
  setPreviousPermissionMode(sessionId: string, previousPermissionMode: PermissionMode): void {
    const state = this.getState(sessionId)
    if (state.previousPermissionMode === previousPermissionMode || !isPermissionMode(previousPermissionMode)) return
    this.save({ ...state, previousPermissionMode })
  }

  registerCallbacks(sessionId: string, callbacks: ModeCallbacks): void {
    this.callbacks.set(sessionId, callbacks)
  }

  unregisterCallbacks(sessionId: string): void {
    this.callbacks.delete(sessionId)
  }

  /** The listener runs after every change, until the returned function is called. */
  subscribe(sessionId: string, listener: () => void): () => void {
    const listeners = this.listeners.get(sessionId) ?? new Set()
    this.listeners.set(sessionId, listeners.add(listener))
    return () => {
      listeners.delete(listener)
    }
  }

  cleanupSession(sessionId: string): void {
    this.states.delete(sessionId)
    this.callbacks.delete(sessionId)
    this.listeners.delete(sessionId)
  }

  private save(state: SessionPermissionState): void {
    this.states.set(state.sessionId, state)
    getConfiguredStructuredStateStore()?.saveSessionPermissionState(state)
  }
}

function loadState(sessionId: string): SessionPermissionState | undefined {
  const row = getConfiguredStructuredStateStore()?.loadSessionPermissionState(sessionId)
  const permissionMode = parsePermissionMode(row?.permissionMode ?? '')
  if (!row || !permissionMode) return undefined
  return {
    ...row,
    permissionMode,
    previousPermissionMode: parsePermissionMode(row.previousPermissionMode ?? ''),
    lastChangedBy: parseChangedBy(row.lastChangedBy),
  }
}

const freshState = (sessionId: string): SessionPermissionState => ({
  sessionId,
  permissionMode: 'allow-all',
  modeVersion: 0,
  lastChangedAt: new Date().toISOString(),
  lastChangedBy: 'system',
})

export const modeManager = new ModeManager()

export const getPermissionMode = (sessionId: string): PermissionMode => modeManager.getState(sessionId).permissionMode

export const setPermissionMode = (sessionId: string, mode: PermissionMode, change?: ModeChange): boolean =>
  modeManager.setPermissionMode(sessionId, mode, change)

/** Goes on to the next mode, as the user asked, and answers which one that is. */
export function cyclePermissionMode(sessionId: string, enabledModes: readonly PermissionMode[] = []): PermissionMode {
  const modes = enabledModes.length < 2 ? PERMISSION_MODE_ORDER : enabledModes
  // A mode that isn't in the list is followed by the first entry.
  const next = modes[(modes.indexOf(getPermissionMode(sessionId)) + 1) % modes.length]
  if (next) setPermissionMode(sessionId, next, { changedBy: 'user' })
  return getPermissionMode(sessionId)
}

export const consumeUserModeSignal = (sessionId: string): void => modeManager.consumeUserModeSignal(sessionId)

export const hydratePreviousPermissionMode = (sessionId: string, previousMode: PermissionMode): void =>
  modeManager.setPreviousPermissionMode(sessionId, previousMode)

export function getPermissionModeDiagnostics(sessionId: string): PermissionModeDiagnostics {
  const state = modeManager.getState(sessionId)
  const { permissionMode, previousPermissionMode, modeVersion, lastChangedAt, lastChangedBy } = state
  return {
    permissionMode,
    previousPermissionMode,
    modeVersion,
    lastChangedAt,
    lastChangedBy,
    transitionDisplay:
      previousPermissionMode && `${displayName(previousPermissionMode)} -> ${displayName(permissionMode)}`,
    userModeSignalPending:
      lastChangedBy === 'user' && modeVersion > 0 && state.lastUserSignalConsumedModeVersion !== modeVersion,
  }
}

const displayName = (mode: PermissionMode): string => PERMISSION_MODE_CONFIG[mode].displayName

/** Gives a session's new agent its mode. One that the session has already changes nothing. */
export function initializeModeState(
  sessionId: string,
  initial: PermissionMode | { permissionMode?: PermissionMode },
  callbacks?: ModeCallbacks,
): void {
  if (callbacks) modeManager.registerCallbacks(sessionId, callbacks)
  const mode = typeof initial === 'string' ? initial : initial.permissionMode || 'ask'
  setPermissionMode(sessionId, mode, { changedBy: 'restore' })
}

export const cleanupModeState = (sessionId: string): void => modeManager.cleanupSession(sessionId)
