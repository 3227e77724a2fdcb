import type { BackendAuthType, LlmConnection } from '../../../common/config/llm-connection'
import { DEFAULT_MODEL, getModelProvider } from '../../../common/model-catalogue'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { getDefaultLlmConnection, getLlmConnection } from '../../config/llm/llm-connections'
import {
  type AgentProvider,
  connectionAuthTypeToBackendAuthType,
  connectionTypeToProvider,
  getProviderAdapter,
  type ProviderCapabilities,
  providerTypeToAgentProvider,
} from './provider-registry'

/** Where the program and the things that it brings along lie. */
export interface BackendHostRuntimeContext {
  appRootPath: string
  resourcesPath?: string
  isPackaged: boolean
  /** Runs the agent program. */
  nodeRuntimePath: string
}

export function buildBackendHostRuntimeContext(): BackendHostRuntimeContext {
  const { app } = desktopShell()
  return {
    appRootPath: app.appPath,
    resourcesPath: app.resourcesPath || undefined,
    isPackaged: app.isPackaged,
    nodeRuntimePath: process.execPath,
  }
}

export interface ProviderIdentity {
  provider: AgentProvider
  /** Of the connection. */
  providerType: string
  /** A session can only branch from one with the same key. */
  branchCompatibilityKey: string
  capabilities: ProviderCapabilities
}

/** What a session's backend is created for. */
export interface ResolvedBackendContext extends ProviderIdentity {
  connection: LlmConnection | null
  authType?: BackendAuthType
  resolvedModel: string
}

/** The session's own connection, else the workspace's, else the global default. A slug that names none is passed over. */
export function resolveSessionConnection(
  sessionConnectionSlug?: string,
  workspaceDefaultConnectionSlug?: string,
): LlmConnection | null {
  const find = (slug: string | null | undefined) => (slug ? getLlmConnection(slug) : null)
  return find(sessionConnectionSlug) ?? find(workspaceDefaultConnectionSlug) ?? find(getDefaultLlmConnection())
}

export function resolveProviderIdentity({ connection }: { connection?: LlmConnection | null }): ProviderIdentity {
  const providerType = connection?.providerType ?? 'anthropic'
  const provider = connection?.providerType
    ? providerTypeToAgentProvider(connection.providerType)
    : connectionTypeToProvider(connection?.type)
  const { adapterId, capabilities } = getProviderAdapter(provider)
  return { provider, providerType, branchCompatibilityKey: `${adapterId}:${providerType}`, capabilities }
}

export interface BackendContextRequest {
  sessionConnectionSlug?: string
  workspaceDefaultConnectionSlug?: string
  /** The model that was chosen for the session. */
  managedModel?: string
}

/** Also answers without any connection: the backend then says what is missing when it is used. */
export const resolveBackendContext = (request: BackendContextRequest): ResolvedBackendContext =>
  contextOfConnection(
    resolveSessionConnection(request.sessionConnectionSlug, request.workspaceDefaultConnectionSlug),
    request.managedModel,
  )

export function contextOfConnection(connection: LlmConnection | null, managedModel?: string): ResolvedBackendContext {
  const identity = resolveProviderIdentity({ connection })
  const authType = connection ? connectionAuthTypeToBackendAuthType(connection.authType) : undefined
  const resolvedModel = resolveModel(identity.provider, managedModel, connection)
  return { ...identity, connection, authType, resolvedModel }
}

/** The chosen model, unless it is known to belong to another provider. */
function resolveModel(provider: AgentProvider, managedModel = '', connection: LlmConnection | null): string {
  const isForeign = (getModelProvider(managedModel) ?? provider) !== provider
  return (!isForeign && managedModel) || connection?.defaultModel || DEFAULT_MODEL
}
