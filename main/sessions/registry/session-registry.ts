/*
 * Keeps one record per session id in memory and fills it from the store, either workspace by
 * workspace or for a single id on demand. Both ways go through `registration`, which settles the
 * connection and permission mode, and `add`, which also informs the mode manager and the
 * automations. Records in use survive a reload, since they hold state that the store lacks. Lists
 * of messages and pages of sessions are read from the store itself, not from the map.
 */
import { setTimeout as pause } from 'node:timers/promises'
import type { PermissionMode } from '../../../common/config/permission-modes'
import type { Workspace } from '../../../common/config/stored-config'
import type { ListedSessionsPage, Session, SessionHeader } from '../../../common/sessions/session-types'
import type { AutomationSystem } from '../../config/automations/automation-system'
import { loadConfigDefaults } from '../../config/config-defaults'
import { getLlmConnections } from '../../config/llm/llm-connections'
import { getSessionPath } from '../../config/sessions/session-folders'
import {
  getSessionStateStore,
  type MessagePage,
  type MessagePageOptions,
  type SessionPageOptions,
} from '../../config/sessions/session-state-store'
import { listSessions, listSessionsPage } from '../../config/sessions/session-storage'
import { loadWorkspaceConfig } from '../../config/workspace-config'
import { getWorkspaceByNameOrId, getWorkspaces } from '../../config/workspaces'
import { shortLogHash } from '../../logging/log-hash'
import {
  cleanupModeState,
  hydratePreviousPermissionMode,
  setPermissionMode,
} from '../../permissions/modes/mode-manager'
import { getLegacyDotAiSessionRootBlock, reportOldPath } from '../records/legacy-root'
import {
  createManagedSession,
  type ManagedSession,
  type ManagedSessionSource,
  managedToSession,
} from '../records/managed-session'
import { sessionLog } from '../session-platform'

/** Years of sessions are read while the first window comes up, which needs most of the time for itself. */
const LONGEST_HOLD_MS = 30
/**
 * How long the loading steps aside once it has held the thread for longer than `LONGEST_HOLD_MS`.
 */
const PAUSE_MS = 300

/** The sessions that this process knows: the newest of every workspace, and each that was asked for. */
export class SessionRegistry {
  /**
   * Callers share these records and change them in place, so an id must not get a second record
   * while the first is in use.
   */
  private readonly sessions = new Map<string, ManagedSession>()

  /** The automation systems of watched workspaces, by their root folders. */
  constructor(private readonly automationSystems: ReadonlyMap<string, AutomationSystem>) {}

  /**
   * Looks in memory only; `load` also asks the store.
   */
  get(sessionId: string): ManagedSession | undefined {
    return this.sessions.get(sessionId)
  }

  /**
   * A copy, so callers can add or remove sessions while they go through it.
   */
  all(): ManagedSession[] {
    return [...this.sessions.values()]
  }

  /** Restores the session's permission mode, and tells the workspace's automations what it is like. */
  add(session: ManagedSession, defaultMode: PermissionMode = 'allow-all'): void {
    const { id, permissionMode, previousPermissionMode, labels, isFlagged, sessionStatus, name } = session
    // The stored mode of the session wins over the default that the caller passes.
    setPermissionMode(id, permissionMode ?? defaultMode, { changedBy: 'restore' })
    if (previousPermissionMode) hydratePreviousPermissionMode(id, previousPermissionMode)
    this.sessions.set(id, session)
    this.automationSystems
      .get(session.workspace.rootPath)
      ?.setInitialSessionMetadata(id, { permissionMode, labels, isFlagged, sessionStatus, sessionName: name })
  }

  /**
   * Undoes what `add` did in the map, the mode manager and the automations. The stored session
   * stays; deleting it is up to the caller.
   */
  remove({ id, workspace }: ManagedSession): void {
    this.sessions.delete(id)
    cleanupModeState(id)
    this.automationSystems.get(workspace.rootPath)?.removeSessionMetadata(id)
  }

  /** Registers a stored session that isn't there yet. Null when none is stored. */
  load(sessionId: string): ManagedSession | null {
    // A known record is returned as it is, with its transcript, turn and agent.
    const known = this.sessions.get(sessionId)
    if (known) return known
    const header = getSessionStateStore().loadSessionConfigById(sessionId)
    // A stored session whose workspace is no longer configured counts as not found, too.
    const workspace = header && this.getWorkspaces().find(({ rootPath }) => rootPath === header.workspaceRootPath)
    return workspace ? this.registration(workspace)(header) : null
  }

  /** The same, but others can work in between when there are many. */
  async loadSessions(): Promise<void> {
    let count = 0
    let pausedAt = performance.now()
    for (const workspace of this.getWorkspaces()) {
      // The time is checked between workspaces, so a single large one is still read without a
      // break. If three workspaces take 10, 15 and 10 ms, the 35 ms exceed the limit and the pause
      // comes before the fourth.
      if (performance.now() - pausedAt > LONGEST_HOLD_MS) {
        await pause(PAUSE_MS)
        // Measured anew after the pause. Otherwise the 300 ms of the pause would count as work and
        // bring another one before the next workspace.
        pausedAt = performance.now()
      }
      count += this.reloadWorkspace(workspace)
    }
    logLoaded(count)
  }

