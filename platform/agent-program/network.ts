import { namesProxy } from '../proxy/proxy-choice'
import { createProxyDispatcher } from '../proxy/proxy-dispatcher'

/** Leads every request of this program through the proxy that the environment names. */
export async function useProxySettings(env: NodeJS.ProcessEnv): Promise<void> {
  if (!namesProxy(env)) return
  const { setGlobalDispatcher } = await import('undici')
  setGlobalDispatcher(await createProxyDispatcher(env))
}
