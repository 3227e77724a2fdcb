/*
 * Runs a session's conversation by starting one agent program per turn, with the connection handed
 * over in environment overrides. postInit() has to come before the first turn, since it resolves
 * the credentials and writes them into those overrides. chatImpl() gives the agent itself to
 * runTurn as the turn's host, so the turn and the agent share the current turn, the conversation
 * id and the open permission requests. Steering, stopping and permission answers act on that
 * shared state from outside. Tools reach the agent through callbacks registered under the session
 * id, and dispose() takes them back.
 */
import { join } from 'node:path'
import type { SecurityAuditInput } from '../../../common/config/permissions'
import type { Workspace } from '../../../common/config/stored-config'
import { errorText } from '../../../common/error-text'
import { getModelContextWindow } from '../../../common/model-catalogue'
import { NOTICES } from '../../../common/sessions/notices'
import type { ApprovalScope } from '../../../common/sessions/session-requests'
import { resolveAuthEnvVars } from '../../config/agent-program/auth-env'
import { getCredentialManager } from '../../config/credentials/credential-manager'
import { getLlmConnection } from '../../config/llm/llm-connections'
import { resolveAgentSessionFolders } from '../../config/sessions/agent-session-folders'
import {
  createRuntimeSkillPluginProjection,
  RUNTIME_SKILL_PLUGIN_NAME,
  type RuntimeSkillPlugin,
} from '../../config/skills/runtime-skill-plugin'
import { log } from '../../logging/product-log'
import { recordAlwaysAllow } from '../../permissions/modes/permission-manager'
import { createSecurityAuditEvent } from '../../permissions/policy/security-audit'
import type { CallLlmRequest } from '../../tools/session-server/session-tool-callbacks'
import {
  registerSessionScopedToolCallbacks,
  unregisterSessionScopedToolCallbacks,
} from '../../tools/session-server/session-tool-callbacks'
import { cleanupSessionScopedTools } from '../../tools/session-server/session-tool-server'
import type { AgentEvent } from '../events/agent-event'
import { ClaudeEventAdapter } from '../events/claude-event-adapter'
import { getValidClaudeOAuthToken } from '../oauth/claude-oauth-token'
import { queryLlm, runMiniCompletion } from '../turn/auxiliary-queries'
import { runTurn } from '../turn/run-turn'
import type { RunningTurn } from '../turn/running-turn'
import type { BranchOrigin, PendingPermission, PinnedPreferences, TurnHost } from '../turn/turn-host'
import { AbortReason, type BackendConfig, type ChatOptions, type PostInitResult } from './backend-types'
import { BaseAgent } from './base-agent'
import {
  bindClaudeSdkModelSlots,
  inheritedCredentials,
  removeInheritedConnection,
  withConnection,
} from './connection-environment'

/**
 * Used when the model catalogue has no context window for the chosen model.
 */
const DEFAULT_CONTEXT_WINDOW = 200_000

/** A session's agent on any endpoint that speaks the Messages API. Each turn runs one agent program. */
export class ClaudeAgent extends BaseAgent implements TurnHost {
  /**
   * Null means that no turn is running. isProcessing(), redirect() and the stop methods all go by
   * this field.
   */
  currentTurn: RunningTurn | null = null
  /**
   * The agent program's conversation, as opposed to modeSessionId, which names the application's
   * session. Null means there is no conversation to continue.
   */
  sessionId: string | null
  branchOrigin: BranchOrigin | null
  pinnedPreferences: PinnedPreferences | null = null
  /**
   * Open questions by request id. Each entry holds the resolve function that lets the waiting side
   * go on, so an entry is to be answered once and then removed.
   */
  readonly pendingPermissions = new Map<string, PendingPermission>()
  readonly runtimeSkillPlugin: RuntimeSkillPlugin
  readonly eventAdapter = new ClaudeEventAdapter(text => this.debug(text))

