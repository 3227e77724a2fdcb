import type { AgentBackend } from '../backend/backend-types'
import {
  type BackendRequest,
  type CoreBackendConfig,
  prepareBackendConfig,
  requestForConnection,
} from './backend-config'
import type { BackendHostRuntimeContext } from './backend-context'
import { getProviderDriver } from './provider-drivers'

/** The agent of a session. */
export const createBackendFromResolvedContext = (request: BackendRequest): AgentBackend =>
  getProviderDriver(request.context.provider).createBackend(prepareBackendConfig(request))

/** An agent for work beside a session, such as titles. Fails for a connection that doesn't exist or can't sign in. */
export const createBackendFromConnection = (
  slug: string,
  coreConfig: CoreBackendConfig,
  hostRuntime?: BackendHostRuntimeContext,
): AgentBackend => createBackendFromResolvedContext(requestForConnection(slug, coreConfig, hostRuntime))
