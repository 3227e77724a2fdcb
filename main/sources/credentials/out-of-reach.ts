import type { LoadedSource } from '../../../common/sources/source-types'

/** Longer than the ten seconds after which `fetch` itself gives up connecting. */
const PROBE_MS = 15_000

/** There is no way to the source's server now. That says nothing about the sign-in. */
export class SourceOutOfReach extends Error {}

/** A silent server has been reached. */
export async function requireReachable({ config }: LoadedSource): Promise<void> {
  const address = config.mcp?.url ?? config.api?.baseUrl
  if (!address) return
  try {
    await fetch(address, { method: 'HEAD', redirect: 'manual', signal: AbortSignal.timeout(PROBE_MS) })
  } catch (cause) {
    if (cause instanceof TypeError) throw new SourceOutOfReach('The server cannot be reached', { cause })
  }
}
