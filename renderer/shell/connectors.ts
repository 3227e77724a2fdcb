import type { CliConnectorView } from '../../common/partners/cli-connector'
import type { LoadedSource } from '../../common/sources/source-types'
import { pageGlobals } from './bridge/bridge'

/** Marks the product's own connector, which the signed-in account authorises. */
export const TOKEN_EXCHANGE_CONNECTOR_PROVIDER = 'tml-korvane'

/** How a user opens a connector: not at all, by signing in, or with a key. */
export type ConnectorAuthKind = 'none' | 'oauth' | 'credential'

export function getConnectorAuthKind({ config }: Pick<LoadedSource, 'config'>): ConnectorAuthKind {
  const authType = config.mcp?.authType || config.api?.authType || 'none'
  const isLocalProgram = config.type === 'mcp' && config.mcp?.transport === 'stdio'
  if (authType === 'none' || isLocalProgram) return 'none'
  return authType === 'oauth' ? 'oauth' : 'credential'
}

export const isTokenExchangeConnector = (source: Pick<LoadedSource, 'config'> | null | undefined): boolean =>
  source?.config.type === 'mcp' && source.config.provider === TOKEN_EXCHANGE_CONNECTOR_PROVIDER

/** Whether the partner can use the connector now. */
export function isConnectorConnected(source: Pick<LoadedSource, 'config' | 'credentialStatus'>): boolean {
  const { config, credentialStatus } = source
  if (!config.enabled || config.connectionStatus === 'failed') return false
  // An expired token of this connector is renewed without the user.
  if (isTokenExchangeConnector(source) && credentialStatus) return /^(present|expired)$/.test(credentialStatus)
  const needsNobody = !isTokenExchangeConnector(source) && getConnectorAuthKind(source) === 'none'
  return needsNobody || config.isAuthenticated === true
}

/** Why the partner could not use a source when it last tried. */
export function getConnectorFault({ config }: Pick<LoadedSource, 'config'>): string | undefined {
  const { connectionStatus, connectionError } = config
  if (!connectionError || connectionStatus === 'connected') return undefined
  // The reason of a lost sign-in is meant for the log.
  return connectionStatus === 'needs_auth' ? '需要重新授权' : `上次连接失败：${connectionError}`
}

export function getConnectorDescription({ config, guide }: Pick<LoadedSource, 'config' | 'guide'>): string {
  const own = config.tagline?.trim() || guide?.scope?.trim()
  if (own) return own
  return config.type === 'mcp' ? '让数字伙伴调用这个连接器提供的能力。' : '让数字伙伴读取和处理这个外部服务中的数据。'
}

/** One that is on can always be switched off. */
export const canToggleCliConnector = ({ enabled, authenticated, skillInstalled }: CliConnectorView): boolean =>
  enabled || (authenticated && skillInstalled)

export function getCliConnectorStatusLabel(connector: CliConnectorView): string {
  const { status, authenticated, skillInstalled, enabled } = connector
  if (status === 'failed') return '状态检查失败'
  if (!authenticated) return enabled ? '已开启，需授权' : '尚未授权'
  if (!skillInstalled) return '已授权，待启用'
  return enabled ? '已开启' : '已关闭'
}

/** Gives a connector to a partner, or takes it away. */
export async function setConnectorEnabledForWorkspace(
  wkpCode: string,
  sourceSlug: string,
  enabled: boolean,
): Promise<void> {
  const { workspaceSessionApi } = pageGlobals()
  if (!workspaceSessionApi) throw new Error('当前无法更新连接器设置')
  await workspaceSessionApi[enabled ? 'addEnabledSource' : 'removeEnabledSource'](wkpCode, sourceSlug)
}

export const enableConnectorForWorkspace = (wkpCode: string, sourceSlug: string) =>
  setConnectorEnabledForWorkspace(wkpCode, sourceSlug, true)
