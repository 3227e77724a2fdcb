/*
 * Answers requests as the parsing service would, from a script that picks the answers and the
 * failures. The caller passes the returned fetch on, then looks into requests and uploads for what
 * was sent. Both APIs work in the same steps: create a task, put the file to the address received,
 * ask for the state, and load the result.
 */
import { zipOf } from '../testing'

export interface ParsingScript {
  origin?: string
  markdown?: string
  /** The one that the precise API accepts. */
  token?: string
  /** The light API finds too many pages. */
  pageLimit?: boolean
  refusal?: string
  /** "request": no answer comes. "task": it never ends. */
  silence?: 'request' | 'task'
  foreignAddress?: 'upload' | 'download' | 'redirect'
  swollenArchive?: boolean
}

/**
 * Only the path decides on an answer, so a request that does go to this host is served too, and
 * shows up in requests by its url.
 */
const FOREIGN = 'https://stranger.test'

/** Plays both APIs of the parsing service in the place of `fetch`, and is as strict about headers. */
export function scriptedParsingService(script: ParsingScript = {}) {
  const { origin = 'https://mineru.net', markdown = '扫描件里写着：保修期为三十六个月。', token = 'own-token' } = script
  const requests: { method: string; url: string; authorization: string | null }[] = []
  const uploads: Buffer[] = []
  const address = (use: ParsingScript['foreignAddress'], name: string) =>
    `${script.foreignAddress === use ? FOREIGN : origin}/files/${name}`
  const data = (value: object) => Response.json({ code: 0, data: value })
  // A refusal comes with status 200 and a code other than 0, so the status alone does not reveal
  // it. It concerns the creation of tasks only.
  const created = (value: object) => (script.refusal ? Response.json({ code: -1, msg: script.refusal }) : data(value))
  const state = script.silence === 'task' ? 'running' : 'done'

  async function answer(request: Request, signal?: AbortSignal | null): Promise<Response> {
    const { method, url, headers } = request
    const { pathname } = new URL(url)
    const authorization = headers.get('authorization')
    // Noted before any check, so requests that end in a 401 or a redirect are listed as well.
    requests.push({ method, url, authorization })
    if (script.silence === 'request') {
      // Settles only by the caller's abort, with its reason; without a signal it stays pending.
      return new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)))
    }
    if (script.foreignAddress === 'redirect') return Response.redirect(FOREIGN + pathname, 307)
    // Strict both ways: paths under /api/v4/ need the token, and the others, file addresses
    // included, must come without any authorization.
    if (authorization !== (pathname.startsWith('/api/v4/') ? `Bearer ${token}` : null)) {
      return new Response(null, { status: 401 })
    }
    switch (`${method} ${pathname}`) {
      case 'POST /api/v1/agent/parse/file':
        return created({ task_id: 'a/1', file_url: address('upload', 'upload') })
      // The task id holds a slash, so only a caller that encodes it gets here.
      case 'GET /api/v1/agent/parse/a%2F1':
        return script.pageLimit
          ? data({ state: 'failed', err_msg: 'file page count exceeds API limit (20 pages)' })
          : data({ state, markdown_url: address('download', 'full.md') })
      case 'POST /api/v4/file-urls/batch':
        return created({ batch_id: 'b1', file_urls: [address('upload', 'upload')] })
      case 'GET /api/v4/extract-results/batch/b1':
        return data({ extract_result: [{ state, full_zip_url: address('download', 'result.zip') }] })
      case 'PUT /files/upload':
        uploads.push(Buffer.from(await request.arrayBuffer()))
        // A string as body makes Request add a content type by itself and so leads to 403, while
        // plain bytes add none.
        return new Response(null, { status: headers.has('content-type') ? 403 : 200 })
      case 'GET /files/full.md':
        return new Response(markdown)
      case 'GET /files/result.zip': {
        // 17 MiB of zeros pack into a small archive, yet exceed the 16 MiB allowed for a text once
        // unpacked.
        const text = script.swollenArchive ? new Uint8Array(17 * 1024 * 1024) : markdown
        return new Response(Buffer.from(zipOf({ 'layout.json': '{}', 'result/full.md': text })))
      }
      default:
        return new Response(null, { status: 404 })
    }
  }

  // The request's own signal hears of no abort once the request is garbage.
  const send: typeof fetch = (url, request) => answer(new Request(url, request), request?.signal)
  return { fetch: send, requests, uploads }
}
