/*
 * Lets a session list, focus, release, close and hide browser windows. Release, close and hide
 * pick a target from a fresh listing, and a refusal comes back as a "noop" result with a reason,
 * whereas focusing throws. Releasing "all" goes its own way and compares the listing before and
 * after. No state is kept here; the manager's list decides each time.
 */
import { sessionLog } from '../session-platform'
import type { BrowserPaneManager, BrowserWindow } from './browser-pane-manager'

/** What became of a command for a window. */
export interface BrowserLifecycleResult {
  action: 'released' | 'closed' | 'hidden' | 'noop'
  /**
   * Undefined when the caller named no window and one was looked up.
   */
  requestedInstanceId?: string
  /**
   * Also set on a "noop" if a target was found but its control wasn't released.
   */
  resolvedInstanceId?: string
  /**
   * Empty whenever the action is "noop".
   */
  affectedIds: string[]
  /** Why nothing happened. */
  reason?: string
}

type Command = 'release' | 'close' | 'hide'
/**
 * The requested id is left out because runOnTarget adds it in one place.
 */
type Outcome = Omit<BrowserLifecycleResult, 'requestedInstanceId'>

/** What the session can do with browser windows as a whole. A window of another session is out of its reach. */
export function createBrowserWindowFunctions(manager: BrowserPaneManager, sessionId: string) {
  // Shared path of release, close and hide: find the target, act on it if allowed, log the outcome
  // and return it with the requested id. The act callback runs only for a target that passed the
  // checks.
  const runOnTarget = async (
    command: Command,
    requestedId: string | undefined,
    act: (instanceId: string) => Outcome,
  ): Promise<BrowserLifecycleResult> => {
    const target = findTarget(manager.listInstances(), sessionId, command, requestedId)
    // A refusal carries a reason and no id, so the presence of that key tells the two cases apart.
    // Spreading it puts the reason into the result and leaves the resolved id unset, which the log
    // shows as "none".
    const outcome: Outcome = 'reason' in target ? { action: 'noop', affectedIds: [], ...target } : act(target.id)
    const { resolvedInstanceId = 'none', action, reason } = outcome
    sessionLog.info(
      `[browser-pane] lifecycle ${command} session=${sessionId} requested=${requestedId ?? 'auto'} ` +
        `resolved=${resolvedInstanceId} result=${action}${reason ? ` reason=${reason}` : ''}`,
    )
    return { requestedInstanceId: requestedId, ...outcome }
  }
  return {
    listWindows: async (): Promise<BrowserWindow[]> => manager.listInstances(),

    async focusWindow(requestedId?: string): Promise<{ instanceId: string; title: string; url: string }> {
      const { id, title, url, boundSessionId } = findFocusTarget(manager.listInstances(), sessionId, requestedId)
      // A window already bound at this point is bound to this session, since findFocusTarget
      // throws for another one's lock.
      if (!boundSessionId) manager.bindSession(id, sessionId)
      manager.focus(id)
      // Read again after focusing to get the current title and address; the earlier list entry
      // serves if the manager gives no details.
      const details = manager.getInstance(id)
      return { instanceId: id, title: details?.title ?? title, url: details?.currentUrl ?? url }
    },

    releaseControl: (requestedId?: string): Promise<BrowserLifecycleResult> =>
      requestedId === 'all'
        ? releaseAll(manager, sessionId)
        : runOnTarget('release', requestedId, resolvedInstanceId => {
            const { released, reason } = manager.clearAgentControlForInstance(resolvedInstanceId, sessionId)
            return released
              ? { action: 'released', resolvedInstanceId, affectedIds: [resolvedInstanceId], reason }
              : { action: 'noop', resolvedInstanceId, affectedIds: [], reason }
          }),

    closeWindow: (requestedId?: string): Promise<BrowserLifecycleResult> =>
      runOnTarget('close', requestedId, resolvedInstanceId => {
        manager.destroyInstance(resolvedInstanceId)
        return { action: 'closed', resolvedInstanceId, affectedIds: [resolvedInstanceId] }
      }),

    hideWindow: (requestedId?: string): Promise<BrowserLifecycleResult> =>
      runOnTarget('hide', requestedId, resolvedInstanceId => {
        manager.hide(resolvedInstanceId)
        return { action: 'hidden', resolvedInstanceId, affectedIds: [resolvedInstanceId] }
      }),
  }
}

