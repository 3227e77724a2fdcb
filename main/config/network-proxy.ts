import type { NetworkProxySettings } from '../../common/config/stored-config'
import { log } from '../logging/product-log'
import { textOrNull } from '../store/stored-values'
import { openText, sealText } from './credentials/sealed-text'
import { changeStoredConfig, loadStoredConfig } from './stored-config'

/** Each address with the variable that programs read it from; some know only the lower-case spelling. */
const ADDRESSES = [
  ['httpProxy', 'HTTP_PROXY'],
  ['httpsProxy', 'HTTPS_PROXY'],
  ['noProxy', 'NO_PROXY'],
] as const

export function getNetworkProxySettings(): NetworkProxySettings | undefined {
  const stored = loadStoredConfig()?.networkProxy
  if (!stored) return undefined
  const settings: NetworkProxySettings = { enabled: stored.enabled }
  for (const [address] of ADDRESSES) {
    const text = stored[address]
    try {
      if (text) settings[address] = openText(text)
    } catch (error) {
      log.warn('A proxy address was sealed on another machine and has to be entered again.', error)
    }
  }
  return settings
}

/** Blank addresses are dropped. Settings that are off and hold no address are removed. */
export function setNetworkProxySettings(settings: NetworkProxySettings): void {
  const normalized: NetworkProxySettings = { enabled: Boolean(settings.enabled) }
  for (const [address] of ADDRESSES) {
    const text = textOrNull(settings[address])
    // No program starts with this character in a variable.
    if (text?.includes('\0')) throw new Error('代理设置中含有无效的字符，请重新输入')
    // A password stands before the "@".
    if (text) normalized[address] = text.includes('@') ? sealText(text) : text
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
