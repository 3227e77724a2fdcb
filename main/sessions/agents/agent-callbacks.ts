/*
 * Wires a newly created agent to its session. What the agent reports or asks for goes through
 * callbacks to the services that log it, store it, publish it or act on it, and the tools of the
 * session get their functions in the same step. The permission mode runs both ways: the stored one
 * is put into the mode manager and the agent, and later changes come back into the session's
 * header. Text that goes to the log from the debug and audit callbacks is redacted first.
 */
import type { PermissionMode } from '../../../common/config/permission-modes'
import { NOTICES } from '../../../common/sessions/notices'
import { redactCredentialText, sanitizeObservabilityValue } from '../../../platform/journal/redaction'
import type { AgentBackend } from '../../agent/backend/backend-types'
import {
  getPermissionModeDiagnostics,
  hydratePreviousPermissionMode,
  setPermissionMode,
} from '../../permissions/modes/mode-manager'
import { mergeSessionScopedToolCallbacks } from '../../tools/session-server/session-tool-callbacks'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import type { AgentServices } from './agent-services'
import { createBrowserPaneFunctions } from './browser-pane-functions'
import { handOffForAuth, handOffForPlan } from './hand-offs'
import { createSessionToolFunctions } from './session-tool-functions'
import { activateSource } from './source-activation'
import { spawnSession } from './spawned-sessions'

const PERMISSION_BLOCK_MARK = '__PERMISSION_BLOCK__'

/**
 * A connection that can't sign in doesn't keep the agent from being created. Its turn fails for that, renews the
 * connection, and tells the user when that doesn't help.
 */
export async function reportSignInProblems(
  { publisher }: AgentServices,
  session: ManagedSession,
  agent: AgentBackend,
): Promise<void> {
  const { id } = session
  // Both callbacks are set before `postInit`, so that whatever the agent reports while it starts
  // is already heard.
  agent.onDebug = logDebugText
  agent.onBackendAuthRequired = reason => {
    sessionLog.warn(`Backend auth required for session ${id}: ${reason}`)
    publisher.send(session, { type: 'info', message: NOTICES.noCredentials, level: 'error' })
  }
  // A warning is only logged, but a rejection of `postInit` passes through to the caller, so the
  // agent then counts as not started.
  const { authWarning } = await agent.postInit()
  if (authWarning) sessionLog.warn(`Auth warning for session ${id}: ${authWarning}`)
}

/** Gives the agent and its tools their way back to the session. */
export function connectAgent(services: AgentServices, session: ManagedSession, agent: AgentBackend): void {
  const { publisher, permissions, browserPanes } = services
  const { id } = session
  agent.onPermissionRequest = request => permissions.requestPermission(session, request)
  agent.onPermissionModeChange = mode => noteModeChange(services, session, mode)
  agent.onSecurityAudit = audit => {
    // The session's own ID comes last and so replaces any ID that the audit brought along.
    const event = { ...audit, sessionId: id }
    sessionLog.info('Security audit event', sanitizeObservabilityValue(event))
    publisher.send(session, { type: 'security_audit', event })
  }
  // A failed hand-over ends in the log, so the promise that the agent gets back doesn't reject.
  agent.onPlanSubmitted = planPath =>
    handOffForPlan(services, session, planPath).catch(error => sessionLog.error('Failed to hand over a plan:', error))
  agent.onAuthRequest = request => handOffForAuth(services, session, request)
  agent.onSpawnSession = request => spawnSession(services, session, request)
  agent.onSourceActivationRequest = slug => activateSource(services, session, agent, slug)

  const browserPaneManager = browserPanes.getBrowserPaneManager()
  // Without a browser pane manager the spread adds nothing, so `browserPaneFns` is absent instead
  // of being there without a use.
  mergeSessionScopedToolCallbacks(id, {
    ...createSessionToolFunctions(services, session),
    ...(browserPaneManager && { browserPaneFns: { ...createBrowserPaneFunctions(browserPaneManager, id) } }),
  })
  // By now `onPermissionModeChange` is connected. Should the agent report the restored mode
  // through it, `noteModeChange` finds it equal to the session's and does nothing.
  restorePermissionMode(session, agent)
}

function restorePermissionMode(
  { id, permissionMode, previousPermissionMode }: ManagedSession,
  agent: AgentBackend,
): void {
  // A session without a stored mode leaves both the mode manager and the agent as they are.
  if (!permissionMode) return
  setPermissionMode(id, permissionMode, { changedBy: 'restore' })
  if (previousPermissionMode) hydratePreviousPermissionMode(id, previousPermissionMode)
  // The mode manager keeps its state by session ID and the agent is told separately, so both calls
  // are needed.
  agent.setPermissionMode(permissionMode)
  const { modeVersion, lastChangedBy, lastChangedAt } = getPermissionModeDiagnostics(id)
  const details = { sessionId: id, permissionMode, modeVersion, changedBy: lastChangedBy, changedAt: lastChangedAt }
  sessionLog.info('Applied permission mode to agent', details)
}

function noteModeChange(
  { persistence, publisher }: AgentServices,
  session: ManagedSession,
  permissionMode: PermissionMode,
): void {
  // A mode that is reported twice is written and published once: the first report has changed the
  // session by then.
  if (session.permissionMode === permissionMode) return
  // The agent reports just the new mode. Who changed it, when, and what it was before come from
  // the mode manager, which must therefore know of the change first.
  const diagnostics = getPermissionModeDiagnostics(session.id)
  const { previousPermissionMode, transitionDisplay, modeVersion } = diagnostics
  const change = { modeVersion, changedBy: diagnostics.lastChangedBy, changedAt: diagnostics.lastChangedAt }
  // Written, because a restart would otherwise bring the old mode back.
  persistence.changeHeader(session, { permissionMode, previousPermissionMode })
  sessionLog.info('Permission mode changed (agent callback)', { sessionId: session.id, permissionMode, ...change })
  publisher.send(session, {
    type: 'permission_mode_changed',
    permissionMode,
    previousPermissionMode,
    transitionDisplay,
    ...change,
  })
}

/** The agent reports a blocked tool as JSON behind a mark. Commands stand in such texts, and keys in commands. */
function logDebugText(debugText: string): void {
  // Redacted before it is split, so the plain text and the parsed block are both covered.
  const text = redactCredentialText(debugText)
  // "__PERMISSION_BLOCK__{}" splits into an empty string and "{}", so the block is the second
  // part. A text without the mark has one part, and `block` is undefined.
  const [, block] = text.split(PERMISSION_BLOCK_MARK)
  const details = block === undefined ? undefined : parseRecord(block)
  if (details) sessionLog.info('Tool blocked by permission mode', details)
  else sessionLog.info(text)
}

/**
 * Broken JSON gives undefined instead of an error, and the caller then logs the whole text as it
 * stands.
 */
function parseRecord(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
