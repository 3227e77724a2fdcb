import type { Agent, buildConnector } from 'undici'
import { PATIENT_LIMITS } from '../patient-fetch'
import { openConnection } from './open-connection'
import { portOf, proxyFor } from './proxy-choice'

/** Leads the requests of `fetch` through the proxies that these variables name. */
export async function createProxyDispatcher(env: NodeJS.ProcessEnv, limits = PATIENT_LIMITS): Promise<Agent> {
  // Its many files would be felt at each start.
  const undici = await import('undici')
  const ownConnector = undici.buildConnector({})
  const connect: buildConnector.connector = (options, done) => {
    const url = new URL(`${options.protocol}//${options.host}`)
    const proxy = proxyFor(url, env)
    if (!proxy) return ownConnector(options, done)
    openConnection(options.hostname, Number(portOf(url)), proxy).then(
      socket =>
        url.protocol === 'https:' ? ownConnector({ ...options, httpSocket: socket }, done) : done(null, socket),
      error => done(error, null),
    )
  }
  return new undici.Agent({ connect, ...limits })
}
