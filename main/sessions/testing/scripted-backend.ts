/*
 * Plays agent turns for tests from lists of events and functions, and records what the program
 * asked of the backend. `chat` puts its turn into `running`, through which the other operations
 * reach it: `redirect` queues messages for it, and `forceAbort` marks it with a reason and wakes
 * it. Function steps get the backend itself, so a script can call its callbacks or stop its own
 * turn. With `hold`, a test can act at a known moment between two events.
 */
import type { FilePermissionMode, PermissionMode } from '../../../common/config/permission-modes'
import type { TrustedDirectory } from '../../../common/config/permissions'
import type { Workspace } from '../../../common/config/stored-config'
import type { ThinkingLevel } from '../../../common/config/thinking-levels'
import { NOTICES } from '../../../common/sessions/notices'
import type { LoadedSource } from '../../../common/sources/source-types'
import type { McpServerConfig } from '../../../platform/agent-sdk/types'
import {
  AbortReason,
  type AgentBackend,
  type BackendCallbacks,
  type ChatOptions,
} from '../../agent/backend/backend-types'
import type { AgentEvent } from '../../agent/events/agent-event'

/** An event, or something that happens between two events: a wait, a callback, a failure that it throws. */
export type ScriptStep = AgentEvent | ((backend: ScriptedBackend) => unknown)

/** A step that waits until the test lets it go on. `reached` tells when it is being played. */
export function hold(): { step: () => Promise<void>; reached: Promise<void>; release: () => void } {
  // Both signals happen once and stay so. A release before the step is played lets it pass at
  // once, and a test that awaits `reached` late still gets it.
  const [reached, reach] = signal()
  const [released, release] = signal()
  const step = () => {
    reach()
    return released
  }
  return { step, reached, release }
}

function signal(): [happened: Promise<void>, happen: () => void] {
  // A promise runs its executor while it is being constructed, so this placeholder is replaced
  // before the function returns.
  let happen = () => {}
  const happened = new Promise<void>(resolve => {
    happen = resolve
  })
  return [happened, () => happen()]
}

/** The events of an answer that comes in one piece. */
export const answer = (text: string, turnId = 'msg_1'): AgentEvent[] => [
  { type: 'text_delta', text, turnId },
  { type: 'text_complete', text, isIntermediate: false, lane: 'response', turnId },
]

/**
 * Plays one script for each turn, in order, and ends it as the real backend does: with `complete`, whatever happened.
 * Turns without a script answer "OK".
 */
export class ScriptedBackend implements AgentBackend {
  /**
   * The callbacks stay null until the owner of the backend sets them. Nothing in this class calls
   * them; that is left to the function steps of a script.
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

  readonly supportsBranching = true
  readonly turns: { message: string; options: ChatOptions }[] = []
  readonly aborts: AbortReason[] = []
  readonly handOffs: AbortReason[] = []
  readonly permissionAnswers: { requestId: string; allowed: boolean; alwaysAllow?: boolean }[] = []
  readonly miniPrompts: string[] = []
  /** What the sources of the last `setSourceServers` became. */
  servers: { mcp: string[]; api: string[]; intended?: string[] } = { mcp: [], api: [] }
  /** Answers titles and other completions beside the conversation. */
  miniAnswer: string | null = null
  /** A backend that hangs: a stop doesn't end its stream. */
  ignoresStops = false
  isDisposed = false
  sdkSessionId: string | null = null

  private model = 'scripted-model'
  private thinkingLevel: ThinkingLevel = 'medium'
  private permissionMode: PermissionMode = 'allow-all'
  private allSources: LoadedSource[] = []
  /**
   * The turn being played, or null between turns. Its `reason` is set by a stop that took effect
   * and tells `chat` to end.
   */
  private running: { aborted: Promise<void>; abort: () => void; reason?: AbortReason } | null = null
  /**
   * Messages that came during the turn and haven't been reported as delivered, oldest first.
   */
  private steers: { message: string; messageId: string }[] = []

