/*
 * Carries the state and behaviour that a backend needs around its model calls, and leaves the
 * calls themselves to a subclass through the abstract methods. A message enters at chat(), is
 * composed with its skills and working directory, and goes on to chatImpl(), whose events are
 * passed straight back to the caller. The constructor builds the managers for permissions,
 * prerequisites, prompts, usage and configuration around one config record and one session id, so
 * they agree on folders and identity. News travels outwards through callback fields that start as
 * null and are looked up at the moment of use. The permission mode is kept outside the object
 * under the session id, which is why dispose() has to end an agent's life.
 */
import type { FilePermissionMode, PermissionMode } from '../../../common/config/permission-modes'
import type { TrustedDirectory } from '../../../common/config/permissions'
import type { Workspace } from '../../../common/config/stored-config'
import {
  DEFAULT_THINKING_LEVEL,
  normalizeThinkingLevel,
  type ThinkingLevel,
} from '../../../common/config/thinking-levels'
import { errorText } from '../../../common/error-text'
import { skillsNotFound } from '../../../common/sessions/notices'
import type { ApprovalScope } from '../../../common/sessions/session-requests'
import type { LoadedSource } from '../../../common/sources/source-types'
import type { McpServerConfig } from '../../../platform/agent-sdk/types'
import { loadConfigDefaults } from '../../config/config-defaults'
import { resolveAgentSessionFolders, resolveRuntimeWorkspaceId } from '../../config/sessions/agent-session-folders'
import { getSessionPath } from '../../config/sessions/session-folders'
import { BUILTIN_SKILLS_DIR_ENV } from '../../config/skills/builtin-skills-root'
import { loadRuntimeSkillCatalog, type RuntimeSkillCatalog } from '../../config/skills/runtime-skill-catalog'
import { PrerequisiteManager } from '../../permissions/checks/prerequisite-manager'
import {
  cleanupModeState,
  cyclePermissionMode,
  getPermissionMode,
  initializeModeState,
  setPermissionMode,
} from '../../permissions/modes/mode-manager'
import { PermissionManager } from '../../permissions/modes/permission-manager'
import type {
  CallLlmRequest,
  SpawnSessionHelp,
  SpawnSessionResult,
} from '../../tools/session-server/session-tool-callbacks'
import type { AgentEvent } from '../events/agent-event'
import { PromptBuilder } from '../prompt/prompt-builder'
import { buildRecoveryContext } from '../prompt/recovery-context'
import { SourceManager } from '../prompt/source-manager'
import { buildRegenerateTitlePrompt, buildTitlePrompt, validateTitle } from '../prompt/titles'
import { composeTurnMessage } from '../prompt/turn-message'
import { readUserCommand } from '../prompt/user-command'
import type {
  AbortReason,
  AgentBackend,
  BackendCallbacks,
  BackendConfig,
  ChatOptions,
  MiniAgentConfig,
  PostInitResult,
  TitleOptions,
} from './backend-types'
import { ConfigWatcherManager } from './config-watcher-manager'
import { readSourceStates } from './source-states'
import { describeSpawnOptions, type SpawnSessionInput } from './spawn-options'
import { UsageTracker } from './usage-tracker'

/** What every backend does in the same way, whoever provides its model. */
export abstract class BaseAgent implements AgentBackend {
  /**
   * The owner assigns these after construction. The closures made in the constructor read the
   * field at each call, so a callback assigned or replaced later takes effect without rebuilding a
   * manager.
   */
  onPermissionRequest: BackendCallbacks['onPermissionRequest'] = null
  onPlanSubmitted: BackendCallbacks['onPlanSubmitted'] = null
  onAuthRequest: BackendCallbacks['onAuthRequest'] = null
  onSourceChange: BackendCallbacks['onSourceChange'] = null
  onSourcesListChange: BackendCallbacks['onSourcesListChange'] = null
  onConfigValidationError: BackendCallbacks['onConfigValidationError'] = null
  onPermissionModeChange: BackendCallbacks['onPermissionModeChange'] = null
  onSecurityAudit: BackendCallbacks['onSecurityAudit'] = null
  onDebug: BackendCallbacks['onDebug'] = null
  onSourceActivationRequest: BackendCallbacks['onSourceActivationRequest'] = null
  onUsageUpdate: BackendCallbacks['onUsageUpdate'] = null
  onBackendAuthRequired: BackendCallbacks['onBackendAuthRequired'] = null
  onSpawnSession: BackendCallbacks['onSpawnSession'] = null

