import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import { ErrorCode, isJSONRPCRequest } from '@modelcontextprotocol/sdk/types.js'

/** The library reads its own copy of a stream, and may be that far behind. */
const READ_OUT_MS = 250

const LONGEST_ANSWER = 8 * 1024 * 1024
/** Room for pictures. */
const LONGEST_RESULT = 64 * 1024 * 1024

/**
 * Breaks off an answer that has no end, before it fills the memory. On a stream over which the server speaks when it
 * likes, each event counts by itself.
 */
export async function fetchWithLimit(address: string | URL, init?: RequestInit): Promise<Response> {
  const response = await fetch(address, init)
  if (!response.body) return response
  const isListening = init?.method !== 'POST'
  const isCall = typeof init?.body === 'string' && init.body.includes('"method":"tools/call"')
  const limit = isCall || isListening ? LONGEST_RESULT : LONGEST_ANSWER
  let size = 0
  const counter = new TransformStream<Uint8Array, Uint8Array>({
    transform(piece, controller) {
      const endsEvent = isListening && /\n\r?\n/.test(Buffer.from(piece).toString('latin1'))
      size = endsEvent ? 0 : size + piece.length
      if (size > limit) controller.error(new Error('The answer is too long'))
      else controller.enqueue(piece)
    },
  })
  return new Response(response.body.pipeThrough(counter), response)
}

/** Streamable HTTP on which a request fails when its stream ends without the answer. The library would wait on. */
export function httpTransport(url: URL, headers?: Record<string, string>): Transport {
  const transport = new StreamableHTTPClientTransport(url, {
    requestInit: { headers },
    async fetch(address, init) {
      const response = await fetchWithLimit(address, init)
      const isStream = response.ok && response.headers.get('content-type')?.includes('text/event-stream')
      const request: unknown = isStream && typeof init?.body === 'string' && JSON.parse(init.body)
      if (isJSONRPCRequest(request)) {
        const error = { code: ErrorCode.ConnectionClosed, message: 'The connection to the server was lost' }
        // The client passes over a second answer to a request.
        const fail = () => transport.onmessage?.({ jsonrpc: '2.0', id: request.id, error })
        void endsResumable(response.clone()).then(isResumable => isResumable || setTimeout(fail, READ_OUT_MS).unref())
      }
      return response
    },
  })
  return transport
}

/** Waits for the end of a stream. The library takes up again one whose events have ids. */
async function endsResumable({ body }: Response): Promise<boolean> {
  let hasIds = false
  try {
    for await (const text of body?.pipeThrough(new TextDecoderStream()) ?? []) hasIds ||= /^id:/m.test(text)
  } catch {
    // A broken stream has ended too.
  }
  return hasIds
}
