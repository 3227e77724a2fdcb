import type { AgentBackend } from '../backend/backend-types'
import { ClaudeAgent } from '../backend/claude-agent'
import {
  type BackendRequest,
  type CoreBackendConfig,
  prepareBackendConfig,
  requestForConnection,
} from './backend-config'
import type { BackendHostRuntimeContext } from './backend-context'

/** The agent of a session. */
export const createBackendFromResolvedContext = (request: BackendRequest): AgentBackend =>
  new ClaudeAgent(prepareBackendConfig(request))

/** An agent for work beside a session, such as titles. Fails for a connection that doesn't exist or can't sign in. */
export const createBackendFromConnection = (
  slug: string,
  coreConfig: CoreBackendConfig,
  hostRuntime?: BackendHostRuntimeContext,
): AgentBackend => createBackendFromResolvedContext(requestForConnection(slug, coreConfig, hostRuntime))
