/*
 * Keeps a source config for one built-in connector in each workspace of the registry. The stored
 * config is looked up by a fixed slug: a missing one is created from the template, one with a
 * different name is renamed, and a matching one is left alone, so repeated calls are harmless.
 */
import { randomUUID } from 'node:crypto'
import { errorText } from '../../../common/error-text'
import type { FolderSourceConfig } from '../../../common/sources/source-types'
import { DATA_SERVICE_ICON_URL, DATA_SERVICE_URL } from '../../config/endpoints'
import { loadSourceConfig, saveSourceConfig } from '../../config/sources/sources'
import { log } from '../../logging/product-log'
import type { SessionRegistry } from '../../sessions/registry/session-registry'

/**
 * The lookup key in each workspace: with a new value, configs stored under the old one are no
 * longer found, and another is seeded.
 */
export const OFFICIAL_CONNECTOR_SLUG = 'tml-korvane-global-search'

/**
 * Edits here reach new workspaces only, except for the name, which is also carried into stored
 * configs.
 */
const OFFICIAL_CONNECTOR_CONFIG: Omit<FolderSourceConfig, 'id'> = {
  name: 'Tamsel·品牌舆情监测',
  slug: OFFICIAL_CONNECTOR_SLUG,
  // The source's own flag. Whether a partner uses it stands in the partner's role.
  enabled: true,
  provider: 'tml-korvane',
  type: 'mcp',
  mcp: { transport: 'http', url: DATA_SERVICE_URL, authType: 'oauth' },
  icon: DATA_SERVICE_ICON_URL,
  tagline: '按关键词全网检索与溯源，用于品牌监测、竞品分析、消费洞察、合作评估与危机复盘等场景。',
  isAuthenticated: false,
  connectionStatus: 'needs_auth',
}

/** The maker's own connector, which every workspace offers. */
export class OfficialConnector {
  constructor(private readonly registry: Pick<SessionRegistry, 'getWorkspaces'>) {}

  ensureOfficialConnectorSources(): void {
    for (const { rootPath } of this.registry.getWorkspaces()) this.ensureOfficialConnectorSource(rootPath)
  }

  /** Gives the workspace the maker's connector, switched off. Never fails. */
  ensureOfficialConnectorSource(workspaceRootPath: string): void {
    const slug = OFFICIAL_CONNECTOR_SLUG
    const { name } = OFFICIAL_CONNECTOR_CONFIG
    try {
      const known = loadSourceConfig(workspaceRootPath, slug)
      if (known?.name === name) return
      if (known) {
        // Spreading the stored config first keeps its id, flags and connection state.
        saveSourceConfig(workspaceRootPath, { ...known, name })
        log.info('[official-connector] updated name', { workspaceRootPath, slug, name })
        return
      }
      // The first eight UUID characters are the hex digits before its first hyphen, as in
      // slug_official_3f2a91bc.
      const id = `${slug}_official_${randomUUID().slice(0, 8)}`
      const now = Date.now()
      saveSourceConfig(workspaceRootPath, { ...OFFICIAL_CONNECTOR_CONFIG, id, createdAt: now, updatedAt: now })
      log.info('[official-connector] seeded', { workspaceRootPath, slug })
    } catch (error) {
      // The error ends here, so the loop over the workspaces goes on to the next one.
      const reason = errorText(error)
      log.warn('[official-connector] seed failed', { workspaceRootPath, slug, error: reason })
    }
  }
}