  readonly supportsBranching: boolean = true
  /**
   * Only the reference is fixed. The setters and update methods below write into this record, so
   * code that needs current values has to read them from here and not from the object given to the
   * constructor.
   */
  readonly config: BackendConfig
  /** The application's session; a backend without one has a "temp-" id of its own. */
  readonly modeSessionId: string
  readonly runtimeWorkspaceId: string
  /**
   * Loaded once in the constructor. chat() resolves skills against this catalogue, so its contents
   * are those of the agent's start.
   */
  readonly runtimeSkillCatalog: RuntimeSkillCatalog
  readonly permissionManager: PermissionManager
  readonly prerequisiteManager: PrerequisiteManager
  readonly sourceManager = new SourceManager()
  readonly promptBuilder: PromptBuilder
  readonly usageTracker: UsageTracker
  private readonly configWatcher: ConfigWatcherManager
  private model: string
  private thinkingLevel: ThinkingLevel

  /**
   * The order matters: the session id and this.config come first, because the workingDirectory
   * getter reads this.config and the managers below are given both.
   */
  constructor(config: BackendConfig, model: string, contextWindow: number) {
    const { workspace, session } = config
    const rootPath = workspace.rootPath
    this.modeSessionId = session?.id ?? `temp-${Date.now()}`
    // A copy: the backend changes the record while it lives.
    this.config = { ...config, session: session && { ...session }, envOverrides: withSessionFolder(config) }
    this.model = model
    // A level that is missing or that normalizeThinkingLevel gives no value for becomes the
    // default, so the field holds a usable level from the start.
    this.thinkingLevel = normalizeThinkingLevel(config.thinkingLevel) ?? DEFAULT_THINKING_LEVEL
    // What the session says about its business workspace and agent wins over the backend's own
    // settings, field by field.
    this.runtimeWorkspaceId = resolveRuntimeWorkspaceId({
      workspaceId: workspace.id,
      businessWorkspaceCode: session?.businessWorkspaceCode ?? config.businessWorkspaceCode,
      agentId: session?.agentId ?? config.agentId,
    })
    const run = { workspaceId: this.runtimeWorkspaceId, sessionId: this.modeSessionId }
    const { plansFolderPath, dataFolderPath } = resolveAgentSessionFolders(run)
    // An arrow function, so that the managers reach whatever onDebug is assigned when they have
    // something to say. The field is still null at this point.
    const onDebug = (text: string) => this.debug(text)
    // Undefined when the overrides don't name a folder. The catalogue and the prerequisite manager
    // get the same value, so both work from one root for built-in skills.
    const builtinSkillsDir = config.envOverrides?.[BUILTIN_SKILLS_DIR_ENV]

    this.runtimeSkillCatalog = loadRuntimeSkillCatalog({
      workspaceRoot: rootPath,
      allowedWorkspaceSkillSlugs: config.allowedSkillSlugs,
      builtinSkillsDir,
    })
    // Gets the directory through the getter, so a session's own folder is preferred to the
    // workspace root here too. Later changes have to go through updateWorkingDirectory().
    this.permissionManager = new PermissionManager({
      ...run,
      workspaceRootPath: rootPath,
      workingDirectory: this.workingDirectory,
      plansFolderPath,
      dataFolderPath,
    })
    this.prerequisiteManager = new PrerequisiteManager({
      workspaceRootPath: rootPath,
      builtinSkillsRoot: builtinSkillsDir,
      onDebug,
    })
    // Takes this.config and not the parameter: the updates of a living agent go into the copy, and
    // the parameter would keep the old values.
    this.promptBuilder = new PromptBuilder(this.config, run)
    this.usageTracker = new UsageTracker({
      contextWindow,
      onUsageUpdate: update => this.onUsageUpdate?.(update),
      onDebug,
    })
    this.configWatcher = new ConfigWatcherManager(
      { workspaceRootPath: rootPath, isHeadless: config.isHeadless, onDebug },
      {
        onSourceChange: (slug, source) => this.onSourceChange?.(slug, source),
        onSourcesListChange: sources => this.onSourcesListChange?.(sources),
      },
    )
    // Started last among the managers. A headless backend may get here as well, but start() then
    // returns without watching.
    if (!config.skipConfigWatcher) this.configWatcher.start()

    // The defaults are loaded only for a session without a mode of its own. The state is
    // registered under modeSessionId, and the mode methods below find it by that same id.
    const mode = session?.permissionMode ?? loadConfigDefaults().workspaceDefaults.permissionMode
    initializeModeState(this.modeSessionId, mode, {
      onStateChange: state => this.onPermissionModeChange?.(state.permissionMode),
    })
  }

