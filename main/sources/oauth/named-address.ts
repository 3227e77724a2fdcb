import { BlockList, isIP } from 'node:net'

const ownMachine = new BlockList()
ownMachine.addSubnet('0.0.0.0', 8)
ownMachine.addSubnet('127.0.0.0', 8)
ownMachine.addSubnet('::', 127, 'ipv6')

const localNetwork = new BlockList()
localNetwork.addSubnet('10.0.0.0', 8)
localNetwork.addSubnet('172.16.0.0', 12)
localNetwork.addSubnet('192.168.0.0', 16)
localNetwork.addSubnet('169.254.0.0', 16)
localNetwork.addSubnet('fc00::', 7, 'ipv6')
localNetwork.addSubnet('fe80::', 10, 'ipv6')

/** Names that only a local network knows. */
const LOCAL_NAME = /^[^.:]+$|\.(?:local|lan|internal)$/

type Place = 'own machine' | 'local network' | 'internet'

/** Host names are not resolved: the certificate that HTTPS demands keeps a false one out of the local network. */
function placeOf(hostname: string): Place {
  const host = hostname.replace(/^\[|\]$|\.$/g, '')
  if (/^(?:.+\.)?localhost$/.test(host)) return 'own machine'
  const family = isIP(host) === 6 ? 'ipv6' : 'ipv4'
  if (isIP(host) === 0) return LOCAL_NAME.test(host) ? 'local network' : 'internet'
  if (ownMachine.check(host, family)) return 'own machine'
  return localNetwork.check(host, family) ? 'local network' : 'internet'
}

/**
 * Whether an address that a remote server named may be used. It must not lead into the user's own network, unless the
 * address that the user typed lies there itself. Secrets go to other hosts on the internet over HTTPS alone.
 */
export function isUrlSafeToFetch(
  url: string,
  typedUrl?: string,
  carriesSecrets = true,
): { safe: true } | { safe: false; reason: string } {
  const unsafe = (reason: string) => ({ safe: false, reason }) as const
  if (!URL.canParse(url)) return unsafe('Invalid URL')
  const { protocol, hostname } = new URL(url)
  if (!/^https?:$/.test(protocol)) return unsafe('URL must use HTTPS')
  const place = placeOf(hostname)
  const typed = typedUrl !== undefined && URL.canParse(typedUrl) ? new URL(typedUrl) : undefined
  const typedPlace = typed ? placeOf(typed.hostname) : 'internet'
  if (place !== 'internet' && (typedPlace === place || typedPlace === 'own machine')) return { safe: true }
  // The user has chosen to speak with that host in the clear.
  const isInClear = typed?.protocol === 'http:'
  if (isInClear && (typed.hostname === hostname || (!carriesSecrets && place === 'internet'))) return { safe: true }
  if (protocol !== 'https:') return unsafe('URL must use HTTPS')
  if (place === 'own machine') return unsafe('Localhost not allowed')
  // A company's login server may have a local name, which its certificate vouches for.
  const isPrivateNumber = place === 'local network' && !LOCAL_NAME.test(hostname)
  return isPrivateNumber ? unsafe('Private IP range not allowed') : { safe: true }
}

export class UnsafeAddress extends Error {}

export function requireSafe(url: string, what: string, typedUrl: string, carriesSecrets = true): void {
  const verdict = isUrlSafeToFetch(url, typedUrl, carriesSecrets)
  if (!verdict.safe) throw new UnsafeAddress(`Unsafe ${what} rejected: ${verdict.reason}`)
}
