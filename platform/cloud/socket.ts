/*
 * Answers login checks and heartbeats over WebSocket, on connections that the HTTP server hands
 * over through upgrade. Each connection keeps its own login state, while all share the accounts
 * against which tokens are checked.
 */
import type { IncomingMessage } from 'node:http'
import type { Socket } from 'node:net'
import { type WebSocket, WebSocketServer } from 'ws'
import { z } from 'zod'
import type { Accounts } from './records/accounts'

/**
 * Missing or malformed data becomes an empty object, so a heartbeat needs no data.
 */
const Message = z.object({
  event: z.string(),
  data: z.object({ authorization: z.string().optional() }).catch({}),
})

/** Tells the program that its login counts, and that the cloud is still there. */
export class CloudSocket {
  private readonly server = new WebSocketServer({ noServer: true, maxPayload: 1024 * 1024 })

  constructor(private readonly accounts: Accounts) {}

  upgrade(request: IncomingMessage, connection: Socket, head: Buffer): void {
    this.server.handleUpgrade(request, connection, head, socket => this.accept(socket))
  }

  /** Every connection breaks, as when the network is gone. */
  drop(): void {
    // Terminating skips the closing handshake, so the other side sees a sudden break.
    for (const socket of this.server.clients) socket.terminate()
  }

  close(): void {
    this.drop()
    this.server.close()
  }

  private accept(socket: WebSocket): void {
    let isAuthorized = false
    const say = (event: string, data: unknown) => socket.send(JSON.stringify({ event, data }))
    // Without a listener, an error event would be thrown and could end the process.
    socket.on('error', () => {})
    socket.on('message', text => {
      const message = read(String(text))
      if (message?.event === 'AUTHORIZATION') {
        // Each new attempt replaces the last: a failed one also stops the heartbeat replies.
        isAuthorized = this.accounts.findByToken(message.data.authorization ?? '') !== undefined
        say('AUTHORIZATION', isAuthorized ? 'success' : 'login_time_out')
      } else if (message?.event === 'HEARTBEAT' && isAuthorized) say('HEARTBEAT_RSP', {})
    })
  }
}

function read(text: string): z.infer<typeof Message> | undefined {
  try {
    return Message.parse(JSON.parse(text))
  } catch {
    // Unreadable text and wrong shapes are ignored without a reply, and the connection stays open.
    return undefined
  }
}
