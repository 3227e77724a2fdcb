import { openAsBlob } from 'node:fs'
import { isRecord } from '../../common/is-record'
import { textOrNull } from '../store/stored-values'
import { validateMineruApiEndpoint, validateMineruTransferUrl } from './cloud-parsing-settings'

const REQUEST_TIMEOUT_MS = 30_000
const TRANSFER_TIMEOUT_MS = 10 * 60_000
const MAX_REDIRECTS = 5
const MAX_ANSWER_BYTES = 1024 * 1024
const REDIRECTS = [301, 302, 303, 307, 308]

export type Answer = Record<string, unknown>

export const textOf = (value: unknown): string => textOrNull(value) ?? ''

interface Exchange {
  url: string
  request?: Pick<RequestInit, 'method' | 'headers' | 'body'>
  /** Gives an address that may be asked, or fails. */
  check(url: string): string
  timeoutMs: number
  /** What an answer without success means. */
  failure: string
  maxBytes: number
  take(piece: Uint8Array): unknown
}

/** Talks to the parsing service and to nobody else, and never waits for ever. */
export class ParsingRequests {
  constructor(
    private readonly send: typeof fetch,
    readonly signal: AbortSignal | undefined,
  ) {}

  /** The "data" of an answer that the service calls a success. */
  async ask(url: string, request: Exchange['request'], failure: string, refusal = failure): Promise<Answer> {
    const pieces: Uint8Array[] = []
    await this.exchange({
      url,
      request,
      failure,
      check: validateMineruApiEndpoint,
      timeoutMs: REQUEST_TIMEOUT_MS,
      maxBytes: MAX_ANSWER_BYTES,
      take: piece => pieces.push(piece),
    })
    const answer: unknown = JSON.parse(Buffer.concat(pieces).toString())
    const { code = 0, msg, data }: Answer = isRecord(answer) ? answer : {}
    if (code !== 0 && code !== '0') throw new Error(textOf(msg) || refusal)
    return isRecord(data) ? data : {}
  }

  /** The address is signed for a request without a Content-Type, and `fetch` adds none for a blob without a type. */
  async upload(url: string, path: string): Promise<void> {
    await this.exchange({
      url,
      request: { method: 'PUT', body: await openAsBlob(path) },
      failure: 'MinerU 文件上传失败',
      check: address => validateMineruTransferUrl(address, 'MinerU 上传地址未通过安全校验'),
      timeoutMs: TRANSFER_TIMEOUT_MS,
      maxBytes: MAX_ANSWER_BYTES,
      take: () => {},
    })
  }

  download(url: string, foreignAddress: string, maxBytes: number, take: Exchange['take']): Promise<void> {
    const check = (address: string) => validateMineruTransferUrl(address, foreignAddress)
    return this.exchange({ url, failure: 'MinerU 正文下载失败', check, timeoutMs: TRANSFER_TIMEOUT_MS, maxBytes, take })
  }

  private async exchange(exchange: Exchange): Promise<void> {
    const stop = new AbortController()
    const timer = setTimeout(() => stop.abort(new Error('MinerU 请求超时')), exchange.timeoutMs)
    const signal = AbortSignal.any([stop.signal, ...(this.signal ? [this.signal] : [])])
    try {
      const response = await this.follow(exchange, signal)
      if (!response.ok) throw new Error(exchange.failure)
      let size = 0
      for await (const piece of response.body ?? []) {
        size += piece.length
        if (size > exchange.maxBytes) throw new Error('MinerU 返回的内容超过大小限制')
        await exchange.take(piece)
      }
    } finally {
      clearTimeout(timer)
      // Ends the answers that were not read.
      stop.abort()
    }
  }

  /** By hand, so that a redirect can't lead a document or the token to a foreign host. */
  private async follow({ url, request, check, failure }: Exchange, signal: AbortSignal): Promise<Response> {
    for (let count = 0; count <= MAX_REDIRECTS; count++) {
      const response = await this.send(check(url), { ...request, signal, redirect: 'manual' })
      const location = REDIRECTS.includes(response.status) && response.headers.get('location')
      if (!location) return response
      url = URL.parse(location, url)?.href ?? ''
      if (response.status === 303) request = { headers: request?.headers }
    }
    throw new Error(failure)
  }
}
