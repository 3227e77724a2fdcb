import { waitForModels } from '../patient-fetch'
import { namesProxy } from '../proxy/proxy-choice'
import { createProxyDispatcher } from '../proxy/proxy-dispatcher'

/** Leads every request of this program through the proxy that the environment names, and lets models take their time. */
export async function prepareFetch(env: NodeJS.ProcessEnv): Promise<void> {
  if (!namesProxy(env)) return waitForModels()
  const { setGlobalDispatcher } = await import('undici')
  setGlobalDispatcher(await createProxyDispatcher(env))
}
