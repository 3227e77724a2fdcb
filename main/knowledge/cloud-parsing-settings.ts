import { isRecord } from '../../common/is-record'
import type { CloudParsingSettings, WorkspaceKnowledgeSettings } from '../../common/partners/profile'
import { mineruHosts } from '../config/endpoints'

/** The settings as they count, whatever a page or an earlier version stored. */
export function normalizeWorkspaceKnowledgeSettings(settings: unknown): WorkspaceKnowledgeSettings {
  const stored = isRecord(settings) && isRecord(settings.cloudParsing) ? settings.cloudParsing : {}
  // This provider is gone, and its address and token mean nothing to the others.
  const isRetired = stored.provider === 'internal'
  const text = (value: unknown) => (typeof value === 'string' && !isRetired ? value.trim() : '')
  return {
    cloudParsing: {
      enabled: stored.enabled === true && !isRetired,
      provider: stored.provider === 'document-ai' ? 'document-ai' : 'mineru',
      endpoint: text(stored.endpoint),
      accessToken: text(stored.accessToken),
    },
  }
}

/** Whether documents that only the precise parsing reads can be sent. */
export const hasMineruPreciseAccess = ({ enabled, provider, accessToken }: CloudParsingSettings): boolean =>
  enabled && provider === 'mineru' && accessToken.trim() !== ''

/** The address in its normal form. */
export function validateMineruApiEndpoint(endpoint: string): string {
  const url = URL.parse(endpoint.trim())
  if (url?.protocol !== 'https:') throw new Error('MinerU 服务地址仅支持官方 HTTPS 地址')
  if (!hostMatches(url, [mineruHosts().api])) throw new Error('MinerU 服务地址仅支持官方地址')
  return url.href
}

/** The same for an address that the service hands back for an upload or a download. */
export function validateMineruTransferUrl(address: string, refusal: string): string {
  const url = URL.parse(address.trim())
  if (url?.protocol !== 'https:' || !hostMatches(url, Object.values(mineruHosts()))) throw new Error(refusal)
  return url.href
}

const hostMatches = ({ hostname }: URL, hosts: readonly string[]): boolean =>
  hosts.some(host => host !== '' && (hostname === host || hostname.endsWith(`.${host}`)))
