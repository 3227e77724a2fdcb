import type { IncomingMessage, ServerResponse } from 'node:http'
import { Refusal } from './refusal'

const MOST_BODY_BYTES = 64 * 1024 * 1024

export async function readBody(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request) {
    size += chunk.length
    if (size > MOST_BODY_BYTES) throw new Refusal('请求内容过大。')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

export async function readJson(request: IncomingMessage): Promise<unknown> {
  const text = (await readBody(request)).toString('utf8')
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