  /**
   * The outer list is used up with `shift`, one script for each turn, so two backends must not
   * share the same array.
   */
  constructor(private readonly scripts: ScriptStep[][] = []) {}

  /**
   * As a generator, it does nothing until its first event is asked for: before that, the turn
   * isn't recorded and `isProcessing` is still false.
   */
  async *chat(message: string, options: ChatOptions = {}): AsyncGenerator<AgentEvent, void, undefined> {
    this.turns.push({ message, options })
    const [aborted, abort] = signal()
    // Kept in a local variable too, because `running` is null again by the time the code after the
    // loop reads the reason.
    const run: NonNullable<typeof this.running> = { aborted, abort }
    this.running = run
    this.steers = []
    let taken = 0
    options.onDelivered?.([options.clientTurnId ?? ''])
    try {
      for (const step of this.scripts.shift() ?? answer('OK')) {
        // The race lets a stop end a step that would wait forever, such as a `hold` that is never
        // released. A step that throws fails the turn through the same await.
        if (typeof step === 'function') await Promise.race([step(this), aborted])
        // Checked after the wait and before the yield, so no further scripted event gets out once
        // a stop took effect.
        if (run.reason) break
        if (typeof step === 'function') continue
        // The model hears of a new message with the result of its next tool call.
        if (step.type === 'tool_start') taken = this.steers.length
        // Only messages that were waiting when the tool started count. If two were queued at
        // `tool_start` and a third came while the tool ran, `taken` is 2: the first two are
        // reported here, and the third waits for the next tool or comes back as undelivered.
        if (step.type === 'tool_result' && taken > 0) {
          options.onDelivered?.(this.steers.splice(0, taken).map(({ messageId }) => messageId))
          taken = 0
        }
        yield step
        // Either event ends the turn on the spot and skips the code after the loop, so a scripted
        // `complete` isn't followed by a second one.
        if (step.type === 'complete' || step.type === 'source_activated') return
      }
    } finally {
      // In `finally`, so that the backend doesn't seem busy after a step threw or the reader left
      // the stream early.
      this.running = null
    }
    // Other reasons end the turn without this notice.
    if (run.reason === AbortReason.UserStop) yield { type: 'status', message: NOTICES.interrupted }
    // Whatever no tool result took along goes back to the program as one text, with a blank line
    // between the messages. After a stop by the user the list is empty, since `forceAbort` cleared
    // it.
    if (this.steers.length > 0)
      yield { type: 'steer_undelivered', message: this.steers.map(({ message }) => message).join('\n\n') }
    yield { type: 'complete' }
  }

  /**
   * True means that the message waits for the running turn, which goes on undisturbed. Without a
   * turn nothing is queued, and `forceAbort` just records the redirect.
   */
  redirect(message: string, messageId = ''): boolean {
    if (!this.running) {
      this.forceAbort(AbortReason.Redirect)
      return false
    }
    this.steers.push({ message, messageId })
    return true
  }

  /**
   * The reason is recorded even when no turn runs or `ignoresStops` is set, so a test can see that
   * a stop was asked for though it had no effect on the stream.
   */
  forceAbort(reason: AbortReason = AbortReason.UserStop): void {
    this.aborts.push(reason)
    // A stop by the user discards the waiting messages. Other reasons leave them, and `chat` then
    // hands them back.
    if (reason === AbortReason.UserStop) this.steers = []
    if (!this.running || this.ignoresStops) return
    this.running.reason = reason
    this.running.abort()
  }

  /**
   * Records the reason alone. The stream goes on, so a script that needs the turn to end here must
   * end it itself.
   */
  interruptForHandoff(reason: AbortReason): void {
    this.handOffs.push(reason)
  }

  isProcessing = (): boolean => this.running !== null

  respondToPermission(requestId: string, allowed: boolean, alwaysAllow?: boolean): void {
    this.permissionAnswers.push({ requestId, allowed, alwaysAllow })
  }

