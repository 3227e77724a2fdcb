/*
 * Hands out one-time upload addresses, takes the files sent to them, and serves those files again.
 * A pending upload lives only in memory, so a restart voids its address; a finished one has a file
 * in the folder and a row in the database. The row is what makes a file visible: reading and
 * address checks both look there and not on the disk.
 */
import { randomBytes } from 'node:crypto'
import { createReadStream, createWriteStream, mkdirSync } from 'node:fs'
import { rename, rm, stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { UploadAddress } from '../../common/cloud/files'
import { INERT_DOCUMENT, sendJson } from './http'
import type { Store } from './store'

const MOST_FILE_BYTES = 256 * 1024 * 1024
const UPLOAD_WITHIN_MS = 60 * 60_000

/** Uploaded files under random names. Whoever knows a name may read the file; an upload address takes one file. */
export class Files {
  private readonly folder: string
  /**
   * Keyed by name plus query string, exactly as the two reappear in the request, so a wrong ticket
   * simply finds nothing.
   */
  private readonly expected = new Map<string, { contentType: string; until: number }>()

  constructor(
    private readonly store: Store,
    dataFolder: string,
    private readonly baseUrl: string,
  ) {
    this.folder = join(dataFolder, 'files')
    mkdirSync(this.folder, { recursive: true, mode: 0o700 })
  }

  expectUpload(contentType: string, fileName: string): UploadAddress {
    // Expired entries are cleared only when a new address is asked for, which is why take checks
    // the time again.
    for (const [name, { until }] of this.expected) if (until < Date.now()) this.expected.delete(name)
    // Only a short, plain extension survives from the caller's file name: 'Photo.JPG' gives
    // '.jpg', while 'README' gives an empty string.
    const extension = /^\.\w{1,10}$/.exec(extname(fileName))?.[0].toLowerCase() ?? ''
    const name = randomBytes(16).toString('hex') + extension
    const ticket = randomBytes(16).toString('hex')
    this.expected.set(`${name}?ticket=${ticket}`, { contentType, until: Date.now() + UPLOAD_WITHIN_MS })
    const downloadUrl = `${this.baseUrl}/files/${name}`
    return { uploadUrl: `${downloadUrl}?ticket=${ticket}`, downloadUrl }
  }

  /** Whether the address is that of a file kept here. */
  holds(address: string): boolean {
    const name = new URL(address).pathname.replace('/files/', '')
    return address.startsWith(`${this.baseUrl}/`) && this.contentTypeOf(name) !== undefined
  }

  async serve(request: IncomingMessage, response: ServerResponse, { pathname, search }: URL): Promise<void> {
    const name = pathname.replace('/files/', '')
    if (request.method === 'PUT') return this.take(request, response, name, search)
    const contentType = this.contentTypeOf(name)
    if (!contentType) return sendJson(response, 404, { code: 'not_found', msg: '没有找到这个文件。' })
    const path = join(this.folder, name)
    // Runs before the headers go out, so a file missing from the disk fails while an error status
    // can still be sent.
    const { size } = await stat(path)
    // The long cache life, 365 days, relies on a name never getting new content once its upload
    // has succeeded.
    response.writeHead(200, {
      ...INERT_DOCUMENT,
      'content-type': contentType,
      'content-length': size,
      'cache-control': 'private, max-age=31536000, immutable',
    })
    if (request.method === 'HEAD') response.end()
    else await pipeline(createReadStream(path), response)
  }

  private async take(request: IncomingMessage, response: ServerResponse, name: string, search: string): Promise<void> {
    const upload = this.expected.get(name + search)
    if (!upload || upload.until < Date.now()) {
      return sendJson(response, 403, { code: 'refused', msg: '上传地址已失效，请重新上传。' })
    }
    // From here on nobody else may write under this name; a broken upload may be repeated.
    this.expected.delete(name + search)
    const path = join(this.folder, name)
    try {
      // Bytes go to a side file first and get the final name only when complete, so an aborted
      // upload never leaves half a file under that name.
      await pipeline(request, limited, createWriteStream(`${path}.part`, { mode: 0o600 }))
      await rename(`${path}.part`, path)
    } catch (error) {
      await rm(`${path}.part`, { force: true })
      // Puts back the same entry with its old deadline, so a retry gains no extra time.
      this.expected.set(name + search, upload)
      throw error
    }
    // Comes after the rename, since from this row on the name is served.
    this.store.prepare('INSERT INTO files VALUES (?, ?)').run(name, upload.contentType)
    sendJson(response, 200, { code: 'success', msg: '', result: null })
  }

  /** Only names from the database ever become paths. */
  private contentTypeOf(name: string): string | undefined {
    const sql = 'SELECT content_type AS contentType FROM files WHERE name = ?'
    return this.store.prepare<unknown[], { contentType: string }>(sql).get(name)?.contentType
  }
}

/**
 * Counts the bytes that really arrive instead of relying on a declared length. Exactly 268,435,456
 * bytes still pass; one more throws before that chunk is handed on, which fails the pipeline in
 * take and triggers its cleanup.
 */
async function* limited(chunks: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  let size = 0
  for await (const chunk of chunks) {
    size += chunk.length
    if (size > MOST_FILE_BYTES) throw new Error('The upload is too large.')
    yield chunk
  }
}
