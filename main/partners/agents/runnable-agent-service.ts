/*
 * Creates, changes, lists, removes and runs agents on behalf of the partner that owns a root
 * folder. Storage holds agents for the whole account, while the bindings decide which of them a
 * partner sees, so the workspace methods check the bindings before they touch an agent. A save
 * writes a version first and then the current state. A run is recorded, put to the runtime for
 * permission and sent to the conversation as a message; session events passed to the observer then
 * end it. Until a runtime runner is set, every run comes back failed.
 */
import { errorText } from '../../../common/error-text'
import type { RunnableAgentChange } from '../../../common/ipc/channels/pushes'
import { buildRunnableAgentMentionPrompt } from '../../../common/partners/agent-run-prompt'
import {
  validateRunnableAgentManifest,
  validateRunnableAgentPackage,
  validateRunnableAgentSkill,
} from '../../../common/partners/agent-validation'
import type {
  AgentRun,
  RunnableAgent,
  RunnableAgentInput,
  RunnableAgentSummary,
  RunnableAgentVersion,
} from '../../../common/partners/runnable-agent'
import { RunnableAgentDomainError } from '../../../common/partners/runnable-agent-error'
import { parseError } from '../../../common/sessions/parse-error'
import type { SessionEvent } from '../../../common/sessions/session-events'
import type { RuntimeService } from '../../digital-humans/runtime/runtime-service'
import { createLogger } from '../../logging/debug-logger'
import { shortLogHash } from '../../logging/log-hash'
import { log } from '../../logging/product-log'
import type { AiSessionService } from '../facade/ai-session-service'
import { AgentRunObserver, agentMention } from './agent-run-observer'
import type { SqliteAgentRunStore } from './agent-run-store'
import type { AgentVersionStorage } from './agent-version-storage'
import type { RunnableAgentStorage } from './runnable-agent-storage'

/** Which agents the partner of a root folder has. A folder without a partner has none. */
export interface AgentBindings {
  workspaceAgentBindingResolver(workspaceRootPath: string): string[]
  bindAgentToWorkspace(workspaceRootPath: string, slug: string): void
  unbindAgentFromWorkspace(workspaceRootPath: string, slug: string): void
}

/** Decides whether the partner's role may run an agent. */
export type RuntimeRunner = Pick<RuntimeService, 'runRuntimeAgent'>

export type AgentSessions = Pick<AiSessionService, 'getStoredSession' | 'sendMessage'>

interface SavedAgent {
  agent: RunnableAgent
  version: RunnableAgentVersion
}

const trace = createLogger('runnable-agent-service')

/**
 * Shown when no runner is set, and when the runner fails a run with a code that the table below
 * doesn't know.
 */
const RUN_FAILED = '智能体没有运行起来。请再试一次；如果一直这样，请重新启动程序。'

/** Why a role may not run an agent, as people read it. */
const REFUSALS: ReadonlyMap<string, string> = new Map([
  ['RUNTIME_AGENT_SCOPE_DENIED', '数字伙伴的角色不允许使用这个智能体。请先把它赋能给这个伙伴。'],
  ['RUNTIME_AGENT_NOT_FOUND', '找不到这个智能体，它可能已被删除。'],
  ['RUNTIME_AGENT_INVALID_PACKAGE', '这个智能体的内容不完整。请先修改它，再运行。'],
])

/** The small, reusable agents of the account's partners. Each partner sees and runs those that it has. */
export class RunnableAgentService {
  private readonly observer: AgentRunObserver
  private runtimeRunner: RuntimeRunner | undefined
  /**
   * Holds one listener, so a later call of onChange replaces the earlier one. Changes made before
   * the first call are told to nobody.
   */
  private tellChange: (change: RunnableAgentChange) => void = () => {}

  constructor(
    private readonly agents: RunnableAgentStorage,
    private readonly runs: SqliteAgentRunStore,
    private readonly sessions: AgentSessions,
    private readonly versions: AgentVersionStorage,
    private readonly bindings: AgentBindings,
  ) {
    this.observer = new AgentRunObserver(runs)
  }

  /** Start-up installs it once the runtime of digital humans exists. */
  setRuntimeRunner(runtimeRunner: RuntimeRunner): void {
    this.runtimeRunner = runtimeRunner
  }

  /** `listener` hears of every agent that is made, changed or taken away, also by a conversation. */
  onChange(listener: (change: RunnableAgentChange) => void): void {
    this.tellChange = listener
  }

  validate = validateRunnableAgentPackage
  validateManifest = validateRunnableAgentManifest
  validateSkill = validateRunnableAgentSkill

  /**
   * These are arrow functions, so they keep their `this` when handed on as callbacks. Both agent
   * lookups cover the whole account and ignore bindings.
   */
  listAgents = (): RunnableAgent[] => this.agents.list()
  getAgent = (slug: string): RunnableAgent | null => this.agents.get(slug)
  listRunsBySession = (sessionId: string): AgentRun[] => this.runs.listBySession(sessionId)
  getRun = (runId: string): AgentRun | null => this.runs.get(runId)
  handleSessionEvent = (event: SessionEvent): void => this.observer.handleSessionEvent(event)

