const variable = (env: NodeJS.ProcessEnv, name: string): string | undefined =>
  env[name.toLowerCase()]?.trim() || env[name]?.trim() || undefined

export const namesProxy = (env: NodeJS.ProcessEnv): boolean =>
  Boolean(variable(env, 'HTTPS_PROXY') ?? variable(env, 'HTTP_PROXY'))

/** The proxy that these variables name for an address. The one for http serves https too. */
export function proxyFor(url: URL, env: NodeJS.ProcessEnv): string | undefined {
  const exceptions = (variable(env, 'NO_PROXY') ?? '').split(/[\s,]+/).filter(Boolean)
  if (goesDirect(url, exceptions)) return undefined
  return (url.protocol === 'https:' && variable(env, 'HTTPS_PROXY')) || variable(env, 'HTTP_PROXY')
}

export const portOf = (url: URL): string => url.port || (url.protocol === 'https:' ? '443' : '80')

/** No proxy reaches this machine's own addresses. The exceptions are hosts, domains or "*", perhaps with a port. */
export function goesDirect(url: URL, exceptions: readonly string[]): boolean {
  const host = url.hostname.toLowerCase().replace(/^\[|\]$/g, '')
  if (host === 'localhost' || host.endsWith('.localhost') || host === '::1' || /^127\.[\d.]+$/.test(host)) return true
  return exceptions.some(exception => {
    const [, name = '', wantedPort] = /^(.*?)(?::(\d+))?$/.exec(exception.toLowerCase()) ?? []
    if (wantedPort && wantedPort !== portOf(url)) return false
    const domain = name.replace(/^\*?\.?/, '')
    return name === '*' || host === domain || (domain !== '' && host.endsWith(`.${domain}`))
  })
}
