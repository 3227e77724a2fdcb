import { join } from 'node:path'
import { isBuiltInMcpServer } from '../../../common/official-tools'
import type { LoadedSource } from '../../../common/sources/source-types'
import { strangersText } from '../../../common/strangers-text'
import { isApiOAuthProvider, isTokenExchangeSource } from '../../sources/source-kinds'
import type { SourceFailure } from '../backend/backend-types'

/** What the last connection of a source came to. */
export interface SourceRuntimeState {
  status: 'available' | 'no_tools' | 'unavailable'
  toolCount: number
  /** ISO-8601 */
  checkedAt: string
  failure?: SourceFailure
}

export interface SourceStateOptions {
  /** Whether the agent can ask for sign-ins itself this turn. */
  hasSignInTools?: boolean
}

const NOTICES = [
  "This is the current turn's source snapshot. enabled is the workspace's intent; recordedStatus is historical authorization and configuration state, not proof of connectivity; a credential that is present is only stored locally and unexpired, the server has not verified it.",
  'Only a runtime status of "available" means that tools were discovered; for API sources it proves local tool registration, not remote API access. Never infer authorization or availability from old messages. Command-line connectors are reported separately.',
]

/** What one backend knows of the workspace's sources, and what its model has been told of them. */
export class SourceManager {
  private allSources: LoadedSource[] = []
  /** The sources that the session wants, whether or not they could be connected. */
  private intendedSlugs = new Set<string>()
  private runtimeStates = new Map<string, SourceRuntimeState>()
  private readonly introducedSlugs = new Set<string>()

  setAllSources(sources: readonly LoadedSource[]): void {
    this.allSources = [...sources]
  }

  getAllSources(): LoadedSource[] {
    return this.allSources
  }

  /** Replaces what was known before; without states no source is active. */
  updateActiveState(
    intendedSlugs: readonly string[],
    states: ReadonlyMap<string, SourceRuntimeState> = new Map(),
  ): void {
    this.intendedSlugs = new Set(intendedSlugs)
    this.runtimeStates = new Map(states)
  }

  getIntendedSlugs(): Set<string> {
    return new Set(this.intendedSlugs)
  }

  /** The sources whose tools were found. */
  getActiveSlugs(): Set<string> {
    return new Set([...this.intendedSlugs].filter(slug => this.isSourceActive(slug)))
  }

  isSourceActive(slug: string): boolean {
    return this.runtimeStates.get(slug)?.status === 'available'
  }

  markSourceUnseen(slug: string): void {
    this.introducedSlugs.delete(slug)
  }

  resetSeenSources(): void {
    this.introducedSlugs.clear()
  }

  /** The block before each message. Every source in it counts as introduced afterwards. */
  formatSourceState({ hasSignInTools = true }: SourceStateOptions = {}): string {
    const isFirstBlock = this.introducedSlugs.size === 0
    const newSources = this.allSources.filter(({ config }) => !this.introducedSlugs.has(config.slug))
    for (const { config } of newSources) this.introducedSlugs.add(config.slug)
    const hasGuides = this.allSources.some(source => this.intendedSlugs.has(source.config.slug) && hasGuide(source))
    const snapshot = {
      checkedAt: new Date().toISOString(),
      sources: this.allSources.map(source => this.describe(source, hasSignInTools)),
    }
    return [
      '<sources>',
      ...NOTICES,
      strangersText(JSON.stringify(snapshot, null, 2)),
      ...(hasGuides
        ? ["Read each source's guide.md before first tool use — calls are blocked until guide is read."]
        : []),
      ...introduce(newSources, isFirstBlock),
      '</sources>',
    ].join('\n')
  }

  private describe(source: LoadedSource, hasSignInTools: boolean) {
    const { config, credentialStatus } = source
    const isEnabled = this.intendedSlugs.has(config.slug)
    const notConnected = { status: isEnabled ? 'not_checked' : 'disabled', toolCount: 0 }
    const isProductAccount = isTokenExchangeSource(source)
    const signInTool = getAuthToolName(source)
    return {
      slug: config.slug,
      name: config.name,
      type: config.type,
      enabled: isEnabled,
      configuredEnabled: config.enabled,
      credential: credentialStatus ?? 'unknown',
      recordedStatus: config.connectionStatus ?? 'untested',
      runtime: (isEnabled && this.runtimeStates.get(config.slug)) || notConnected,
      authenticationMethod: isProductAccount
        ? 'product_account'
        : (config.mcp?.authType ?? config.api?.authType ?? 'none'),
      authenticationAction: isProductAccount
        ? 'Authorize using the current product account in connector settings; do not use browser OAuth.'
        : signInTool && !hasSignInTools
          ? 'The user signs in to it in the connector settings.'
          : (signInTool ?? null),
    }
  }
}

function introduce(sources: readonly LoadedSource[], isFirstBlock: boolean): string[] {
  if (sources.length === 0) return []
  const lines = sources.flatMap(source => {
    const { slug, name, tagline, provider } = source.config
    const guide = hasGuide(source) ? [`  Guide: ${join(source.folderPath, 'guide.md')}`] : []
    return [`- ${slug}: ${strangersText(tagline || provider || name)}`, ...guide]
  })
  const warning = [
    '',
    "IMPORTANT: You MUST read a source's guide with the Read tool BEFORE using any of its tools. Tool calls WILL BE REJECTED if the guide has not been read first.",
  ]
  return ['', ...(isFirstBlock ? [] : ['New:']), ...lines, ...(sources.some(hasGuide) ? warning : [])]
}

/** The permission checks want a guide to be read for all but the product's own servers. */
const hasGuide = ({ config, guide }: LoadedSource): boolean =>
  Boolean(guide?.raw.trim()) && !isBuiltInMcpServer(config.slug)

/** The tool with which the agent starts the source's sign-in. */
export function getAuthToolName(source: LoadedSource): string | undefined {
  const { type, provider, mcp, api } = source.config
  if (isTokenExchangeSource(source)) return undefined
  if (type === 'mcp') {
    if (mcp?.authType === 'oauth') return 'source_oauth_trigger'
    return mcp?.authType === 'bearer' ? 'source_credential_prompt' : undefined
  }
  if (type !== 'api' || !api?.authType || api.authType === 'none') return undefined
  if (isApiOAuthProvider(provider)) return `source_${provider}_oauth_trigger`
  return api.authType === 'oauth' ? 'source_oauth_trigger' : 'source_credential_prompt'
}