/**
 * Works out what was released by comparing, since clearAgentControl returns nothing. With a and b
 * controlled before and only b after, the log shows 2->1 and the affected ids are just a. If the
 * lists match, the result is a "noop".
 */
async function releaseAll(manager: BrowserPaneManager, sessionId: string): Promise<BrowserLifecycleResult> {
  const controlledIds = () =>
    manager.listInstances().flatMap(({ id, agentControlActive }) => (agentControlActive ? [id] : []))
  // Must be taken before control is cleared, or there would be nothing to compare with.
  const before = controlledIds()
  manager.clearAgentControl(sessionId)
  const remaining = controlledIds()
  const overlays = `${before.length}->${remaining.length}`
  sessionLog.info(`[browser-pane] lifecycle release-all session=${sessionId} overlays=${overlays}`)
  const affectedIds = before.filter(id => !remaining.includes(id))
  if (affectedIds.length > 0) return { action: 'released', requestedInstanceId: 'all', affectedIds }
  const reason = 'No active overlay was found for this session.'
  return { action: 'noop', requestedInstanceId: 'all', affectedIds, reason }
}

/**
 * A bound window wins over one that is merely owned, whatever their order: if the list holds A
 * owned by s1 and then B bound to s1, s1 gets B.
 */
const ownWindow = (windows: readonly BrowserWindow[], sessionId: string): BrowserWindow | undefined =>
  windows.find(({ boundSessionId }) => boundSessionId === sessionId) ??
  windows.find(({ ownerSessionId }) => ownerSessionId === sessionId)

/**
 * Returns the reason for a refusal as data, so it can be reported to the tool. An empty id counts
 * as none and leads to the session's own window.
 */
function findTarget(
  windows: readonly BrowserWindow[],
  sessionId: string,
  command: Command,
  requestedId: string | undefined,
): { id: string } | { reason: string } {
  if (windows.length === 0) return { reason: 'No browser windows are available. Use "open" first.' }
  const target = requestedId ? windows.find(({ id }) => id === requestedId) : ownWindow(windows, sessionId)
  if (!target) {
    const reason = requestedId
      ? notFound(requestedId)
      : `No ${command} target is currently associated with this session. Use "windows", then "${command} <id>".`
    return { reason }
  }
  const { id, boundSessionId, ownerSessionId } = target
  // The binding outranks ownership. A window bound to s1 but owned by s2 passes both checks for
  // s1; with no binding, the owner decides.
  if (boundSessionId && boundSessionId !== sessionId) return { reason: lockedTo(id, boundSessionId) }
  if (!boundSessionId && ownerSessionId && ownerSessionId !== sessionId) {
    return { reason: `Browser window "${id}" is currently owned by session ${ownerSessionId}.` }
  }
  return { id }
}

/**
 * Throws where findTarget returns a reason, because focusing has no "noop" result to carry one.
 */
function findFocusTarget(windows: readonly BrowserWindow[], sessionId: string, requestedId?: string): BrowserWindow {
  if (windows.length === 0) throw new Error('No browser windows available to focus. Use "open" first.')
  const target = requestedId ? windows.find(({ id }) => id === requestedId) : ownWindow(windows, sessionId)
  if (!target) {
    throw new Error(
      requestedId
        ? notFound(requestedId)
        : 'No browser window is currently bound to this session. Use "open --foreground" to create or reuse one.',
    )
  }
  const { id, boundSessionId } = target
  if (boundSessionId && boundSessionId !== sessionId) throw new Error(lockedTo(id, boundSessionId))
  return target
}

const notFound = (id: string): string => `Browser window "${id}" not found. Use "windows" to list available windows.`
const lockedTo = (id: string, sessionId: string): string => `Browser window "${id}" is locked to session ${sessionId}.`