  /** The run that the conversation's partner is carrying out with this agent. */
  findRunningRun(sessionId: string, slug: string): AgentRun | undefined {
    return this.runs.listOpen(sessionId).find(run => run.status === 'running' && run.runnableAgentSlug === slug)
  }

  listAgentsForWorkspace(workspaceRootPath: string): RunnableAgent[] {
    // A bound slug whose agent is gone or unreadable drops out, so the list can be shorter than
    // the bindings.
    return this.agents.listBySlugs(this.bindings.workspaceAgentBindingResolver(workspaceRootPath))
  }

  /** For a model that looks for an agent. */
  listAgentsStrict(workspaceRootPath: string): RunnableAgentSummary[] {
    // Leaves out the skill text and the path, which the model gets by reading a single agent.
    return this.listAgentsForWorkspace(workspaceRootPath).map(({ slug, manifest, currentVersion, updatedAt }) => {
      const { name, description, tags } = manifest
      return { slug, name, description, currentVersion, updatedAt, tags }
    })
  }

  getAgentForWorkspace(workspaceRootPath: string, slug: string): RunnableAgent | null {
    // Null means either not bound or not there; callers can't tell which.
    return this.isBound(workspaceRootPath, slug) ? this.agents.get(slug) : null
  }

  readAgentStrict(
    workspaceRootPath: string,
    slug: string,
  ): Pick<RunnableAgent, 'slug' | 'manifest' | 'skill' | 'currentVersion' | 'updatedAt'> | null {
    const agent = this.getAgentForWorkspace(workspaceRootPath, slug)
    if (!agent) return null
    const { manifest, skill, currentVersion, updatedAt } = agent
    return { slug, manifest, skill, currentVersion, updatedAt }
  }

  deleteAgent(slug: string): boolean {
    const isDeleted = this.agents.delete(slug)
    // Without a root path, since the agent is gone for the whole account; removal from one partner
    // names the folder.
    if (isDeleted) this.tellChange({ action: 'delete', slug })
    return isDeleted
  }

  /** The agent itself stays: other partners may have it. */
  deleteAgentForWorkspace(workspaceRootPath: string, slug: string): boolean {
    const isBound = this.isBound(workspaceRootPath, slug)
    if (isBound) {
      this.bindings.unbindAgentFromWorkspace(workspaceRootPath, slug)
      this.tellChange({ action: 'delete', slug, workspaceRootPath })
    }
    return isBound
  }

  createAgent(workspaceRootPath: string, input: RunnableAgentInput): SavedAgent {
    const { slug } = input.manifest
    return traced('create agent', workspaceRootPath, slug, () => {
      // Looks through the whole account, so an agent that only another partner has also blocks the
      // slug. A deleted or unreadable agent counts as absent, and its slug can be used again.
      if (this.agents.get(slug)) {
        const details = { slug, hint: 'use runnable_agent_update' }
        throw new RunnableAgentDomainError('AGENT_ALREADY_EXISTS', `Runnable agent already exists: ${slug}`, details)
      }
      // A note of blanks trims to nothing and becomes 'Initial version' too.
      const saved = this.save({ ...input, releaseNote: input.releaseNote?.trim() || 'Initial version' })
      // Binding follows saving, so a save that throws leaves no slug bound to the partner.
      // Listeners hear of it last, when both are done.
      this.bindings.bindAgentToWorkspace(workspaceRootPath, slug)
      this.tellChange({ action: 'create', slug, workspaceRootPath })
      return saved
    })
  }

  updateAgent(workspaceRootPath: string, { slug, ...input }: RunnableAgentInput & { slug: string }): SavedAgent {
    return traced('update agent', workspaceRootPath, slug, () => {
      const manifestSlug = input.manifest.slug
      // Saving goes by the slug in the manifest, while the checks below go by the one given beside
      // it. Were they to differ, the checks would cover one agent and the save would overwrite
      // another.
      if (manifestSlug !== slug) {
        const details = { slug, manifestSlug }
        throw new RunnableAgentDomainError('SLUG_MISMATCH', 'manifest.slug must match input slug', details)
      }
      if (!input.releaseNote?.trim()) {
        throw new RunnableAgentDomainError('RELEASE_NOTE_REQUIRED', 'releaseNote is required')
      }
      if (!this.agents.get(slug)) {
        const details = { slug, hint: 'use runnable_agent_create' }
        throw new RunnableAgentDomainError('AGENT_NOT_FOUND', `Runnable agent not found: ${slug}`, details)
      }
      // The agent exists but belongs to other partners, so the code is the same as for a missing
      // one and only the message differs.
      if (!this.isBound(workspaceRootPath, slug)) {
        const problem = `Runnable agent not bound to current workspace: ${slug}`
        throw new RunnableAgentDomainError('AGENT_NOT_FOUND', problem, { slug })
      }
      const saved = this.save(input)
      this.tellChange({ action: 'update', slug, workspaceRootPath })
      return saved
    })
  }

