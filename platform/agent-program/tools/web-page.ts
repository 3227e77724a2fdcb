/*
 * Fetches a page over http or https and returns its text, following redirects by hand so that it
 * can stop where they leave the site. Each round of the loop sends one request, then reads the
 * body, reports the new site or goes on to the next address. HTML becomes Markdown, other textual
 * types stay as they are, and the rest is refused by its content type. One time limit spans all
 * rounds and the reading of the body.
 */
import { htmlToMarkdown } from '../../html-to-markdown'

const LONGEST_WAIT_MS = 30_000
const LARGEST_PAGE_BYTES = 5 * 1024 * 1024
const MOST_REDIRECTS = 10

export type WebPage = { text: string } | { movedTo: string }

/** The text of a web page. An address that leads to another site is told instead of followed. */
export async function readWebPage(address: string, signal: AbortSignal): Promise<WebPage> {
  let url = webAddress(address)
  const limit = AbortSignal.timeout(LONGEST_WAIT_MS)
  try {
    // Allows eleven requests: the first one and ten redirects.
    for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
      const reply = await fetch(url, {
        redirect: 'manual',
        signal: AbortSignal.any([signal, limit]),
        headers: { accept: 'text/markdown, text/html;q=0.9, text/*;q=0.8, application/json;q=0.8, */*;q=0.1' },
      })
      const target = reply.status >= 300 && reply.status < 400 ? reply.headers.get('location') : null
      // Awaited here so that a timeout while the body is read still reaches the catch below. A
      // redirect without a location also lands here and fails by its status.
      if (!target) return { text: await textOf(reply, url) }
      await reply.body?.cancel()
      // A location may be relative: `/page` is resolved against the address that sent it.
      const next = new URL(target, url)
      if (siteOf(next) !== siteOf(url)) return { movedTo: next.href }
      url = next
    }
  } catch (error) {
    if (limit.aborted) throw new Error(`${url.host} did not answer within ${LONGEST_WAIT_MS / 1000} s.`)
    // The reason of a failed connection is hidden one level below.
    const { cause } = error as Error
    if (cause instanceof Error) throw new Error(`${url.host} could not be reached: ${cause.message}`)
    throw error
  }
  throw new Error(`${address} redirects in a circle.`)
}

function webAddress(address: string): URL {
  const text = /^[a-z][a-z\d+.-]*:\/\//i.test(address) ? address : `https://${address}`
  if (!URL.canParse(text)) throw new Error(`${address} is no web address.`)
  const url = new URL(text)
  if (url.protocol !== 'http:' && url.protocol !== 'https:')
    throw new Error('Only http and https addresses can be read.')
  return url
}

function siteOf({ hostname, port }: URL): string {
  return `${hostname.replace(/^www\./, '')}:${port}`
}

async function textOf(reply: Response, url: URL): Promise<string> {
  if (!reply.ok) {
    await reply.body?.cancel()
    throw new Error(`${url.href} answered with status ${reply.status} ${reply.statusText}`.trim())
  }
  const type = (reply.headers.get('content-type') ?? 'text/html').toLowerCase()
  if (!/^text\/|json|xml|javascript|yaml/.test(type)) {
    await reply.body?.cancel()
    throw new Error(`${url.href} is no text but ${type}. Download it with a command to work with it.`)
  }
  const bytes = await readUpTo(reply, LARGEST_PAGE_BYTES)
  const text = decode(bytes, type)
  return /html/.test(type) ? htmlToMarkdown(text) : text
}

async function readUpTo(reply: Response, most: number): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  let size = 0
  // Leaving the loop cancels the download.
  for await (const chunk of reply.body ?? []) {
    chunks.push(chunk)
    size += chunk.length
    if (size > most) break
  }
  // The last chunk may overshoot the limit, so the surplus is cut off.
  return Buffer.concat(chunks).subarray(0, most)
}

function decode(bytes: Buffer, type: string): string {
  const named = /charset=["']?([\w-]+)/i
  // The header wins over the page's own declaration. Latin-1 gives every byte a character, so an
  // ASCII declaration can be found before the charset is known.
  const charset = named.exec(type)?.[1] ?? named.exec(bytes.toString('latin1', 0, 4096))?.[1] ?? 'utf-8'
  try {
    return new TextDecoder(charset).decode(bytes)
  } catch {
    // A name that nobody knows.
    return bytes.toString('utf8')
  }
}
