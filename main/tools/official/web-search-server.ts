import { OFFICIAL_WEB_SEARCH_SERVER_KEY } from '../../../common/official-tools'
import type { RemoteServerConfig } from '../../../platform/agent-sdk/types'
import { environmentWithSecrets } from '../../../platform/own-secrets'
import { firstSetting } from './hosted-services'

/**
 * The hosted web search, for the `mcpServers` of a turn. Reads the environment anew at each call.
 * Without an address there is no entry: one that can't be reached could fail the turn.
 */
export function getOfficialSearchMcpServers(
  environment = environmentWithSecrets(),
): Record<string, RemoteServerConfig> {
  const url = firstSetting(environment, 'DASHSCOPE_WEB_SEARCH_MCP_URL')
  if (!url) return {}
  const headers = { Authorization: `Bearer ${resolveDashScopeApiKey(environment)}` }
  return { [OFFICIAL_WEB_SEARCH_SERVER_KEY]: { type: 'http', url, headers } }
}

export const isOfficialSearchInstalled = (): boolean => Object.keys(getOfficialSearchMcpServers()).length > 0

const resolveDashScopeApiKey = (environment: NodeJS.ProcessEnv): string =>
  firstSetting(environment, 'DASHSCOPE_API_KEY', 'DRELLIS_WEB_SEARCH_API_KEY', 'DEFAULT_DASHSCOPE_API_KEY')
