import { errorText } from '../../../common/error-text'
import type { FolderSourceConfig, LoadedSource } from '../../../common/sources/source-types'
import type { InProcessServerConfig } from '../../../platform/agent-sdk/in-process-server'
import type { McpServerConfig } from '../../../platform/agent-sdk/types'
import { createLogger } from '../../logging/debug-logger'
import type { Summarize } from '../results/large-result-guard'
import { isSourceUsable } from '../source-kinds'
import {
  type ApiAuth,
  type ApiCredential,
  isMultiHeaderCredential,
  layHeaders,
  signedAddress,
  type TokenGetter,
} from './api-request'
import { type ApiConfig, createApiServer } from './api-tool'
import {
  normalizeMcpUrl,
  SERVER_BUILD_ERRORS,
  type SourceServerBuildResult,
  type SourceWithCredentials,
} from './server-entries'

const log = createLogger('SourceServerBuilder')

/** Decides for each source whether the agent gets a server for it, and with which authorisation. */
export class SourceServerBuilder {
  /** Never fails: a source that can't be built is missing from the result. */
  async buildAll(
    sources: SourceWithCredentials[],
    getTokenForSource?: (source: LoadedSource) => TokenGetter | undefined,
    sessionPath?: string,
    summarize?: Summarize,
  ): Promise<SourceServerBuildResult> {
    const result: SourceServerBuildResult = { mcpServers: {}, apiServers: {}, errors: [] }
    for (const { source, token, credential } of sources) {
      const { slug, type, mcp } = source.config
      if (!isSourceUsable(source)) continue
      try {
        if (type === 'mcp') {
          const server = this.buildMcpServer(source, token, credential)
          if (server) {
            result.mcpServers[slug] = server
            log.debug(`Built MCP server for ${slug}`)
          } else if (mcp?.transport !== 'stdio' && mcp?.authType !== 'none') {
            result.errors.push({ sourceSlug: slug, error: SERVER_BUILD_ERRORS.AUTH_REQUIRED })
            log.debug(`MCP server ${slug} needs auth`)
          }
        } else if (type === 'api') {
          const getToken = getTokenForSource?.(source)
          const server = await this.buildApiServer(source, credential, getToken, sessionPath, summarize)
          if (server) result.apiServers[slug] = server
        }
      } catch (error) {
        result.errors.push({ sourceSlug: slug, error: errorText(error) })
        log.debug(`Failed to build server for ${slug}: ${errorText(error)}`)
      }
    }
    return result
  }

  buildMcpServer(
    { config }: LoadedSource,
    token: string | null,
    credential: ApiCredential | null,
  ): McpServerConfig | null {
    const { slug, type, mcp, isAuthenticated } = config
    if (type !== 'mcp' || !mcp) return null
    if (mcp.transport === 'stdio') {
      if (mcp.command) return { type: 'stdio', command: mcp.command, args: mcp.args, env: mcp.env }
      log.debug(`Stdio source ${slug} missing command`)
      return null
    }
    if (!mcp.url) {
      log.debug(`HTTP/SSE source ${slug} missing URL`)
      return null
    }
    const secretHeaders = isMultiHeaderCredential(credential) ? credential : undefined
    const needsToken = mcp.authType !== 'none'
    if (needsToken && isAuthenticated && !token && !secretHeaders) {
      log.debug(`Source ${slug} needs re-authentication`)
      return null
    }
    const address = signedAddress(mcp.url)
    const headers = layHeaders(
      address.headers,
      mcp.headers ?? {},
      secretHeaders ?? {},
      needsToken && token ? { Authorization: `Bearer ${token}` } : {},
    )
    return {
      type: mcp.transport === 'sse' ? 'sse' : 'http',
      url: normalizeMcpUrl(address.url),
      ...(Object.keys(headers).length > 0 && { headers }),
    }
  }

  async buildApiServer(
    source: LoadedSource,
    credential: ApiCredential | null,
    getToken?: TokenGetter,
    sessionPath?: string,
    summarize?: Summarize,
  ): Promise<InProcessServerConfig | null> {
    const { slug, type, api } = source.config
    if (type !== 'api') return null
    if (!api) {
      log.debug(`API source ${slug} missing api config`)
      return null
    }
    const signsInWith = credentialFor(source.config, credential, getToken)
    if (signsInWith === null) {
      log.debug(`API source ${slug} needs credentials`)
      return null
    }
    return createApiServer(this.buildApiConfig(source), signsInWith, sessionPath, summarize)
  }

  buildApiConfig({ config, guide }: LoadedSource): ApiConfig {
    const { slug, api } = config
    const { url, headers } = signedAddress(api?.baseUrl ?? '')
    return {
      name: slug,
      baseUrl: url,
      documentation: guide?.raw ?? '',
      defaultHeaders: layHeaders(headers, api?.defaultHeaders ?? {}),
      auth: buildAuth(api),
    }
  }
}

let builder: SourceServerBuilder | undefined

export function getSourceServerBuilder(): SourceServerBuilder {
  builder ??= new SourceServerBuilder()
  return builder
}

/** Null when the API can't be called yet. */
function credentialFor(
  { provider, isAuthenticated, api }: FolderSourceConfig,
  credential: ApiCredential | null,
  getToken: TokenGetter | undefined,
): ApiCredential | TokenGetter | null {
  if (provider === 'google' || provider === 'slack' || api?.authType === 'oauth') {
    return isAuthenticated && getToken ? getToken : null
  }
  if (api?.authType === 'none') return ''
  return (api?.renewEndpoint && getToken) || credential || null
}

export function buildAuth(api: FolderSourceConfig['api']): ApiAuth {
  switch (api?.authType) {
    case 'bearer':
    case 'oauth':
      return { type: 'bearer', authScheme: api.authScheme ?? 'Bearer' }
    case 'header':
      return { type: 'header', headerName: api.headerName || 'x-api-key' }
    case 'query':
      return { type: 'query', queryParam: api.queryParam || 'api_key' }
    case 'basic':
      return { type: 'basic' }
    default:
      return { type: 'none' }
  }
}
