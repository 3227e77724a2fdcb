import type { IncomingMessage, ServerResponse } from 'node:http'
import { Refusal } from './refusal'

const MOST_BODY_BYTES = 64 * 1024 * 1024

/** Nothing for a body that is too large. Its rest is read all the same: whoever is cut off while sending sees no answer. */
export async function readBody(request: IncomingMessage): Promise<Buffer | undefined> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request) {
    size += chunk.length
    if (size <= MOST_BODY_BYTES) chunks.push(chunk)
    else chunks.length = 0
  }
  return size <= MOST_BODY_BYTES ? Buffer.concat(chunks) : undefined
}

export async function readJson(request: IncomingMessage): Promise<unknown> {
  const body = await readBody(request)
  if (!body) throw new Refusal('请求内容过大。')
  const text = body.toString('utf8')
  try {
    return text ? JSON.parse(text) : {}
  } catch {
    throw new Refusal('请求内容不是有效的 JSON。')
  }
}

export function sendJson(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8', 'cache-control': 'no-store' })
  response.end(JSON.stringify(body))
}

/** A document of its own: nothing that it holds may run or reach the rest of this server. */
export const INERT_DOCUMENT = {
  'x-content-type-options': 'nosniff',
  'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox",
}
