import type { ApiSourceConfig, FolderSourceConfig, McpSourceConfig } from '../../../common/sources/source-types'

type TestEndpoint = NonNullable<ApiSourceConfig['testEndpoint']>
type RenewEndpoint = NonNullable<ApiSourceConfig['renewEndpoint']>

/** The parts of a configuration that may hold secrets. They are kept in the credential store only. */
export interface SourcePrivateConfig {
  mcp?: Pick<McpSourceConfig, 'args' | 'env' | 'headers'>
  api?: {
    defaultHeaders?: ApiSourceConfig['defaultHeaders']
    googleOAuthClientSecret?: string
    oauthClientSecret?: string
    testEndpointHeaders?: TestEndpoint['headers']
    testEndpointBody?: TestEndpoint['body']
    renewEndpointHeaders?: RenewEndpoint['headers']
    renewEndpointBody?: RenewEndpoint['body']
  }
}

export interface SplitSourceConfig {
  publicConfig: FolderSourceConfig
  /** Null when the configuration holds nothing private. */
  privateConfig: SourcePrivateConfig | null
}

export function splitSourceConfigSecrets(config: FolderSourceConfig): SplitSourceConfig {
  const publicConfig = structuredClone(config)
  const { mcp, api } = publicConfig
  const mcpSecrets = { args: take(mcp, 'args'), env: take(mcp, 'env'), headers: take(mcp, 'headers') }
  const apiSecrets = {
    defaultHeaders: take(api, 'defaultHeaders'),
    googleOAuthClientSecret: take(api, 'googleOAuthClientSecret'),
    oauthClientSecret: take(api?.oauth, 'clientSecret'),
    testEndpointHeaders: take(api?.testEndpoint, 'headers'),
    testEndpointBody: take(api?.testEndpoint, 'body'),
    renewEndpointHeaders: take(api?.renewEndpoint, 'headers'),
    renewEndpointBody: take(api?.renewEndpoint, 'body'),
  }
  const privateConfig: SourcePrivateConfig = {
    ...(holdsAny(mcpSecrets) && { mcp: mcpSecrets }),
    ...(holdsAny(apiSecrets) && { api: apiSecrets }),
  }
  return { publicConfig, privateConfig: holdsAny(privateConfig) ? privateConfig : null }
}

/** Whether a configuration may not be stored as it is. Arguments from before they were private stay where they are. */
export function holdsSecrets(config: FolderSourceConfig): boolean {
  const { mcp, api } = splitSourceConfigSecrets(config).privateConfig ?? {}
  return Boolean(api || mcp?.env || mcp?.headers)
}

/** A copy of the configuration with its private part back in place. What stands in the configuration itself wins. */
export function mergeSourceConfigSecrets(
  config: FolderSourceConfig,
  secrets?: SourcePrivateConfig | null,
): FolderSourceConfig {
  if (!secrets) return config
  const merged = structuredClone(config)
  const { mcp, api } = merged
  put(mcp, { args: secrets.mcp?.args, env: secrets.mcp?.env, headers: secrets.mcp?.headers })
  put(api, {
    defaultHeaders: secrets.api?.defaultHeaders,
    googleOAuthClientSecret: secrets.api?.googleOAuthClientSecret,
  })
  put(api?.oauth, { clientSecret: secrets.api?.oauthClientSecret })
  put(api?.testEndpoint, { headers: secrets.api?.testEndpointHeaders, body: secrets.api?.testEndpointBody })
  put(api?.renewEndpoint, { headers: secrets.api?.renewEndpointHeaders, body: secrets.api?.renewEndpointBody })
  return merged
}

/** Moves a field out of its block, unless it is empty. */
function take<Block extends object, Key extends keyof Block>(
  block: Block | undefined,
  key: Key,
): Block[Key] | undefined {
  const value = block?.[key]
  if (!block || !value || Object.keys(value).length === 0) return undefined
  delete block[key]
  return value
}

function put<Block extends object>(block: Block | undefined, values: Partial<Block>): void {
  if (!block) return
  // An empty list was emptied by the user. An empty text is a field that a page can't show.
  const isFree = (key: string) => (block[key as keyof Block] ?? '') === ''
  Object.assign(
    block,
    Object.fromEntries(Object.entries(values).filter(([key, value]) => value !== undefined && isFree(key))),
  )
}

const holdsAny = (block: object): boolean => Object.values(block).some(value => value !== undefined)
