import { PATIENT_LIMITS, waitForModels } from '../patient-fetch'
import { namesProxy } from '../proxy/proxy-choice'
import { createProxyDispatcher } from '../proxy/proxy-dispatcher'

/** Leads every request of this process through the proxy that the environment names, and lets models take their time. */
export async function prepareFetch(env: NodeJS.ProcessEnv, limits = PATIENT_LIMITS): Promise<void> {
  if (!namesProxy(env)) return waitForModels(limits)
  const { setGlobalDispatcher } = await import('undici')
  setGlobalDispatcher(await createProxyDispatcher(env, limits))
}
