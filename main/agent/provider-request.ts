import { createProxyDispatcher } from '../../platform/proxy/proxy-dispatcher'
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
  const { fetch } = await import('undici')
  const dispatcher = await createProxyDispatcher({ ...process.env, ...getProxyEnvVars() })
  try {
    const reply = await fetch(url, { ...init, dispatcher, signal: AbortSignal.timeout(timeout) })
    return { ok: reply.ok, status: reply.status, statusText: reply.statusText, body: await reply.text() }
  } finally {
    void dispatcher.destroy()
  }
}
