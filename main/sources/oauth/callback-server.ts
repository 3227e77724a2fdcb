import { generateCallbackPage } from './callback-page'
import { openLoopbackCallback } from './loopback-callback'

const START_PORT = 6477
const MAX_PORT_ATTEMPTS = 100
const DEFAULT_CALLBACK_PATHS = ['/callback', '/oauth/callback']

export interface CallbackServerOptions {
  /** What the authorization was started with. */
  state: string
  /** Offered by the success page. */
  deeplinkUrl?: string
  callbackPaths?: readonly string[]
  /** The only port to try. */
  port?: number
}

export interface CallbackResult {
  /** The last value counts when a name repeats. */
  query: Record<string, string>
}

export interface CallbackServerHandle {
  promise: Promise<CallbackResult>
  /** The base address, without a path. */
  url: string
  close(): void
}

/** Takes the first callback that has the state. */
export async function createCallbackServer(options: CallbackServerOptions): Promise<CallbackServerHandle> {
  const { state, deeplinkUrl, callbackPaths = DEFAULT_CALLBACK_PATHS, port } = options
  const ports = port ? [port] : Array.from({ length: MAX_PORT_ATTEMPTS }, (_, index) => START_PORT + index)
  const server = await openLoopbackCallback<CallbackResult>({
    ports,
    paths: callbackPaths,
    state,
    answer(parameters) {
      const query = Object.fromEntries(parameters)
      const isSuccess = Boolean(query.code) && !query.error
      const title = query.error ? 'Authorization Failed' : 'Authorization Complete'
      const detail = query.error_description || query.error
      const page = generateCallbackPage(title, isSuccess, detail, isSuccess ? deeplinkUrl : undefined)
      return { status: 200, page, outcome: { query } }
    },
  })
  if (!server) {
    const range = `${ports[0]}-${ports.at(-1)}`
    throw new Error(port ? `Port ${port} is already in use` : `No available port found in range ${range}`)
  }
  return { promise: server.outcome, url: `http://localhost:${server.port}`, close: server.close }
}
