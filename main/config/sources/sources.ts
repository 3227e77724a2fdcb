import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { DEFAULT_LOCAL_KNOWLEDGE_SOURCE_SLUG } from '../../../common/digital-humans/tool-scope'
import { isBuiltInMcpServer } from '../../../common/official-tools'
import type {
  CreateSourceInput,
  FolderSourceConfig,
  LoadedSource,
  SourceGuide,
} from '../../../common/sources/source-types'
import { debug } from '../../logging/debug-logger'
import { getCredentialManager } from '../credentials/credential-manager'
import { validateIconValue } from '../files/icons'
import { validateSourceConfig } from '../schemas/source-config-schema'
import { parseGuideMarkdown } from './source-guide'
import { getSourceApplicationPort } from './source-port'
import { holdsSecrets, splitSourceConfigSecrets } from './source-secrets'
import { isSourceSlug } from './source-store'

const MAX_SLUG_LENGTH = 50

export const loadSourceConfig = (workspaceRootPath: string, slug: string): FolderSourceConfig | null =>
  getSourceApplicationPort().loadConfig(workspaceRootPath, slug)

export function loadSource(workspaceRootPath: string, slug: string): LoadedSource | null {
  const config = loadSourceConfig(workspaceRootPath, slug)
  return config && toLoadedSource(workspaceRootPath, config)
}

export const loadWorkspaceSources = (workspaceRootPath: string): LoadedSource[] =>
  getSourceApplicationPort()
    .listConfigs(workspaceRootPath)
    .map(config => toLoadedSource(workspaceRootPath, config))

/** Every source that a session of the workspace can choose from: the workspace's own, since the product brings none. */
export const loadAllSources = loadWorkspaceSources

/** In the order of the slugs. Roles and packages name them freely, so one that no source has or could have drops out. */
export const getSourcesBySlugs = (workspaceRootPath: string, slugs: readonly string[]): LoadedSource[] =>
  slugs.filter(isSourceSlug).flatMap(slug => loadSource(workspaceRootPath, slug) ?? [])

/** Gives back the configuration as it is stored, without its secrets. */
export async function createSource(workspaceRootPath: string, input: CreateSourceInput): Promise<FolderSourceConfig> {
  const { name, provider, type, enabled = true, mcp, api, local } = input
  const slug = generateSourceSlug(workspaceRootPath, name)
  const icon = validateIconValue(input.icon, 'Sources')
  const now = Date.now()
  return saveSourceConfigSecure(workspaceRootPath, {
    id: `${slug}_${randomUUID().slice(0, 8)}`,
    name,
    slug,
    enabled,
    provider,
    type,
    createdAt: now,
    updatedAt: now,
    ...(mcp && { mcp }),
    ...(api && { api }),
    ...(local && { local }),
    ...(icon && { icon }),
  })
}

/** For changes that touch no secret, such as the connection's status. */
export function saveSourceConfig(workspaceRootPath: string, config: FolderSourceConfig): void {
  if (holdsSecrets(config)) {
    throw new Error('Secret-bearing Source configuration must be saved through saveSourceConfigSecure')
  }
  savePublicConfig(workspaceRootPath, config)
}

/**
 * Files the secrets in the credential store and gives back the rest, as it is stored.
 * Given secrets replace the stored ones as a whole; a configuration without any leaves those alone.
 */
export async function saveSourceConfigSecure(
  workspaceRootPath: string,
  config: FolderSourceConfig,
): Promise<FolderSourceConfig> {
  const { publicConfig, privateConfig } = splitSourceConfigSecrets(config)
  const saved = savePublicConfig(workspaceRootPath, publicConfig)
  if (privateConfig) {
    const workspaceId = getSourceApplicationPort().getWorkspaceId(workspaceRootPath)
    const value = JSON.stringify(privateConfig)
    await getCredentialManager().set({ type: 'source_config', workspaceId, sourceId: saved.slug }, { value })
  }
  return saved
}

/** Answers whether there is such a source. */
export function markSourceAuthenticated(workspaceRootPath: string, slug: string): boolean {
  const config = loadSourceConfig(workspaceRootPath, slug)
  if (!config) {
    debug(`[Sources] Cannot mark ${slug} as authenticated: there is no such source`)
    return false
  }
  const { connectionError: _resolved, ...others } = config
  saveSourceConfig(workspaceRootPath, { ...others, isAuthenticated: true, connectionStatus: 'connected' })
  return true
}

/** Leaves the source's credentials to the caller. Answers whether there was such a source. */
export const deleteSource = (workspaceRootPath: string, slug: string): boolean =>
  getSourceApplicationPort().delete(workspaceRootPath, slug)

export function loadSourceGuide(workspaceRootPath: string, slug: string): SourceGuide | null {
  const text = getSourceApplicationPort().loadGuide(workspaceRootPath, slug)
  return text === null ? null : parseGuideMarkdown(text)
}

export const getSourcePath = (workspaceRootPath: string, slug: string): string =>
  getSourceApplicationPort().getSourcePath(workspaceRootPath, slug)

export const getSourceGuidePath = (workspaceRootPath: string, slug: string): string =>
  join(getSourcePath(workspaceRootPath, slug), 'guide.md')

const toLoadedSource = (workspaceRootPath: string, config: FolderSourceConfig): LoadedSource => ({
  config,
  guide: loadSourceGuide(workspaceRootPath, config.slug),
  folderPath: getSourcePath(workspaceRootPath, config.slug),
  workspaceRootPath,
  workspaceId: getSourceApplicationPort().getWorkspaceId(workspaceRootPath),
})

function savePublicConfig(workspaceRootPath: string, config: FolderSourceConfig): FolderSourceConfig {
  const { valid, errors } = validateSourceConfig(config)
  if (!valid) {
    throw new Error(`Invalid source config: ${errors.map(({ path, message }) => `${path}: ${message}`).join(', ')}`)
  }
  const saved = { ...config, updatedAt: Date.now() }
  getSourceApplicationPort().saveConfig(workspaceRootPath, saved)
  return saved
}

/** A slug that no source of the workspace has, nor a tool server of the product: both share the agent's tool names. */
function generateSourceSlug(workspaceRootPath: string, name: string): string {
  const words = name.toLowerCase().replace(/[^a-z0-9]+/g, '-')
  const base = words.replace(/^-|-$/g, '').slice(0, MAX_SLUG_LENGTH) || 'source'
  const isTaken = (slug: string) =>
    slug === DEFAULT_LOCAL_KNOWLEDGE_SOURCE_SLUG ||
    isBuiltInMcpServer(slug) ||
    getSourceApplicationPort().exists(workspaceRootPath, slug)
  let slug = base
  for (let number = 2; isTaken(slug); number++) slug = `${base}-${number}`
  return slug
}
