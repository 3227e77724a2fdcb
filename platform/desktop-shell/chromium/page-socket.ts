/*
 * Completes the WebSocket handshake for an admitted page and feeds its messages to the page's
 * link. The first message must be a greeting, which binds the socket to a document; after it,
 * requests are run and their outcomes handed to the link.
 */
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import { z } from 'zod'
import { decode, LARGEST_MESSAGE } from '../wire'
import type { PageLink } from './page-link'

type RunRequest = (channel: string, args: unknown[]) => Promise<unknown>

const Hello = z.object({ type: z.literal('hello'), document: z.string(), waiting: z.array(z.number()) })
const Ask = z.object({
  type: z.literal('ask'),
  id: z.number().optional(),
  channel: z.string(),
  args: z.array(z.unknown()),
})

/**
 * `noServer` because the HTTP server does the listening and passes its upgrades on.
 */
const sockets = new WebSocketServer({ noServer: true, maxPayload: LARGEST_MESSAGE, perMessageDeflate: false })

/** Turns the connection of a page that has shown its key into the socket of its link. */
export function acceptPageSocket(
  { request, socket, head }: { request: IncomingMessage; socket: Duplex; head: Buffer },
  link: PageLink,
  run: RunRequest,
): void {
  sockets.handleUpgrade(request, socket, head, connection => serve(connection, link, run))
}

function serve(socket: WebSocket, link: PageLink, run: RunRequest): void {
  // A broken message or connection ends the socket; the page then comes back.
  socket.on('error', () => socket.terminate())
  socket.once('message', (first: Buffer, isBinary) => {
    const hello = Hello.safeParse(read(first, isBinary))
    if (!hello.success) {
      socket.terminate()
      return
    }
    link.connect(socket, hello.data.document, hello.data.waiting)
    // Added while the greeting is still being handled, so no later message slips by.
    socket.on('message', (data: Buffer, binary) => {
      const message = Ask.safeParse(read(data, binary))
      if (!message.success) return
      const { id, channel, args } = message.data
      const outcome = run(channel, args)
      // A message without `id` gets no reply, but closing still waits for it, and its failure is
      // caught there.
      link.follow(outcome)
      if (id !== undefined) void link.answer(id, outcome)
    })
  })
}

function read(data: Buffer, isBinary: boolean): unknown {
  try {
    return decode(isBinary ? data : data.toString())
  } catch {
    // Fits neither schema: as a greeting it ends the socket, later it is ignored.
    return undefined
  }
}
