import type { NetworkProxySettings } from '../../common/config/stored-config'
import { textOrNull } from '../store/stored-values'
import { changeStoredConfig, loadStoredConfig } from './stored-config'

/** Each address with the variable that programs read it from; some know only the lower-case spelling. */
const ADDRESSES = [
  ['httpProxy', 'HTTP_PROXY'],
  ['httpsProxy', 'HTTPS_PROXY'],
  ['noProxy', 'NO_PROXY'],
] as const

export const getNetworkProxySettings = (): NetworkProxySettings | undefined => loadStoredConfig()?.networkProxy

/** Blank addresses are dropped. Settings that are off and hold no address are removed. */
export function setNetworkProxySettings(settings: NetworkProxySettings): void {
  const normalized: NetworkProxySettings = { enabled: Boolean(settings.enabled) }
  for (const [address] of ADDRESSES) {
    const text = textOrNull(settings[address])
    if (text) normalized[address] = text
  }
  const isEmpty = !normalized.enabled && Object.keys(normalized).length === 1
  changeStoredConfig(config => {
    if (isEmpty) delete config.networkProxy
    else config.networkProxy = normalized
  })
}

/** The variables that lead a child process through the proxy. */
export function getProxyEnvVars(): Record<string, string> {
  const settings = getNetworkProxySettings()
  const variables: Record<string, string> = {}
  if (!settings?.enabled) return variables
  for (const [address, name] of ADDRESSES) {
    const value = settings[address]
    if (value) Object.assign(variables, { [name]: value, [name.toLowerCase()]: value })
  }
  return variables
}
