import { networkInterfaces } from 'node:os'

type Interfaces = ReturnType<typeof networkInterfaces>

const USUAL_PREFIXES: Partial<Record<NodeJS.Platform, string>> = { darwin: 'en', win32: '' }

/** This machine's IPv4 address in its network, preferably that of a cable or the built-in wireless; else empty. */
export function getLocalAddress(
  platform: NodeJS.Platform = process.platform,
  interfaces: Interfaces = networkInterfaces(),
): string {
  const prefix = USUAL_PREFIXES[platform] ?? 'eth'
  const usualNames = prefix ? [prefix, ...Array.from({ length: 8 }, (_, index) => prefix + index)] : []
  const addressesOf = (names: string[]) =>
    names.flatMap(name => interfaces[name] ?? []).flatMap(({ family, address }) => (family === 'IPv4' ? address : []))
  const others = addressesOf(Object.keys(interfaces)).filter(address => !address.startsWith('127.'))
  return addressesOf(usualNames)[0] ?? others[0] ?? ''
}
