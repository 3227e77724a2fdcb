import type { AgentBackend, BackendConfig } from '../backend/backend-types'
import { ClaudeAgent } from '../backend/claude-agent'
import { fetchModels, validateStoredConnection } from './anthropic-driver'
import type { BackendHostRuntimeContext } from './backend-context'
import type { AgentProvider } from './provider-registry'
import { applyAnthropicRuntimeBootstrap } from './runtime-bootstrap'
import { type BackendRuntimePaths, resolveBackendRuntimePaths } from './runtime-paths'

/** What a provider does in its own way. */
interface ProviderDriver {
  /** Makes its program ready to start. Fails when a piece is missing. */
  prepareRuntime(hostRuntime: BackendHostRuntimeContext, paths: BackendRuntimePaths): void
  createBackend(config: BackendConfig): AgentBackend
  fetchModels: typeof fetchModels
  validateStoredConnection: typeof validateStoredConnection
}

/** One entry for each provider of the registry. */
const PROVIDER_DRIVERS: Record<AgentProvider, ProviderDriver> = {
  anthropic: {
    prepareRuntime: applyAnthropicRuntimeBootstrap,
    createBackend: config => new ClaudeAgent(config),
    fetchModels,
    validateStoredConnection,
  },
}

export const getProviderDriver = (provider: AgentProvider): ProviderDriver => PROVIDER_DRIVERS[provider]

export const resolveDriverRuntime = (provider: AgentProvider, hostRuntime: BackendHostRuntimeContext) => ({
  driver: getProviderDriver(provider),
  resolvedPaths: resolveBackendRuntimePaths(hostRuntime),
})
