import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import { ErrorCode, isJSONRPCRequest } from '@modelcontextprotocol/sdk/types.js'

/** The library reads its own copy of a stream, and may be that far behind. */
const READ_OUT_MS = 250

/** Streamable HTTP on which a request fails when its stream ends without the answer. The library would wait on. */
export function httpTransport(url: URL, headers?: Record<string, string>): Transport {
  const transport = new StreamableHTTPClientTransport(url, {
    requestInit: { headers },
    async fetch(address, init) {
      const response = await fetch(address, init)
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
