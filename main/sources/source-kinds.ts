import type { LoadedSource } from '../../common/sources/source-types'

type SourceLike = Pick<LoadedSource, 'config'>

/** Marks the maker's own connectors, which the signed-in product account authorises. */
export const TOKEN_EXCHANGE_PROVIDER = 'tml-korvane'

/** Providers of REST APIs with a sign-in flow of their own. */
export const API_OAUTH_PROVIDERS = ['google', 'microsoft', 'slack'] as const
export type ApiOAuthProvider = (typeof API_OAUTH_PROVIDERS)[number]

export const isApiOAuthProvider = (provider: string): provider is ApiOAuthProvider =>
  API_OAUTH_PROVIDERS.some(known => known === provider)

export const isTokenExchangeSource = ({ config }: SourceLike): boolean =>
  config.type === 'mcp' && config.provider === TOKEN_EXCHANGE_PROVIDER

/** A REST API that signs in through the addresses of its own configuration. */
export const isGenericOAuthSource = ({ config }: SourceLike): boolean =>
  config.type === 'api' && config.api?.authType === 'oauth' && !isApiOAuthProvider(config.provider)

export const isOAuthSource = (source: SourceLike): boolean =>
  source.config.type === 'mcp'
    ? source.config.mcp?.authType === 'oauth'
    : isGenericOAuthSource(source) || (source.config.type === 'api' && isApiOAuthProvider(source.config.provider))

export const hasRenewEndpoint = ({ config }: SourceLike): boolean =>
  config.type === 'api' && Boolean(config.api?.renewEndpoint?.path)

/** Whether the source's token can be replaced without the user. */
export const isRefreshableSource = (source: SourceLike): boolean => isOAuthSource(source) || hasRenewEndpoint(source)

const isLocalProgram = ({ config }: SourceLike): boolean => config.type === 'mcp' && config.mcp?.transport === 'stdio'

/** Whether the agent may be offered the source now. */
export function isSourceUsable(source: SourceLike): boolean {
  const { config } = source
  if (!config.enabled) return false
  if (isLocalProgram(source) || isTokenExchangeSource(source)) return true
  const authType = config.mcp?.authType ?? config.api?.authType ?? 'none'
  return authType === 'none' || config.isAuthenticated === true
}

/** Whether the user still has to sign in to the source or type its key. */
export function sourceNeedsAuthentication(source: SourceLike): boolean {
  const { config } = source
  if (config.type === 'local' || isLocalProgram(source)) return false
  const authType = config[config.type]?.authType ?? 'none'
  return authType !== 'none' && !config.isAuthenticated
}
