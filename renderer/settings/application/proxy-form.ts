/*
 * Converts between stored proxy settings, where texts may be absent, and the form, where each text
 * is a string, and compares and checks what was typed.
 */
import type { NetworkProxySettings } from '../../../common/config/stored-config'

/** The texts as they were typed. */
export type ProxyFormState = Required<NetworkProxySettings>

export const EMPTY_PROXY_FORM: ProxyFormState = { enabled: false, httpProxy: '', httpsProxy: '', noProxy: '' }

/**
 * Saving and comparing both go through this list; a text missing here would be neither stored nor
 * noticed as a change.
 */
const TEXTS = ['httpProxy', 'httpsProxy', 'noProxy'] as const
/**
 * With the colon, as URL.protocol gives it.
 */
const SCHEMES = ['http:', 'https:', 'socks4:', 'socks5:']

export const toProxyFormState = (settings?: NetworkProxySettings | null): ProxyFormState => ({
  ...EMPTY_PROXY_FORM,
  ...settings,
})

/**
 * Trims the texts and leaves out blank ones: a noProxy of ' localhost ' is stored as 'localhost',
 * one of '  ' not at all.
 */
export function toNetworkProxySettings(form: ProxyFormState): NetworkProxySettings {
  const settings: NetworkProxySettings = { enabled: form.enabled }
  for (const name of TEXTS) if (form[name].trim()) settings[name] = form[name].trim()
  return settings
}

export const isSameProxyForm = (one: ProxyFormState, other: ProxyFormState): boolean =>
  one.enabled === other.enabled && TEXTS.every(name => one[name] === other[name])

export function validateProxyUrl(text: string): 'proxyErrorFormat' | 'proxyErrorProtocol' | undefined {
  const address = text.trim()
  // An empty address is valid and means that none is set.
  if (!address) return undefined
  // Must come first, since the URL constructor throws on such text. "localhost" fails here, while
  // "localhost:8080" parses with "localhost:" as its scheme and is refused for its protocol.
  if (!URL.canParse(address)) return 'proxyErrorFormat'
  const { protocol, hostname } = new URL(address)
  if (!SCHEMES.includes(protocol)) return 'proxyErrorProtocol'
  // The parser asks a host only of the schemes that it knows: "socks5:1080" passes it.
  return hostname ? undefined : 'proxyErrorFormat'
}
