import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'

export interface ReceivedRequest {
  method: string | undefined
  url: string | undefined
  headers: IncomingHttpHeaders
  body: string
}

export interface Answer {
  status?: number
  body?: string
  /** Leaves the request open. */
  never?: boolean
}

/** A local server that keeps what it receives. The answer may be exchanged at any time. */
export async function startWebhookServer(answer: Answer = {}) {
  const requests: ReceivedRequest[] = []
  const server = createServer(async (request, response) => {
    requests.push({ method: request.method, url: request.url, headers: request.headers, body: await text(request) })
    if (!answer.never) response.writeHead(answer.status ?? 200).end(answer.body)
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, requests, answer }
}
