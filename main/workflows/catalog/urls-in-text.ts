// None of these can backtrack far, so a text of any length is read in one go.
const WITH_SCHEME = /https?:\/\/(?:[\w.%:@[\]-]+|[^\s，。；;、/?#]+)/
const BARE_HOST = /(?:(?!https?:\/\/)[a-z\d.-])+(?::\d+)?/
const PATH = /\/[^\s，。；;、]*|[?#][^\s，。；;、]+/y
const SCHEME = /^https?:\/\//i
const TOP_LEVEL_DOMAIN = /[a-z\d]\.[a-z]{2,}(?::\d+)?$/i

export const SPEAKS_OF_URLS = /url|link|链接|网址/i

/** The addresses in a text as they are written, each once. One with its scheme counts whatever its host. */
export function findUrls(text: string): string[] {
  const urls = new Set<string>()
  const beginning = new RegExp(`${WITH_SCHEME.source}|${BARE_HOST.source}`, 'gi')
  for (let match = beginning.exec(text); match; match = beginning.exec(text)) {
    const [start] = match
    if (!SCHEME.test(start) && !TOP_LEVEL_DOMAIN.test(withoutPunctuation(start))) continue
    PATH.lastIndex = beginning.lastIndex
    const path = PATH.exec(text)?.[0] ?? ''
    beginning.lastIndex += path.length
    urls.add(withoutPunctuation(start + path))
  }
  return [...urls]
}

/** What ends the sentence is no part of the address. */
function withoutPunctuation(url: string): string {
  let end = url.length
  while (end > 0 && '.,:'.includes(url.charAt(end - 1))) end--
  return url.slice(0, end)
}

/** The same, ready to be opened. */
export const extractUrls = (text: string): string[] => [
  ...new Set(findUrls(text).map(url => (SCHEME.test(url) ? url : `https://${url}`))),
]

export function reduceToHost(address: string): string {
  const [authority = ''] = address.trim().toLowerCase().replace(SCHEME, '').split(/[/?#]/, 1)
  const [host = ''] = authority.slice(authority.lastIndexOf('@') + 1).split(':', 1)
  return host.replace(/^www\./, '')
}

export const hostsInText = (text: string): string[] => [...new Set(findUrls(text).map(reduceToHost))]

export const isOnDomain = (hosts: readonly string[], domain: string): boolean =>
  domain !== '' && hosts.some(host => host === domain || host.endsWith(`.${domain}`))