  /** The turn itself, as the backend's provider carries it out. */
  protected abstract chatImpl(message: string, options: ChatOptions): AsyncGenerator<AgentEvent, void, undefined>
  abstract postInit(): Promise<PostInitResult>
  abstract redirect(message: string, messageId?: string): boolean
  abstract forceAbort(reason?: AbortReason): void
  abstract interruptForHandoff(reason: AbortReason): void
  abstract isProcessing(): boolean
  abstract respondToPermission(requestId: string, allowed: boolean, alwaysAllow?: boolean, scope?: ApprovalScope): void
  abstract getSessionId(): string | null
  abstract setSessionId(sdkSessionId: string | null): void
  abstract runMiniCompletion(prompt: string): Promise<string | null>
  abstract queryLlm(request: CallLlmRequest): Promise<{ text: string }>

  /**
   * As a generator it does nothing until the caller asks for the first event. The text is composed
   * before the provider sees it, so a message with unknown skills never starts a turn.
   */
  async *chat(message: string, options: ChatOptions = {}): AsyncGenerator<AgentEvent, void, undefined> {
    // What a retry repeats has been composed already. What a command leaves untold is told with the next message.
    const isWhole = options.isRetry || readUserCommand(message) !== undefined
    const turn = isWhole
      ? { text: message }
      : composeTurnMessage(message, options, {
          config: this.config,
          skills: this.runtimeSkillCatalog.skills,
          workingDirectory: this.workingDirectory,
          debug: text => this.debug(text),
        })
    // Only a composed message can carry this field. The check also narrows the type, so that
    // turn.text exists below.
    if ('missingSkills' in turn) {
      yield { type: 'error', message: skillsNotFound(turn.missingSkills) }
      // The error alone doesn't end the stream's protocol: the turn is closed with a complete
      // event although chatImpl() never ran.
      yield { type: 'complete' }
      return
    }
    yield* this.chatImpl(turn.text, options)
  }

  debug(text: string): void {
    this.onDebug?.(text)
  }

  getModel(): string {
    return this.model
  }

  setModel(model: string): void {
    this.model = model
  }

  getThinkingLevel(): ThinkingLevel {
    return this.thinkingLevel
  }

  setThinkingLevel(level: ThinkingLevel): void {
    this.thinkingLevel = level
    this.debug(`Thinking level set to: ${level}`)
  }

  /**
   * Asks the mode manager each time instead of keeping a copy, so a change made elsewhere under
   * the same session id is seen here.
   */
  getPermissionMode(): PermissionMode {
    return getPermissionMode(this.modeSessionId)
  }

  setPermissionMode(mode: PermissionMode): void {
    setPermissionMode(this.modeSessionId, mode)
  }

  cyclePermissionMode(): PermissionMode {
    return cyclePermissionMode(this.modeSessionId)
  }

  getWorkspace(): Workspace {
    return this.config.workspace
  }

  setWorkspace(workspace: Workspace): void {
    this.config.workspace = workspace
  }

  /**
   * With || an empty string counts as no directory too, and the workspace root is used. A session
   * directory of "/work/a" wins over a root of "/work".
   */
  get workingDirectory(): string {
    return this.config.session?.workingDirectory || this.config.workspace.rootPath
  }

