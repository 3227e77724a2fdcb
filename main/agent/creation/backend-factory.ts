import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isValidProviderAuthCombination } from '../../../common/model-catalogue'
import { getLlmConnection } from '../../config/llm/llm-connections'
import { BUILTIN_SKILLS_DIR_ENV, resolveBuiltinSkillsRoot } from '../../config/skills/builtin-skills-root'
import { getEnable1MContext, getExtendedPromptCache, getRichToolDescriptions } from '../../config/stored-config'
import { buildManagedExecutionEnvOverrides } from '../../digital-humans/environments/managed-environments'
import { getSourcePath } from '../../sources/sources'
import type { AgentBackend, BackendConfig } from '../backend/backend-types'
import { ClaudeAgent } from '../backend/claude-agent'
import {
  type BackendHostRuntimeContext,
  buildBackendHostRuntimeContext,
  contextOfConnection,
  type ResolvedBackendContext,
} from './backend-context'
import { applyAnthropicRuntimeBootstrap } from './runtime-bootstrap'
import { resolveBackendRuntimePaths } from './runtime-paths'

/** What the creator of a backend decides; the rest follows from the connection and the installation. */
export type CoreBackendConfig = Omit<BackendConfig, 'provider' | 'providerType' | 'connectionSlug'>

export interface BackendRequest {
  context: ResolvedBackendContext
  coreConfig: CoreBackendConfig
  hostRuntime: BackendHostRuntimeContext
}

/** Fails when the agent program or something that it needs is missing. */
export function createBackendFromResolvedContext({ context, coreConfig, hostRuntime }: BackendRequest): AgentBackend {
  applyAnthropicRuntimeBootstrap(hostRuntime, resolveBackendRuntimePaths(hostRuntime))
  return new ClaudeAgent({
    ...coreConfig,
    provider: context.provider,
    providerType: context.providerType,
    connectionSlug: context.connection?.slug,
    model: context.resolvedModel,
    envOverrides: { ...installationVariables(coreConfig, hostRuntime), ...coreConfig.envOverrides },
  })
}

/** For short-lived backends beside a session, such as those that write titles. */
export function createBackendFromConnection(
  slug: string,
  baseConfig: CoreBackendConfig,
  hostRuntime = buildBackendHostRuntimeContext(),
): AgentBackend {
  const connection = getLlmConnection(slug)
  if (!connection) throw new Error(`LLM connection not found: ${slug}`)
  const { providerType, authType, name } = connection
  if (!isValidProviderAuthCombination(providerType, authType)) {
    throw new Error(
      `Invalid LLM connection configuration: provider '${providerType}' does not support auth type '${authType}'. Please update the connection settings for '${name}'.`,
    )
  }
  const context = contextOfConnection(connection, baseConfig.model)
  return createBackendFromResolvedContext({ context, coreConfig: baseConfig, hostRuntime })
}

/** What the agent program and its scripts learn about this installation and its settings. */
function installationVariables(
  { workspace, envOverrides }: CoreBackendConfig,
  hostRuntime: BackendHostRuntimeContext,
): Record<string, string> {
  const { appRootPath, resourcesPath, isPackaged } = hostRuntime
  return {
    [BUILTIN_SKILLS_DIR_ENV]: resolveBuiltinSkillsRoot(hostRuntime),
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

const flag = (isOn: boolean): string => (isOn ? '1' : '0')

/** Removes the credentials that tool servers keep for sources that a session has switched off. */
export async function cleanupSourceRuntimeArtifacts(
  workspaceRootPath: string,
  disabledSourceSlugs: readonly string[],
): Promise<void> {
  for (const slug of disabledSourceSlugs) {
    await rm(join(getSourcePath(workspaceRootPath, slug), '.credential-cache.json'), { force: true })
  }
}
