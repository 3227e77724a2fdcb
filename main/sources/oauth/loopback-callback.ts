import { once } from 'node:events'
import { createServer, type Server } from 'node:http'
import { errorText } from '../../../common/error-text'
import { generateCallbackPage } from './callback-page'

const CALLBACK_TIMEOUT_MS = 5 * 60_000

interface LoopbackCallbackOptions<T> {
  /** Tried in this order until one is free. */
  ports: readonly number[]
  paths: readonly string[]
  /** Any web page can make the browser call here. Only a call that knows the state is the awaited one. */
  state: string
  /**
   * What the browser gets to see, and what its return means. An error ends the wait as failed, and a redirect sends the
   * browser out once more.
   */
  answer(query: URLSearchParams): { status: number; page: string; outcome: T | Error } | { redirect: string }
}

export interface LoopbackCallback<T> {
  port: number
  /** Settles with the first request on one of the paths that has the state, or fails after five minutes. */
  outcome: Promise<T>
  close(): void
}

/** Waits on this machine for the browser to come back from an authorization page. Null when every port is taken. */
export async function openLoopbackCallback<T>(
  options: LoopbackCallbackOptions<T>,
): Promise<LoopbackCallback<T> | null> {
  const server = createServer()
  const port = await listenOnFirstFree(server, options.ports)
  if (port === undefined) return null

  let close = (): void => {}
  const outcome = new Promise<T>((resolve, reject) => {
    const end = (result: T | Error) => {
      close()
      if (result instanceof Error) reject(result)
      else resolve(result)
    }
    const timer = setTimeout(() => end(new Error('OAuth timeout - no callback received')), CALLBACK_TIMEOUT_MS)
    close = () => {
      clearTimeout(timer)
      server.close()
    }
    server.on('error', error => end(new Error(`Callback server error: ${error.message}`)))
    server.on('request', (request, response) => {
      const reply = (status: number, body: string) =>
        response.writeHead(status, { 'Content-Type': 'text/html; charset=utf-8', Connection: 'close' }).end(body)
      try {
        // An address that cannot be read is nobody's return either.
        const address = `http://localhost${request.url}`
        const { pathname, searchParams } = new URL(URL.canParse(address) ? address : 'http://localhost')
        if (!options.paths.includes(pathname)) {
          reply(404, 'Not found')
          return
        }
        if (searchParams.get('state') !== options.state) {
          reply(400, generateCallbackPage('Security Error', false, 'State mismatch - possible CSRF attack.'))
          return
        }
        const answer = options.answer(searchParams)
        if ('redirect' in answer) {
          response.writeHead(302, { Location: answer.redirect, Connection: 'close' }).end()
          return
        }
        const { status, page, outcome } = answer
        reply(status, page)
        end(outcome)
      } catch (error) {
        reply(500, generateCallbackPage('Error', false, errorText(error) || 'Internal Server Error'))
        end(error instanceof Error ? error : new Error(errorText(error)))
      }
    })
  })
  // The browser may come back while the flow still does something else and hasn't begun to wait.
  outcome.catch(() => {})
  return { port, outcome, close }
}

/** Binding right away, in place of probing first, keeps other programs from taking the port in between. */
async function listenOnFirstFree(server: Server, ports: readonly number[]): Promise<number | undefined> {
  for (const port of ports) {
    try {
      server.listen(port, 'localhost')
      await once(server, 'listening')
      return port
    } catch (error) {
      if (!(error instanceof Error && 'code' in error && error.code === 'EADDRINUSE')) throw error
    }
  }
  return undefined
}
