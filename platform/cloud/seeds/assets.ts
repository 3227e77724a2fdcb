import { strToU8, zipSync } from 'fflate'
import { INERT_DOCUMENT } from '../http'

/** A file that comes with the cloud. */
export interface Asset {
  headers: Record<string, string | number>
  body: string | Buffer
}

export class Assets {
  private readonly byPath = new Map<string, Asset>()

  constructor(private readonly baseUrl: string) {}

  /** Answers the file's address. */
  add(
    path: string,
    contentType: string,
    body: string | Buffer,
    headers: Record<string, string> = INERT_DOCUMENT,
  ): string {
    const length = Buffer.byteLength(body)
    const all = { ...headers, 'content-type': contentType, 'content-length': length, 'cache-control': 'max-age=3600' }
    this.byPath.set(path, { headers: all, body })
    return this.baseUrl + path
  }

  get(path: string): Asset | undefined {
    return this.byPath.get(path)
  }
}

/** The same texts give the same bytes, whenever they are packed. */
export const packTexts = (files: Readonly<Record<string, string>>): Buffer =>
  Buffer.from(
    zipSync(Object.fromEntries(Object.entries(files).map(([path, text]) => [path, strToU8(text)])), {
      mtime: '2026-01-05 12:00:00',
    }),
  )
