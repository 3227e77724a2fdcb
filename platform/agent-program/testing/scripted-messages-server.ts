import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { setTimeout as pause } from 'node:timers/promises'
import { refusalOf } from './request-rules'
import {
  composeAnswer,
  errorBody,
  type ScriptedAnswer,
  type ScriptedFailure,
  type ScriptedReply,
} from './scripted-reply'
import { ScriptedRequest } from './scripted-request'

export type { ScriptedAnswer, ScriptedFailure, ScriptedReply, ScriptedRequest }

type Reply = ScriptedReply | ((request: ScriptedRequest) => ScriptedReply | Promise<ScriptedReply>)

export interface ScriptedMessagesServer {
  /** For `ANTHROPIC_BASE_URL`. */
  readonly url: string
  /** Every request so far, oldest first. */
  readonly requests: readonly ScriptedRequest[]
  /** Why requests were refused that the public API would refuse too. They take no reply from the script. */
  readonly refusals: readonly string[]
  /** Adds to the end of the script. */
  reply(...replies: Reply[]): void
  /** The request with this number, counted from 1, as soon as it arrives. */
  request(number: number): Promise<ScriptedRequest>
  close(): Promise<void>
}

/**
 * A Messages API on the loopback address that plays a script, one reply a request:
 *
 *     const model = await startScriptedMessagesServer(
 *       { text: 'Let me look.', tools: [{ name: 'Read', input: { file_path: '/tmp/a' } }] },
 *       'The file is empty.',
 *       { status: 529, error: 'Overloaded' },
 *       request => `You said: ${request.lastText}`,
 *     )
 *
 * It is as strict as the public API (`request-rules.ts`).
 * A request beyond the script is refused with status 400, so that a test fails with a clear text.
 */
export async function startScriptedMessagesServer(...script: Reply[]): Promise<ScriptedMessagesServer> {
  const requests: ScriptedRequest[] = []
  const refusals: string[] = []
  const watchers: (() => void)[] = []

  async function takeReply(request: ScriptedRequest): Promise<ScriptedAnswer | ScriptedFailure> {
    const index = script.findIndex(
      reply => typeof reply !== 'object' || reply.when === undefined || reply.when(request),
    )
    const [next] = index === -1 ? [] : script.splice(index, 1)
    const reply = typeof next === 'function' ? await next(request) : next
    if (reply === undefined) {
      return { status: 400, error: `The script has no reply for request ${requests.length}: ${request.lastText}` }
    }
    return typeof reply === 'string' ? { text: reply } : reply
  }

  async function serve(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const path = incoming.url ?? ''
    if (incoming.method !== 'POST' || !/^\/v1\/messages(\?|$)/.test(path)) {
      sendJson(outgoing, 404, errorBody({ status: 404, error: `Nothing at ${incoming.method} ${path}` }))
      return
    }
    const bytes = await buffer(incoming)
    const request = new ScriptedRequest(JSON.parse(bytes.toString('utf8')), incoming.headers, path)
    const refusal = await refusalOf(request.body, bytes.length)
    if (refusal?.error) refusals.push(refusal.error)
    requests.push(request)
    for (const look of watchers.splice(0)) look()
    const reply = refusal ?? (await takeReply(request))
    await reply.after
    if (reply.delay) await pause(reply.delay)
    outgoing.setHeader('request-id', `req_${requests.length}`)
    if ('status' in reply) sendFailure(outgoing, reply)
    else await sendAnswer(outgoing, reply, request)
  }

  // A client that leaves early, as every aborted query does, is no failure of the script.
  const server = createServer((incoming, outgoing) => {
    outgoing.on('error', () => {})
    serve(incoming, outgoing).catch(error => {
      if (!outgoing.headersSent) sendJson(outgoing, 400, errorBody({ status: 400, error: `Scripted server: ${error}` }))
      else outgoing.destroy()
    })
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    refusals,
    reply: (...replies) => {
      script.push(...replies)
    },
    async request(number) {
      for (;;) {
        const request = requests[number - 1]
        if (request) return request
        await new Promise<void>(resolve => watchers.push(resolve))
      }
    },
    close: () =>
      new Promise(resolve => {
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}

function sendJson(outgoing: ServerResponse, status: number, body: unknown): void {
  outgoing.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
}

function sendFailure(outgoing: ServerResponse, failure: ScriptedFailure): void {
  for (const [name, value] of Object.entries(failure.headers ?? {})) outgoing.setHeader(name, value)
  if (failure.html === undefined) sendJson(outgoing, failure.status, errorBody(failure))
  else outgoing.writeHead(failure.status, { 'content-type': 'text/html' }).end(failure.html)
}

async function sendAnswer(outgoing: ServerResponse, answer: ScriptedAnswer, request: ScriptedRequest): Promise<void> {
  if (answer.raw) {
    const { body, type = 'text/event-stream', staysOpen } = answer.raw
    outgoing.writeHead(200, { 'content-type': type }).write(body)
    if (!staysOpen) outgoing.end()
    return
  }
  const { response, events } = composeAnswer(answer, request)
  if (answer.cut && response.content.length === 0) {
    outgoing.destroy()
    return
  }
  if (!request.body.stream) {
    for (const event of events) if (event instanceof Promise) await event
    if (answer.cut) outgoing.destroy()
    else if (answer.breakWith) sendJson(outgoing, 500, { type: 'error', error: answer.breakWith })
    else sendJson(outgoing, 200, response)
    return
  }
  outgoing.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' })
  for (const event of events) {
    if (event instanceof Promise) {
      await event
      continue
    }
    // The other side left: nobody reads the rest.
    if (outgoing.destroyed) return
    if (answer.pace && event.type === 'content_block_delta') await pause(answer.pace)
    const written = new Promise(resolve =>
      outgoing.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`, resolve),
    )
    // What was sent before the break has to arrive.
    if (answer.cut && event === events.at(-1)) await written
  }
  if (answer.cut) outgoing.destroy()
  else outgoing.end()
}
