import type { AgentBackend } from '../../agent/backend/backend-types'
import {
  buildBackendHostRuntimeContext,
  type ResolvedBackendContext,
  resolveBackendContext,
} from '../../agent/creation/backend-context'
import { createBackendFromResolvedContext } from '../../agent/creation/backend-factory'
import { getSessionPath } from '../../config/sessions/session-folders'
import { loadWorkspaceConfig } from '../../config/workspace-config'
import { perf } from '../../logging/perf'
import { McpClientPool } from '../../sources/mcp/mcp-client-pool'
import { assertNotLegacyDotAiSessionRoot } from '../records/legacy-root'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import { renewSourceEntry } from '../sources/source-servers'
import { connectAgent, reportSignInProblems } from './agent-callbacks'
import { describeAgent } from './agent-config'
import type { AgentFields } from './agent-fields'
import type { AgentServices } from './agent-services'

/** Each session has one agent, from its first use until the session ends or the agent has to be made anew. */
export class SessionAgents {
  constructor(
    private readonly services: AgentServices,
    private readonly createBackend: typeof createBackendFromResolvedContext = createBackendFromResolvedContext,
  ) {}

  async getOrCreateAgent(session: ManagedSession): Promise<AgentBackend> {
    const fields: AgentFields = session
    if (fields.agentEnding) await fields.agentEnding
    if (fields.agent) return fields.agent
    fields.agentReady ??= perf
      .measure('agent.create', () => this.create(session), { sessionId: session.id })
      .finally(() => {
        fields.agentReady = undefined
      })
    return fields.agentReady
  }

  /**
   * Ends the agent; the next use creates a new one. That one takes over the sources where they are kept, because a local
   * server may hold an open browser or a login.
   */
  async dropAgent(session: ManagedSession, { keepsSources = false } = {}): Promise<void> {
    const fields: AgentFields = session
    if (fields.agentReady) {
      // One that is just being created would outlive its session. Whoever asks from now on gets the next one.
      const end = () => {
        fields.agentEnding = undefined
      }
      fields.agentEnding ??= fields.agentReady.then(end, end)
      await fields.agentEnding
    }
    const { agent, mcpPool } = fields
    fields.agent = null
    // At once: it takes the session's tool callbacks with it, and the next agent registers its own.
    agent?.dispose()
    if (keepsSources) return
    fields.mcpPool = undefined
    await mcpPool?.dispose()
  }

  private async create(session: ManagedSession): Promise<AgentBackend> {
    const { id, workspace, workingDirectory, sdkCwd, branchFromSdkCwd, sdkSessionId } = session
    const workspaceRootPath = workspace.rootPath
    assertNotLegacyDotAiSessionRoot({ workspaceRootPath, workingDirectory, sdkCwd, branchFromSdkCwd })
    const context = resolveBackendContext({
      sessionConnectionSlug: session.llmConnection,
      workspaceDefaultConnectionSlug: loadWorkspaceConfig(workspaceRootPath)?.defaults.defaultLlmConnection,
      managedModel: session.model,
    })
    this.lockConnection(session, context)
    await this.services.toolset.captureAppToolsetRevision(session)

    const sessionPath = getSessionPath(workspaceRootPath, id)
    const fields: AgentFields = session
    fields.mcpPool ??= new McpClientPool({
      debug: sessionLog.debug,
      workspaceRootPath,
      sessionPath,
      isUnwatched: () => session.isProcessing && session.triggeredBy !== undefined,
      renewEntry: (slug, refused) => renewSourceEntry(session, slug, refused),
    })
    const { mcpPool } = fields
    let agent: AgentBackend | undefined
    try {
      const coreConfig = describeAgent(this.services, session, context, mcpPool)
      agent = this.createBackend({ context, coreConfig, hostRuntime: buildBackendHostRuntimeContext() })
      const resuming = sdkSessionId ? ' (resuming)' : ''
      sessionLog.info(
        `Created ${context.provider} agent for session ${id} (model: ${context.resolvedModel})${resuming}`,
      )
      await reportSignInProblems(this.services, session, agent)
      mcpPool.setSummarizeCallback(agent.getSummarizeCallback())
      connectAgent(this.services, session, agent)
    } catch (error) {
      agent?.dispose()
      throw error
    }
    fields.agent = agent
    return agent
  }

  /** A session stays with the connection that its first agent had. */
  private lockConnection(session: ManagedSession, { connection }: ResolvedBackendContext): void {
    const { id, connectionLocked } = session
    if (!connection) {
      sessionLog.warn(`No LLM connection found for session ${id}, using default anthropic provider`)
      return
    }
    const { slug, providerType } = connection
    if (!connectionLocked) {
      this.services.persistence.changeHeader(session, { llmConnection: slug, connectionLocked: true })
      sessionLog.info(`Locked session ${id} to connection "${slug}"`)
      const event = { type: 'connection_changed', connectionSlug: slug, supportsBranching: true } as const
      this.services.publisher.send(session, event)
    }
    sessionLog.info(`Using LLM connection "${slug}" (${providerType}) for session ${id}`)
  }
}
