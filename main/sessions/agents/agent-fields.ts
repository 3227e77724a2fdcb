import type { AgentBackend } from '../../agent/backend/backend-types'
import type { McpClientPool } from '../../sources/mcp/mcp-client-pool'

/**
 * How a branch learns what was said before it: its first turn forks the parent's conversation, or the model is told
 * once.
 */
export type BranchContextStrategy = 'sdk-fork' | 'seeded-fresh-session'

/** Written by `SessionAgents` and its functions alone. */
export interface AgentFields {
  /** Set when all its callbacks are in place. */
  agent: AgentBackend | null
  /** The agent that is being created. */
  agentReady?: Promise<AgentBackend>
  /** Until the agent that is being created has ended again. */
  agentEnding?: Promise<void>
  mcpPool?: McpClientPool
  branchContextStrategy?: BranchContextStrategy
  branchSeedApplied?: boolean
}
