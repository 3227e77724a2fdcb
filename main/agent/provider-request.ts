import type { EnvHttpProxyAgent } from 'undici'
import { getProxyEnvVars } from '../config/network-proxy'

export interface ProviderReply {
  ok: boolean
  status: number
  statusText: string
  body: string
}

interface ProviderRequest {
  method: 'HEAD' | 'GET' | 'POST'
  headers?: Record<string, string>
  body?: string
  /** In milliseconds, for the whole request. */
  timeout: number
}

/** Asks the model's provider from this process, on the agent program's way: through the proxy of the settings. */
export async function requestProvider(url: string, { timeout, ...init }: ProviderRequest): Promise<ProviderReply> {
  // Its many files would be felt at each start.
  const { EnvHttpProxyAgent, fetch } = await import('undici')
  const dispatcher = new EnvHttpProxyAgent(proxySettings())
  try {
    const reply = await fetch(url, { ...init, dispatcher, signal: AbortSignal.timeout(timeout) })
    return { ok: reply.ok, status: reply.status, statusText: reply.statusText, body: await reply.text() }
  } finally {
    void dispatcher.destroy()
  }
}

/** Addresses of this machine never go through a proxy. */
function proxySettings(): EnvHttpProxyAgent.Options {
  const { HTTP_PROXY: httpProxy, HTTPS_PROXY: httpsProxy, NO_PROXY } = getProxyEnvVars()
  const exceptions = NO_PROXY ?? process.env.NO_PROXY ?? process.env.no_proxy ?? ''
  return { httpProxy, httpsProxy, noProxy: `${exceptions},localhost,127.0.0.1,::1` }
}