  dispose(): void {
    this.isDisposed = true
    // A turn that still runs is ended too, unless the backend ignores stops. The call shows up in
    // `aborts` as an internal error.
    this.forceAbort(AbortReason.InternalError)
  }

  async postInit() {
    return { authInjected: true }
  }
  async ensureBranchReady(): Promise<void> {}

  getSessionId = (): string | null => this.sdkSessionId
  setSessionId(sdkSessionId: string | null): void {
    this.sdkSessionId = sdkSessionId
  }
  clearHistory(): void {
    this.sdkSessionId = null
  }

  getModel = (): string => this.model
  setModel(model: string): void {
    this.model = model
  }
  getThinkingLevel = (): ThinkingLevel => this.thinkingLevel
  setThinkingLevel(level: ThinkingLevel): void {
    this.thinkingLevel = level
  }
  getPermissionMode = (): PermissionMode => this.permissionMode
  setPermissionMode(mode: PermissionMode): void {
    this.permissionMode = mode
  }
  /**
   * Gives the current mode without moving on to another.
   */
  cyclePermissionMode = (): PermissionMode => this.permissionMode
  getWorkspace(): Workspace {
    throw new Error('A scripted backend has no workspace')
  }

  /** What the backend was told besides its turns, by the names of the operations. */
  readonly told: { operation: string; value: unknown }[] = []
  setWorkspace = (value: Workspace): void => this.tell('setWorkspace', value)
  updateWorkingDirectory = (value: string): void => this.tell('updateWorkingDirectory', value)
  updateSdkCwd = (value: string): void => this.tell('updateSdkCwd', value)
  updateTrustedDirectories = (value: TrustedDirectory[]): void => this.tell('updateTrustedDirectories', value)
  forgetApprovals = (): void => this.tell('forgetApprovals', true)
  updateFilePermissionMode = (value: FilePermissionMode): void => this.tell('updateFilePermissionMode', value)
  updateSystemPromptAppend = (value: string | undefined): void => this.tell('updateSystemPromptAppend', value)
  markSourceUnseen = (value: string): void => this.tell('markSourceUnseen', value)
  applyBridgeUpdates = async (value: Record<string, unknown>): Promise<void> => this.tell('applyBridgeUpdates', value)

  async setSourceServers(
    mcpServers: Record<string, McpServerConfig>,
    apiServers: Record<string, McpServerConfig>,
    intended?: string[],
  ): Promise<void> {
    // Keeps the names and drops the configurations. Each call replaces the whole record, and
    // `intended` doesn't count towards the active sources.
    this.servers = { mcp: Object.keys(mcpServers), api: Object.keys(apiServers), intended }
  }
  setAllSources(sources: LoadedSource[]): void {
    this.allSources = sources
  }
  getAllSources = (): LoadedSource[] => this.allSources
  getActiveSourceSlugs = (): string[] => [...this.servers.mcp, ...this.servers.api]
  isSourceServerActive = (slug: string): boolean => this.getActiveSourceSlugs().includes(slug)

  /**
   * Titles, summaries and queries all come through here, so `miniPrompts` holds their prompts in
   * the order of the calls, and `miniAnswer` answers each of them.
   */
  async runMiniCompletion(prompt: string): Promise<string | null> {
    this.miniPrompts.push(prompt)
    return this.miniAnswer
  }
  /**
   * A null answer becomes an empty text here, while the title operations pass null on.
   */
  queryLlm = async ({ prompt }: { prompt: string }) => ({ text: (await this.runMiniCompletion(prompt)) ?? '' })
  getSummarizeCallback = () => (prompt: string) => this.runMiniCompletion(prompt)
  generateTitle = (message: string): Promise<string | null> => this.runMiniCompletion(message)
  regenerateTitle = (messages: string[]): Promise<string | null> => this.runMiniCompletion(messages.join('\n'))
  async getSpawnSessionHelp() {
    const defaults = { defaultConnection: null, permissionMode: this.permissionMode }
    return { connections: [], sources: [], defaults }
  }

  private tell(operation: string, value: unknown): void {
    this.told.push({ operation, value })
  }
}
