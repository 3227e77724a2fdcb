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

const HIDDEN_PASSWORD = ':******@'

const hidePassword = (address: string) => address.replace(/^([^/]*\/\/[^:/]*):.*@/s, `$1${HIDDEN_PASSWORD}`)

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

/** The proxy belongs to the computer, so whoever signs in sees its addresses, but not their passwords. */
export function getShownProxySettings(): NetworkProxySettings | undefined {
  const settings = getNetworkProxySettings()
  for (const [address] of ADDRESSES) if (settings?.[address]) settings[address] = hidePassword(settings[address])
  return settings
}

/** A hidden password stays with the address that it was typed for, and goes to no other. */
function withStoredPassword(text: string, address: (typeof ADDRESSES)[number][0]): string {
  const settings = getNetworkProxySettings()
  const candidates = [settings?.[address], settings?.httpProxy, settings?.httpsProxy]
  const stored = candidates.find(candidate => candidate && hidePassword(candidate) === text)
  if (!stored) throw new Error('代理地址已更改，请重新输入其中的密码')
  return stored
}

/** Blank addresses are dropped. Settings that are off and hold no address are removed. */
export function setNetworkProxySettings(settings: NetworkProxySettings): void {
  const normalized: NetworkProxySettings = { enabled: Boolean(settings.enabled) }
  for (const [address] of ADDRESSES) {
    const typed = textOrNull(settings[address])
    const text = typed?.includes(HIDDEN_PASSWORD) ? withStoredPassword(typed, address) : typed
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
