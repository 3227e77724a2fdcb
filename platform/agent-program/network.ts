import { setting } from './environment'

/** Leads every request of this program through the proxy that the environment names. */
export async function useProxySettings(env: NodeJS.ProcessEnv): Promise<void> {
  const httpProxy = setting(env, 'http_proxy', 'HTTP_PROXY')
  const httpsProxy = setting(env, 'https_proxy', 'HTTPS_PROXY') ?? httpProxy
  if (!httpsProxy) return
  const { Agent, ProxyAgent, setGlobalDispatcher } = await import('undici')
  const forHttp = httpProxy ? new ProxyAgent(httpProxy) : undefined
  const forHttps = new ProxyAgent(httpsProxy)
  const exceptions = (setting(env, 'no_proxy', 'NO_PROXY') ?? '').split(/[\s,]+/).filter(Boolean)
  setGlobalDispatcher(
    new Agent().compose(dispatch => (options, handler) => {
      const url = new URL(String(options.origin))
      const proxy = url.protocol === 'https:' ? forHttps : forHttp
      return proxy && !goesDirect(url, exceptions) ? proxy.dispatch(options, handler) : dispatch(options, handler)
    }),
  )
}

const DEFAULT_PORTS: Record<string, string> = { 'http:': '80', 'https:': '443' }

/** No proxy reaches this machine's own addresses. The exceptions are hosts, domains or "*", perhaps with a port. */
export function goesDirect(url: URL, exceptions: readonly string[]): boolean {
  const host = url.hostname.toLowerCase().replace(/^\[|\]$/g, '')
  if (host === 'localhost' || host.endsWith('.localhost') || host === '::1' || /^127\./.test(host)) return true
  const port = url.port || DEFAULT_PORTS[url.protocol]
  return exceptions.some(exception => {
    const [, name = '', wantedPort] = /^(.*?)(?::(\d+))?$/.exec(exception.toLowerCase()) ?? []
    if (wantedPort && wantedPort !== port) return false
    const domain = name.replace(/^\*?\.?/, '')
    return name === '*' || host === domain || (domain !== '' && host.endsWith(`.${domain}`))
  })
}