  constructor(config: BackendConfig) {
    const model = config.session?.model ?? config.model
    // Thrown before super(), so a missing model leaves no watcher, mode state or registered
    // callbacks behind.
    if (!model) throw new Error('ClaudeAgent requires a resolved model from the current LLM connection')
    super(config, model, getModelContextWindow(model) ?? DEFAULT_CONTEXT_WINDOW)

    const run = { workspaceId: this.runtimeWorkspaceId, sessionId: this.modeSessionId }
    const { runtimeFolderPath } = resolveAgentSessionFolders(run)
    if (config.isHeadless) {
      // It holds no turns, and nobody would remove the folder.
      this.runtimeSkillPlugin = {
        type: 'local',
        name: RUNTIME_SKILL_PLUGIN_NAME,
        path: runtimeFolderPath,
        skillSlugs: [],
      }
    } else {
      // Has to follow super(), which loads the catalogue that the projection is made from.
      this.runtimeSkillPlugin = createRuntimeSkillPluginProjection(this.runtimeSkillCatalog, runtimeFolderPath)
      const skillsFolder = join(this.runtimeSkillPlugin.path, 'skills')
      this.config.envOverrides = { ...this.config.envOverrides, KORVANE_RUNTIME_SKILLS_DIR: skillsFolder }
    }

    const { sdkSessionId, branchFromSdkSessionId, branchFromSdkCwd, branchFromSdkTurnId } = config.session ?? {}
    this.sessionId = sdkSessionId ?? null
    // Set only when the session names a parent conversation. The folder and turn id alone don't
    // make a branch.
    this.branchOrigin = branchFromSdkSessionId
      ? { sdkSessionId: branchFromSdkSessionId, sdkCwd: branchFromSdkCwd, sdkTurnId: branchFromSdkTurnId }
      : null

    // Registered under the session id, because the session's tools find their agent by it. The
    // closures look up the callback fields at each call, so the owner can assign them later.
    registerSessionScopedToolCallbacks(this.modeSessionId, {
      onPlanSubmitted: planPath => {
        this.debug(`[ClaudeAgent] onPlanSubmitted received: ${planPath}`)
        return this.onPlanSubmitted?.(planPath)
      },
      onAuthRequest: request => {
        this.debug(`[ClaudeAgent] onAuthRequest received: ${request.sourceSlug} (type: ${request.type})`)
        this.onAuthRequest?.(request)
      },
      queryFn: request => this.queryLlm(request),
      spawnSessionFn: input => this.preExecuteSpawnSession(input),
    })
    this.debug(`Using model: ${model}`)
  }

  /**
   * Doesn't throw for missing credentials: the result says whether they were found, and the log
   * has the reason. On success the overrides are replaced as a whole, ready for the programs of
   * later turns.
   */
  async postInit(): Promise<PostInitResult> {
    const failed = (reason: string): PostInitResult => {
      log.warn(`[claude-agent] postInit: ${reason}`)
      return { authInjected: false, authWarning: NOTICES.noCredentials, authWarningLevel: 'error' }
    }
    const slug = this.config.connectionSlug
    if (!slug) return failed('No connection slug available')
    const connection = getLlmConnection(slug)
    if (!connection) return failed(`Connection not found: ${slug}`)

    const usesEnvironment = connection.authType === 'environment'
    // Taken from the process or from what an earlier agent removed, so it doesn't matter which
    // kind of connection was set up first.
    const inherited = usesEnvironment ? inheritedCredentials() : {}
    // Acts on the whole process and not just on this agent. Child programs would otherwise inherit
    // a key that belongs to no chosen connection.
    if (!usesEnvironment) removeInheritedConnection()
    const credentials = getCredentialManager()
    const { envVars, success, warning } = await resolveAuthEnvVars(
      connection,
      slug,
      credentials,
      getValidClaudeOAuthToken,
    )
    if (!success) return failed(warning ?? `No credentials found for: ${slug}`)
    // Resolved variables are spread last and win over inherited ones of the same name. The current
    // model is used, so a setModel() before this call counts.
    const overrides = withConnection(this.config.envOverrides ?? {}, { ...inherited, ...envVars }, this.getModel())
    this.config.envOverrides = overrides
    log.info(describeConnection(slug, overrides))
    return { authInjected: true }
  }

  protected override chatImpl(message: string, options: ChatOptions): AsyncGenerator<AgentEvent, void, undefined> {
    return runTurn(this, message, options)
  }

  /** The running turn hands the message to the model with its next tool call, or gives it back at its end. */
  redirect(message: string, messageId?: string): boolean {
    // False tells the caller that no turn took the message, so it still has to be delivered in
    // another way.
    if (!this.currentTurn) return false
    this.debug(`Steering mid-stream: "${message.slice(0, 100)}"`)
    this.currentTurn.steer(message, messageId)
    return true
  }

  forceAbort(reason: AbortReason = AbortReason.UserStop): void {
    this.currentTurn?.stop(reason)
  }

