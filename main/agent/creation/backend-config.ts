/*
 * Assembles the configuration that a backend is created from. The caller's part is joined with
 * what the resolved connection dictates, and for a full backend also with environment variables
 * describing this installation. `requestForConnection` produces the request that
 * `prepareBackendConfig` consumes, while `createConfigFromConnection` skips the runtime and the
 * variables altogether.
 */
import { join } from 'node:path'
import type { LlmConnection } from '../../../common/config/llm-connection'
import { isValidProviderAuthCombination } from '../../../common/model-catalogue'
import { DOCUMENT_WORKER_ENV, DOCUMENT_WORKER_FILE } from '../../../platform/document-worker'
import { getLlmConnection } from '../../config/llm/llm-connections'
import { BUILTIN_SKILLS_DIR_ENV, resolveBuiltinSkillsRoot } from '../../config/skills/builtin-skills-root'
import { getEnable1MContext, getExtendedPromptCache, getRichToolDescriptions } from '../../config/stored-config'
import { buildManagedExecutionEnvOverrides } from '../../environments/managed-environments'
import type { BackendConfig } from '../backend/backend-types'
import {
  type BackendHostRuntimeContext,
  buildBackendHostRuntimeContext,
  contextOfConnection,
  type ResolvedBackendContext,
} from './backend-context'
import { resolveDriverRuntime } from './provider-drivers'

/** What the creator of a backend decides; the rest follows from the connection and the installation. */
export type CoreBackendConfig = Omit<BackendConfig, 'provider' | 'providerType' | 'authType' | 'connectionSlug'>

/**
 * `context` must already be resolved: its model, not the one in `coreConfig`, ends up in the
 * finished configuration.
 */
export interface BackendRequest {
  context: ResolvedBackendContext
  coreConfig: CoreBackendConfig
  hostRuntime: BackendHostRuntimeContext
}

/** Prepares the agent program and everything that a backend is built from. Fails when a piece of it is missing. */
export function prepareBackendConfig({ context, coreConfig, hostRuntime }: BackendRequest): BackendConfig {
  const { driver, resolvedPaths } = resolveDriverRuntime(context.provider, hostRuntime)
  // The runtime is prepared before any configuration is returned, so a failure here leaves the
  // caller without one.
  driver.prepareRuntime(hostRuntime, resolvedPaths)
  // The caller's own `envOverrides` are spread last and win over the installation's variables of
  // the same name.
  return {
    ...configOfContext(context, coreConfig),
    envOverrides: { ...installationVariables(coreConfig, hostRuntime), ...coreConfig.envOverrides },
  }
}

/** For a backend that needs nothing of this installation. */
export const createConfigFromConnection = (connection: LlmConnection, coreConfig: CoreBackendConfig): BackendConfig =>
  configOfContext(contextOfConnection(connection, coreConfig.model), coreConfig)

/**
 * The caller's fields come first so that the connection's values replace them. `model` matters
 * most: the chosen one may have given way to the connection's default. Without a connection the
 * slug is undefined.
 */
const configOfContext = (context: ResolvedBackendContext, coreConfig: CoreBackendConfig): BackendConfig => ({
  ...coreConfig,
  provider: context.provider,
  providerType: context.providerType,
  authType: context.authType,
  connectionSlug: context.connection?.slug,
  model: context.resolvedModel,
})

/** For short-lived backends beside a session, such as those that write titles. */
export function requestForConnection(
  slug: string,
  coreConfig: CoreBackendConfig,
  hostRuntime = buildBackendHostRuntimeContext(),
): BackendRequest {
  const connection = getLlmConnection(slug)
  if (!connection) throw new Error(`LLM connection not found: ${slug}`)
  const { providerType, authType, name } = connection
  // Checked before anything is built, so that a wrong pairing is reported with the connection's
  // name and not later as a failed sign-in.
  if (!isValidProviderAuthCombination(providerType, authType)) {
    throw new Error(
      `Invalid LLM connection configuration: provider '${providerType}' does not support auth type '${authType}'. Please update the connection settings for '${name}'.`,
    )
  }
  // The model in `coreConfig` is only a wish here; it is resolved against the connection.
  return { context: contextOfConnection(connection, coreConfig.model), coreConfig, hostRuntime }
}

/** What the agent program and its scripts learn about this installation and its settings. */
function installationVariables(
  { workspace, envOverrides }: CoreBackendConfig,
  hostRuntime: BackendHostRuntimeContext,
): Record<string, string> {
  const { appRootPath, resourcesPath, isPackaged } = hostRuntime
  // Later entries win, so the three interceptor flags can't be changed by the managed
  // environments, whereas the paths above them can. Those environments are computed from the
  // process's variables with the caller's overrides on top. The resources path is left out when
  // there is none.
  return {
    [BUILTIN_SKILLS_DIR_ENV]: resolveBuiltinSkillsRoot(hostRuntime),
    [DOCUMENT_WORKER_ENV]: join(appRootPath, DOCUMENT_WORKER_FILE),
    DRELLIS_IS_PACKAGED: flag(isPackaged),
    DRELLIS_APP_ROOT: appRootPath,
    ...(resourcesPath && { DRELLIS_RESOURCES_PATH: resourcesPath }),
    ...buildManagedExecutionEnvOverrides({
      workspaceRootPath: workspace.rootPath,
      hostRuntime,
      baseEnv: { ...process.env, ...envOverrides },
    }),
    DRELLIS_INTERCEPTOR_RICH_TOOL_DESCRIPTIONS: flag(getRichToolDescriptions()),
    DRELLIS_INTERCEPTOR_EXTENDED_PROMPT_CACHE: flag(getExtendedPromptCache()),
    DRELLIS_INTERCEPTOR_ENABLE_1M_CONTEXT: flag(getEnable1MContext()),
  }
}

/**
 * Environment values are strings, and a setting that is off is written as `0` rather than left
 * out.
 */
const flag = (isOn: boolean): string => (isOn ? '1' : '0')
