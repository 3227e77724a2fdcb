import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { type Result, ResultSchema, type Tool } from '@modelcontextprotocol/sdk/types.js'

/** Tools may work for long: an API's answer is summarized by the model within the call. Progress starts it anew. */
const CALL_MS = 30 * 60_000

/** What the pool needs of a source's client, however it is connected. */
export interface ToolClient {
  /** Connects when needed. */
  listTools(): Promise<Tool[]>
  /** The server's result as it comes. */
  callTool(name: string, input: Record<string, unknown>, signal?: AbortSignal): Promise<Result>
  close(): Promise<void>
}

// The library's own `callTool` compiles every output schema, and refuses results that are slightly off but readable.

/** The signal tells the server to stop. */
export async function requestToolCall(
  client: Client,
  name: string,
  input: Record<string, unknown>,
  signal?: AbortSignal,
): Promise<Result> {
  signal?.throwIfAborted()
  // The library never lets go of a signal, and would cancel every finished call at the end of its turn.
  const call = new AbortController()
  const stop = () => call.abort(signal?.reason)
  signal?.addEventListener('abort', stop)
  try {
    return await client.request({ method: 'tools/call', params: { name, arguments: input } }, ResultSchema, {
      signal: call.signal,
      timeout: CALL_MS,
      resetTimeoutOnProgress: true,
      onprogress: () => {},
    })
  } finally {
    signal?.removeEventListener('abort', stop)
  }
}