  interruptForHandoff(reason: AbortReason): void {
    // Nobody awaits the handoff, so its failure has to be caught here or it would surface as an
    // unhandled rejection.
    this.currentTurn?.handOff(reason).catch(error => {
      this.debug(`Claude handoff interrupt failed: ${errorText(error)}`)
    })
  }

  isProcessing(): boolean {
    return this.currentTurn !== null
  }

  /**
   * Settles one open request: it is audited, remembered if wanted, removed and then resolved, in
   * this order.
   */
  respondToPermission(requestId: string, allowed: boolean, alwaysAllow = false, scope?: ApprovalScope): void {
    const pending = this.pendingPermissions.get(requestId)
    this.debug(
      `respondToPermission ${requestId}: allowed=${allowed}, alwaysAllow=${alwaysAllow}, pending=${Boolean(pending)}`,
    )
    // An unknown id or a second answer to the same request ends here, without an audit entry or
    // another resolve.
    if (!pending) return
    const { toolName, command, promptType = null } = pending
    this.emitSecurityAudit({
      sessionId: this.modeSessionId,
      category: 'permission',
      action: allowed ? 'permission_approved' : 'permission_denied',
      requestId,
      toolName,
      permissionMode: this.getPermissionMode(),
      detail: command,
      metadata: { alwaysAllow, promptType },
    })
    // Both flags are needed, so a denial with alwaysAllow set leaves no lasting rule. It is
    // recorded before the tool is released, so the rule already exists when work goes on.
    if (allowed && alwaysAllow) recordAlwaysAllow(this.permissionManager, pending, scope)
    this.pendingPermissions.delete(requestId)
    pending.resolve(allowed)
  }

  emitSecurityAudit(audit: SecurityAuditInput): void {
    this.onSecurityAudit?.(createSecurityAuditEvent(audit))
  }

  getSessionId(): string | null {
    return this.sessionId
  }

  setSessionId(sdkSessionId: string | null): void {
    this.sessionId = sdkSessionId
  }

  override clearHistory(): void {
    super.clearHistory()
    // Without an id the next turn can't resume the old conversation. The pinned preferences
    // belonged to it and go too.
    this.sessionId = null
    this.pinnedPreferences = null
  }

  override setWorkspace(workspace: Workspace): void {
    super.setWorkspace(workspace)
    this.sessionId = null
  }

  /** A running agent program keeps its model. */
  override setModel(model: string): void {
    super.setModel(model)
    // The overrides carry the model under several names. Changing only the base class's field
    // would leave later programs with the old one.
    this.config.envOverrides = bindClaudeSdkModelSlots(this.config.envOverrides ?? {}, model)
  }

  runMiniCompletion(prompt: string): Promise<string | null> {
    // The bare name is the imported function and not this method, so there is no recursion.
    // queryLlm() below works in the same way.
    return runMiniCompletion(this, prompt)
  }

  queryLlm(request: CallLlmRequest): Promise<{ text: string }> {
    return queryLlm(this, request)
  }

  override dispose(): void {
    // First of all, so that the stopped turn finds no conversation to give up.
    this.sessionId = null
    this.currentTurn?.stop()
    this.pendingPermissions.clear()
    this.pinnedPreferences = null
    this.onSourcesListChange = null
    this.onConfigValidationError = null
    this.onUsageUpdate = null
    unregisterSessionScopedToolCallbacks(this.modeSessionId)
    cleanupSessionScopedTools(this.modeSessionId)
    // Comes last, since the steps above still use the agent's state. onDebug isn't cleared, so the
    // base class can still report the end.
    super.dispose()
  }
}

/** For the log: secrets only by their length. */
function describeConnection(slug: string, environment: Readonly<Record<string, string>>): string {
  const plain = (name: string) => environment[name] ?? '<unset>'
  // A key of "abcd" is logged as "(set,len=4)", and an empty one as unset.
  const secret = (name: string) => (environment[name] ? `(set,len=${environment[name].length})` : '<unset>')
  return [
    `[claude-agent] postInit slug=${slug}`,
    `ANTHROPIC_BASE_URL=${plain('ANTHROPIC_BASE_URL')}`,
    `ANTHROPIC_API_KEY=${secret('ANTHROPIC_API_KEY')}`,
    `ANTHROPIC_AUTH_TOKEN=${secret('ANTHROPIC_AUTH_TOKEN')}`,
    `SDK_HELPER_MODEL=${plain('ANTHROPIC_DEFAULT_HAIKU_MODEL')}`,
    `CLAUDE_CONFIG_DIR=${plain('CLAUDE_CONFIG_DIR')}`,
  ].join(' ')
}