  /**
   * The directory is held in two places: the session record feeds the getter, and the permission
   * manager has to be told separately. Updating just one would let prompts and permission checks
   * work from different folders.
   */
  updateWorkingDirectory(path: string): void {
    if (this.config.session) this.config.session.workingDirectory = path
    this.permissionManager.updateWorkingDirectory(path)
    this.debug(`Working directory updated: ${path}`)
  }

  updateSdkCwd(path: string): void {
    if (this.config.session) this.config.session.sdkCwd = path
    this.debug(`SDK cwd updated: ${path}`)
  }

  updateTrustedDirectories(directories: TrustedDirectory[]): void {
    this.config.trustedDirectories = directories
    this.debug(`Trusted directories updated: ${directories.length}`)
  }

  /**
   * Drops the approvals that were remembered for this session, while the permission mode stays as
   * it is.
   */
  forgetApprovals(): void {
    this.permissionManager.clearWhitelists()
  }

  updateFilePermissionMode(mode: FilePermissionMode): void {
    this.config.filePermissionMode = mode
    this.debug(`File permission mode updated: ${mode}`)
  }

  updateSystemPromptAppend(text: string | undefined): void {
    this.config.systemPromptAppend = text
  }

  /**
   * Works in two passes: first the intended sources are recorded, then the pool is synced and what
   * it really reached is recorded over that. Without a list of its own the intent is the keys of
   * both records, so servers { a } and { b } give ["a", "b"]. A failed sync is reported to onDebug
   * and doesn't reject.
   */
  async setSourceServers(
    mcpServers: Record<string, McpServerConfig>,
    apiServers: Record<string, McpServerConfig>,
    intendedSlugs = [...Object.keys(mcpServers), ...Object.keys(apiServers)],
  ): Promise<void> {
    // Comes before the sync, so that getActiveSourceSlugs() knows the session's choice even when
    // there is no pool or the sync fails.
    this.sourceManager.updateActiveState(intendedSlugs)
    const { mcpPool } = this.config
    if (!mcpPool) return
    try {
      await mcpPool.sync(mcpServers, apiServers)
    } catch (error) {
      this.debug(`Failed to sync MCP pool: ${errorText(error)}`)
      // A sync that failed halfway may leave some servers connected, so all are asked to
      // disconnect. An error in that is swallowed, because the failure has been reported already
      // and the caller's promise should still resolve.
      await mcpPool.disconnectAll().catch(() => {})
      return
    }
    // Reads the states after the sync has settled. Any earlier they would describe the previous
    // set of servers.
    this.sourceManager.updateActiveState(intendedSlugs, readSourceStates(mcpPool, intendedSlugs))
  }

  setAllSources(sources: LoadedSource[]): void {
    this.sourceManager.setAllSources(sources)
  }

  getAllSources(): LoadedSource[] {
    return this.sourceManager.getAllSources()
  }

  /** What the session enabled, not only those whose tools were found. */
  getActiveSourceSlugs(): string[] {
    // A fresh array, so a caller can sort or change it without touching the source manager's own
    // collection.
    return [...this.sourceManager.getIntendedSlugs()]
  }

  isSourceServerActive(slug: string): boolean {
    return this.sourceManager.isSourceActive(slug)
  }

  markSourceUnseen(slug: string): void {
    this.sourceManager.markSourceUnseen(slug)
  }

  /** Sources reach the agent program anew with each turn, so there is no bridge to bring up to date. */
  async applyBridgeUpdates(): Promise<void> {}

  /** A branch forks its parent's conversation in its first turn. */
  async ensureBranchReady(): Promise<void> {}

  /**
   * Everything hangs on the one preset "mini": it switches on the short tool list, the single
   * server key and the reduced thinking together. For any other preset both lists are empty and
   * the flags false.
   */
  getMiniAgentConfig(): MiniAgentConfig {
    const enabled = this.config.systemPromptPreset === 'mini'
    return {
      enabled,
      tools: enabled ? ['Read', 'Edit', 'Write', 'Glob', 'Grep', 'Bash'] : [],
      mcpServerKeys: enabled ? ['session'] : [],
      minimizeThinking: enabled,
    }
  }