  /** Reads the newest stored sessions of every workspace. Sessions in use stay as they are. */
  reloadSessions(): void {
    logLoaded(this.getWorkspaces().reduce((count, workspace) => count + this.reloadWorkspace(workspace), 0))
  }

  /**
   * Returns how many stored headers were read, including those whose record in memory was kept.
   */
  private reloadWorkspace(workspace: Workspace): number {
    const { blocked, blockedFields, reason } = getLegacyDotAiSessionRootBlock({
      workspaceRootPath: workspace.rootPath,
    })
    if (blocked) {
      const workspaceRootHash = shortLogHash(workspace.rootPath)
      const details = { workspaceRootHash, blockedFields, reason, surface: 'session-load' }
      reportOldPath({ workspaceId: workspace.id }, details)
      // A blocked workspace is reported and adds nothing to the count; the other workspaces are
      // still loaded.
      return 0
    }
    // Made once before the loop, so the connections and defaults aren't read again for each
    // session.
    const register = this.registration(workspace)
    const workingDirectory = loadWorkspaceConfig(workspace.rootPath)?.defaults.workingDirectory
    const headers = listSessions(workspace.rootPath)
    for (const header of headers) {
      const known = this.sessions.get(header.id)
      // Replacing a record in use would part its running turn or agent from the record that the
      // registry hands out.
      if (!known || !isInUse(known)) register(header, workingDirectory)
    }
    return headers.length
  }

  /** Reads the configuration once, for all sessions of the workspace that are registered with it. */
  private registration(
    workspace: Workspace,
  ): (header: ManagedSessionSource, workingDirectory?: string) => ManagedSession {
    const connections = new Set(getLlmConnections().map(({ slug }) => slug))
    // The workspace's own default comes first, then the general one. `add` uses the result only
    // for sessions that store no mode.
    const defaultMode =
      loadWorkspaceConfig(workspace.rootPath)?.defaults.permissionMode ??
      loadConfigDefaults().workspaceDefaults.permissionMode
    return (header, workingDirectory) => {
      const { id, llmConnection: slug } = header
      // A session that names no connection isn't orphaned; only a slug missing from the configured
      // ones is.
      const isOrphaned = slug !== undefined && !connections.has(slug)
      if (isOrphaned) sessionLog.warn(`Session ${id} has orphaned llmConnection "${slug}", clearing`)
      // The session's own working directory precedes the one passed in. For an orphaned session
      // the lock goes together with the connection, so it isn't locked to something that no longer
      // exists.
      const session = createManagedSession(header, workspace, {
        workingDirectory: header.workingDirectory ?? workingDirectory,
        ...(isOrphaned && { llmConnection: undefined, connectionLocked: false }),
      })
      this.add(session, defaultMode)
      return session
    }
  }

  /**
   * The call inside reaches the imported function of the same name, not this method.
   */
  getWorkspaces(): Workspace[] {
    return getWorkspaces()
  }

  /** The newest message comes first. */
  getSessions(workspaceId?: string): Session[] {
    return this.all()
      .filter(({ workspace }) => workspaceId === undefined || workspace.id === workspaceId)
      .sort((a, b) => b.lastMessageAt - a.lastMessageAt)
      .map(session => managedToSession(session))
  }

  /**
   * The items come from the store, which doesn't know about running turns. That state is added
   * from memory, and a session without a record counts as not processing.
   */
  getSessionsPage(workspaceNameOrId: string, options?: SessionPageOptions): ListedSessionsPage {
    const workspace = getWorkspaceByNameOrId(workspaceNameOrId)
    if (!workspace) throw new Error(`Workspace ${workspaceNameOrId} not found`)
    const { items, nextCursor } = listSessionsPage(workspace.rootPath, options)
    const isProcessing = (id: string) => this.sessions.get(id)?.isProcessing ?? false
    return { items: items.map(item => ({ ...item, isProcessing: isProcessing(item.id) })), nextCursor }
  }

  /**
   * Registers the session if needed, because its record tells the root folder under which the
   * messages are stored.
   */
  getSessionMessagesPage(sessionId: string, options?: MessagePageOptions): MessagePage {
    const session = this.load(sessionId)
    if (!session) throw new Error(`Session ${sessionId} not found`)
    return getSessionStateStore().loadMessages(session.workspace.rootPath, sessionId, options)
  }

  getSessionPath(sessionId: string): string | null {
    const session = this.load(sessionId)
    return session ? getSessionPath(session.workspace.rootPath, sessionId) : null
  }

  getSessionSources(sessionId: string): string[] {
    return this.load(sessionId)?.enabledSourceSlugs ?? []
  }

  /**
   * For an unknown session all three fields are `undefined`, the same as for one that never had
   * them set.
   */
  getWorkspaceAppRuntimeState(
    sessionId: string,
  ): Pick<SessionHeader, 'appToolsetRevision' | 'appToolsetStale' | 'appToolsetStaleReason'> {
    const { appToolsetRevision, appToolsetStale, appToolsetStaleReason } = this.load(sessionId) ?? {}
    return { appToolsetRevision, appToolsetStale, appToolsetStaleReason }
  }
}

const logLoaded = (count: number) => sessionLog.info(`Loaded ${count} sessions from SQLite (metadata only)`)

/** A record in use holds more than is stored. */
const isInUse = ({ messagesLoaded, turnPhase, agent }: ManagedSession): boolean =>
  messagesLoaded || turnPhase !== 'idle' || agent !== null