  private save(input: RunnableAgentInput): SavedAgent {
    // The version comes first because its number goes into the current state. If it is 3, the
    // agent is stored with current version 3, and reading can fall back on the skill file of v3.
    const version = this.versions.saveVersion(input)
    return { version, agent: this.agents.save(input, { currentVersion: version.version, overwrite: true }) }
  }

  private isBound(workspaceRootPath: string, slug: string): boolean {
    // A folder without a partner has an empty list, so nothing is bound there.
    return this.bindings.workspaceAgentBindingResolver(workspaceRootPath).includes(slug)
  }

  /**
   * Has the conversation's partner run the agent, and gives back the run as it starts. The observer ends it with the
   * partner's answer. A run that the partner's role doesn't allow comes back failed.
   */
  async runAgentInSession(sessionId: string, slug: string, input: Record<string, unknown>): Promise<AgentRun> {
    // A missing session or agent throws before anything is recorded. From the moment the run is
    // saved, a refusal is written to that run instead.
    const session = await this.sessions.getStoredSession(sessionId)
    if (!session) throw new Error(`Session not found: ${sessionId}`)
    const { workspaceRootPath, workspaceId } = session
    const agent = this.getAgentForWorkspace(workspaceRootPath, slug)
    if (!agent) {
      trace.warn('run agent missing', { sessionId, slug, workspaceRootHash: shortLogHash(workspaceRootPath) })
      throw new Error(`Runnable agent not found: ${slug}`)
    }
    const now = new Date().toISOString()
    // Recorded before the runtime is asked, because the runtime is given this id as the run
    // already on record.
    const run = this.runs.save({
      id: `agent-run-${randomSuffix('-')}`,
      sessionId,
      runnableAgentSlug: slug,
      status: 'running',
      input,
      createdAt: now,
      updatedAt: now,
    })
    const { id } = run
    trace.info('run record created', { runId: id, sessionId, slug, inputKeys: Object.keys(input) })
    const refusal = await this.findRefusal({ sessionId, workspaceId, agentRef: slug, input, recordedRunId: id })
    if (refusal) return this.runs.update(id, { status: 'failed', error: refusal })
    const badge = { type: 'skill', label: agent.manifest.name, rawText: agentMention(slug), start: 0, end: 0 }
    // Not awaited: the caller gets the run while it is still marked running. If sending fails
    // later, the first catch marks the run failed; the second logs the case where even that can't
    // be stored, which would otherwise be an unhandled rejection.
    this.sessions
      .sendMessage(sessionId, buildRunnableAgentMentionPrompt(agent, input), undefined, {
        badges: [badge],
        requiredSources: agent.manifest.requiredSources,
        // In a turn that runs already, the next answer would be that of another question.
        needsOwnTurn: true,
        // By this the observer knows the message again.
        optimisticMessageId: id,
      })
      .catch(error => this.fail(id, error))
      .catch(error => log.error(`[runnable-agent] The end of run ${id} could not be recorded:`, error))
    return run
  }

  private async findRefusal(request: Parameters<RuntimeRunner['runRuntimeAgent']>[0]): Promise<string | undefined> {
    // Returns text when the run must not start and undefined when it may.
    if (!this.runtimeRunner) return RUN_FAILED
    try {
      const { run } = await this.runtimeRunner.runRuntimeAgent(request)
      // A failed run carries a code as its error: 'RUNTIME_AGENT_SCOPE_DENIED' becomes the
      // sentence about the role, and an unknown or absent code becomes the general one. Any status
      // but failed lets the message go out.
      return run.status === 'failed' ? (REFUSALS.get(run.error ?? '') ?? RUN_FAILED) : undefined
    } catch (error) {
      // A throw counts as a refusal too, so the run already recorded ends as failed and doesn't
      // stay running.
      return parseError(error).message
    }
  }

  private fail(runId: string, error: unknown): void {
    // Read afresh, since the run may have ended while the message was being sent. Only a queued or
    // running one is changed, so an earlier outcome and its error stay.
    const run = this.runs.get(runId)
    // The session may have told it already.
    if (run?.status === 'queued' || run?.status === 'running') {
      this.runs.update(runId, { status: 'failed', error: parseError(error).message })
    }
  }
}

function traced(
  operation: 'create agent' | 'update agent',
  workspaceRootPath: string,
  slug: string,
  work: () => SavedAgent,
): SavedAgent {
  // Creating 'report' gives an id that starts with 'service-create:report:', followed by the time
  // and the random part. The same id is in the start, complete and failed entries, so they can be
  // matched.
  const traceId = `service-${operation.split(' ')[0]}:${slug || 'unknown'}:${randomSuffix(':')}`
  const details = { traceId, slug, workspaceRootHash: shortLogHash(workspaceRootPath) }
  trace.info(`${operation} start`, details)
  try {
    const saved = work()
    trace.info(`${operation} complete`, { ...details, version: saved.version.version })
    return saved
  } catch (error) {
    trace.error(`${operation} failed`, { ...details, error: errorText(error) })
    // Thrown on unchanged, so callers still get the domain error with its code and details.
    throw error
  }
}

/** The time and six more characters. */
const randomSuffix = (separator: string): string =>
  Date.now().toString(36) + separator + Math.random().toString(36).slice(2, 8).padEnd(6, '0')