  /**
   * The message getter is optional in the config. Without one, undefined goes to the imported
   * function of the same name, which the bare call refers to.
   */
  buildRecoveryContext(): string | null {
    return buildRecoveryContext(this.config.getRecoveryMessages?.())
  }

  /** For a compacted conversation: guides have to be read again, and sources are introduced again. */
  resetPrerequisiteState(): void {
    this.prerequisiteManager.resetReadState()
    this.sourceManager.resetSeenSources()
  }

  /**
   * Usage counts and guides that were read belong to the conversation that ends here. A subclass
   * that keeps a conversation id has to extend this and drop the id as well.
   */
  clearHistory(): void {
    this.usageTracker.reset()
    this.prerequisiteManager.resetReadState()
    this.debug('History cleared')
  }

  /**
   * Returns a closure and not the bare method, which would lose its "this" when called on its own.
   */
  getSummarizeCallback(): (prompt: string) => Promise<string | null> {
    return prompt => this.runMiniCompletion(prompt)
  }

  generateTitle(message: string, options?: TitleOptions): Promise<string | null> {
    return this.completeTitle('generateTitle', buildTitlePrompt(message, options))
  }

  regenerateTitle(userMessages: string[], lastReply: string, options?: TitleOptions): Promise<string | null> {
    return this.completeTitle('regenerateTitle', buildRegenerateTitlePrompt(userMessages, lastReply, options))
  }

  /**
   * Shared by both title methods. The model's answer passes through validateTitle before anyone
   * sees it, and a failed completion becomes null with a debug line under the operation's name, so
   * a title that can't be made doesn't disturb the session.
   */
  private async completeTitle(operation: string, prompt: string): Promise<string | null> {
    try {
      return validateTitle(await this.runMiniCompletion(prompt))
    } catch (error) {
      this.debug(`[${operation}] Failed: ${errorText(error)}`)
      return null
    }
  }

  /**
   * The source check is passed as a function, so the description reflects the sources that are
   * active when help is asked for.
   */
  async getSpawnSessionHelp(): Promise<SpawnSessionHelp> {
    return describeSpawnOptions(this.config.workspace.rootPath, this.getPermissionMode(), slug =>
      this.isSourceServerActive(slug),
    )
  }

  /** What the spawn_session tool does. Its failures are for the model. */
  async preExecuteSpawnSession(input: SpawnSessionInput): Promise<SpawnSessionHelp | SpawnSessionResult> {
    // Takes help and prompt out, so that the rest can be forwarded as the request without the help
    // flag.
    const { help, prompt, ...request } = input
    // Comes before the other checks, so help needs neither a prompt nor an owner that can spawn
    // sessions.
    if (help) return this.getSpawnSessionHelp()
    // A prompt of blanks counts as missing: "  " trims to nothing and is refused. A valid one is
    // forwarded untrimmed.
    if (!prompt?.trim()) {
      throw new Error('prompt is required when not in help mode. Call with help=true to see available options.')
    }
    if (!this.onSpawnSession) throw new Error('spawn_session is not available in this context.')
    return this.onSpawnSession({ ...request, prompt })
  }

  /**
   * The watcher stops first, so no source change arrives while the rest is taken down. The mode
   * state lives in the mode manager and would outlast this object if it weren't removed by its id.
   */
  dispose(): void {
    this.configWatcher.stop()
    this.permissionManager.clearWhitelists()
    this.sourceManager.resetSeenSources()
    this.usageTracker.reset()
    cleanupModeState(this.modeSessionId)
    this.debug('Base agent destroyed')
  }
}

/** The agent program reports API errors and tool names there. Titles and summaries have no such folder. */
function withSessionFolder({ workspace, session, isHeadless, envOverrides }: BackendConfig): Record<string, string> {
  // A copy in either case, and an empty record when there are no overrides, because spreading
  // undefined adds nothing.
  if (!session || isHeadless) return { ...envOverrides }
  // Written after the spread, so the session's folder replaces a value of the same name from the
  // overrides.
  return { ...envOverrides, DRELLIS_SESSION_DIR: getSessionPath(workspace.rootPath, session.id) }
}
