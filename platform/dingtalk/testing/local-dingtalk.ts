/*
 * Plays DingTalk on loopback with one HTTP server. A client posts its credentials, receives a
 * ticket and spends it on a WebSocket upgrade, which hands the stream to the robot that the ticket
 * belongs to. The test speaks through that robot: a message goes out as a callback frame and is
 * kept until the client confirms it on the stream, while the reply comes back as an HTTP post to
 * the session webhook and is emitted as "reply".
 */
import { randomUUID } from 'node:crypto'
import { EventEmitter, once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json, text } from 'node:stream/consumers'
import { type WebSocket, WebSocketServer } from 'ws'
import { z } from 'zod'
import { ROBOT_MESSAGE_TOPIC, type RobotCredentials } from '../stream-connection'

const ROBOT_USER_ID = 'local-robot-user'
const MAX_REPLY_BYTES = 20_000

const Opening = z.object({
  clientId: z.string(),
  clientSecret: z.string(),
  subscriptions: z.array(z.object({ type: z.string(), topic: z.string() })),
})
const Reply = z.object({
  msgtype: z.literal('markdown'),
  markdown: z.object({ title: z.string().min(1), text: z.string().min(1) }),
})
const Confirmation = z.object({ code: z.literal(200), headers: z.object({ messageId: z.string() }) })

/** One app's robot, with the people who write to it. It emits "reply" with each reply's text. */
export class LocalRobot extends EventEmitter implements RobotCredentials {
  readonly clientSecret = `secret-${randomUUID()}`
  readonly replies: string[] = []
  /** What the client has sent on its streams. */
  readonly answers: unknown[] = []
  /**
   * Makes the next request for a ticket fail with 401 even with the right secret; a stream that is
   * already open stays.
   */
  refusesSecret = false
  /**
   * The repeated frame has the same message id, so one confirmation settles both.
   */
  sendsTwice = false
  private socket?: WebSocket
  /** They are sent again on the next stream. */
  private readonly unconfirmed = new Map<string, string>()

  constructor(
    readonly clientId: string,
    private readonly webhook: string,
  ) {
    super()
  }

  /**
   * A stream that has fallen silent still counts as connected, until it closes.
   */
  get isConnected(): boolean {
    return this.socket !== undefined
  }

  /** In a group, the message begins by mentioning the robot. */
  say(sender: string, text: string, group?: string): void {
    // Private messages from "ann" share the conversation "chat-ann"; in a group, the senders share
    // the group's own id.
    const message = {
      msgId: randomUUID(),
      msgtype: 'text',
      conversationType: group ? '2' : '1',
      conversationId: group ?? `chat-${sender}`,
      senderStaffId: sender,
      senderId: `$:${sender}`,
      senderNick: sender,
      chatbotUserId: ROBOT_USER_ID,
      atUsers: group ? [{ dingtalkId: ROBOT_USER_ID }] : [],
      text: { content: group ? `@机器人 ${text}` : text },
      sessionWebhook: this.webhook,
    }
    this.sendCallback(JSON.stringify(message))
  }

  /** Says something and gives the next reply. */
  async ask(sender: string, text: string, group?: string): Promise<string> {
    this.say(sender, text, group)
    // Takes the next reply to anyone, so two questions asked at once would both get the first one.
    // Rejects after 60 seconds.
    const [reply] = await once(this, 'reply', { signal: AbortSignal.timeout(60_000) })
    return reply
  }

  sendCallback(data: string): void {
    const messageId = randomUUID()
    const frame = JSON.stringify({ type: 'CALLBACK', headers: { topic: ROBOT_MESSAGE_TOPIC, messageId }, data })
    // Kept before it is sent, so a message said while no stream is open waits for the next one.
    this.unconfirmed.set(messageId, frame)
    this.sendRaw(frame)
    if (this.sendsTwice) this.sendRaw(frame)
  }

  sendSystem(topic: 'ping' | 'disconnect'): void {
    // Unlike callbacks, system frames are not kept: without an open stream they are lost.
    const headers = { topic, messageId: topic, contentType: 'application/json' }
    this.sendRaw(JSON.stringify({ type: 'SYSTEM', headers, data: '{"opaque":"123"}' }))
  }

  sendRaw(frame: string): void {
    this.socket?.send(frame)
  }

  /** The stream stays open, and nothing passes any more. */
  fallSilent(): void {
    // A paused socket reads nothing, so the client's pings get no pong, and no close tells it why.
    this.socket?.pause()
  }

  dropSocket(): void {
    this.socket?.terminate()
    // The close event comes later; clearing the field now makes `isConnected` false at once.
    this.socket = undefined
  }

  accept(socket: WebSocket): void {
    this.socket = socket
    socket.on('close', () => {
      // An old socket may close after its successor was accepted, which must not be forgotten
      // then.
      if (this.socket === socket) this.socket = undefined
    })
    socket.on('message', frame => {
      const answer: unknown = JSON.parse(String(frame))
      this.answers.push(answer)
      // An answer to a ping fits the schema too, but its id "ping" is no key here. Anything else
      // falls back to an empty id, which matches no random UUID.
      this.unconfirmed.delete(Confirmation.safeParse(answer).data?.headers.messageId ?? '')
    })
    // A map keeps its insertion order, so the messages come again in the order in which they were
    // said.
    for (const frame of this.unconfirmed.values()) socket.send(frame)
  }
}

/** DingTalk as its robots know it, on loopback: tickets, the stream, and the address for replies. */
export class LocalDingTalk {
  /** While it is set, no stream can be opened. */
  outage?: 'drops' | 'hangs'
  /** How often a ticket was asked for. */
  openings = 0
  private readonly robots = new Map<string, LocalRobot>()
  private readonly tickets = new Map<string, LocalRobot>()
  private readonly streams = new WebSocketServer({ noServer: true })
  private readonly server = createServer((request, response) => {
    if (request.url === '/v1.0/gateway/connections/open') {
      // Counted before the outage is looked at, so failed attempts show up as well. "drops" cuts
      // the connection, while "hangs" leaves the request without an answer.
      this.openings++
      if (this.outage === 'drops') request.destroy()
      if (this.outage) return
    }
    // A body that is not JSON or doesn't fit the schema of an opening rejects, and becomes a 400.
    void this.answer(request)
      .catch(() => [400, { code: 'invalidRequest' }] as const)
      .then(([status, body]) =>
        response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body)),
      )
  })

  static async start(port = 0): Promise<LocalDingTalk> {
    const dingTalk = new LocalDingTalk()
    dingTalk.server.on('upgrade', (request, socket, head) => {
      const ticket = new URL(request.url ?? '', dingTalk.url).searchParams.get('ticket') ?? ''
      const robot = dingTalk.tickets.get(ticket)
      if (!robot) return socket.end('HTTP/1.1 401 Unauthorized\r\n\r\n')
      // Removed before the handshake, so a second upgrade with the same ticket gets 401.
      dingTalk.tickets.delete(ticket)
      dingTalk.streams.handleUpgrade(request, socket, head, stream => robot.accept(stream))
    })
    await once(dingTalk.server.listen(port, '127.0.0.1'), 'listening')
    return dingTalk
  }

  get url(): string {
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`
  }

  addRobot(clientId = `robot-${this.robots.size + 1}`): LocalRobot {
    // The webhook contains the port, so the server must be listening before a robot is added;
    // `start` sees to that.
    const robot = new LocalRobot(clientId, `${this.url}/robot/sendBySession?session=${clientId}`)
    this.robots.set(clientId, robot)
    return robot
  }

  close(): void {
    // `closeAllConnections` leaves out upgraded sockets, so the streams are ended one by one. It
    // does end requests left hanging by an outage.
    for (const stream of this.streams.clients) stream.terminate()
    this.server.close()
    this.server.closeAllConnections()
  }

  private async answer(request: IncomingMessage): Promise<[status: number, body: object]> {
    const { pathname, searchParams } = new URL(request.url ?? '', this.url)
    if (request.method !== 'POST' || !request.headers['content-type']?.includes('json')) return [405, {}]
    if (pathname === '/v1.0/gateway/connections/open') return this.giveTicket(await json(request))
    if (pathname !== '/robot/sendBySession') return [404, {}]
    const robot = this.robots.get(searchParams.get('session') ?? '')
    const body = await text(request)
    // The limit counts bytes of the whole JSON body, not characters: at three bytes each in UTF-8,
    // fewer than 6,667 Chinese characters fit.
    if (Buffer.byteLength(body) > MAX_REPLY_BYTES) return [200, { errcode: 460101, errmsg: 'message too long' }]
    const reply = Reply.safeParse(JSON.parse(body)).data
    // As the real one does, it says "no" with the status 200.
    if (!robot || !reply) return [200, { errcode: 300001, errmsg: 'session does not exist' }]
    // Stored before the event, so a listener already finds the reply in `replies`.
    robot.replies.push(reply.markdown.text)
    robot.emit('reply', reply.markdown.text)
    return [200, { errcode: 0, errmsg: 'ok' }]
  }

  private giveTicket(request: unknown): [status: number, body: object] {
    const { clientId, clientSecret, subscriptions } = Opening.parse(request)
    const robot = this.robots.get(clientId)
    // An unknown client id gives undefined here, which never equals the secret, a string by the
    // schema, so it is refused like a wrong secret.
    if (robot?.clientSecret !== clientSecret || robot.refusesSecret) return [401, { code: 'authFailed' }]
    if (!subscriptions.some(({ type, topic }) => type === 'CALLBACK' && topic === ROBOT_MESSAGE_TOPIC)) return [400, {}]
    const ticket = randomUUID()
    this.tickets.set(ticket, robot)
    return [200, { endpoint: `${this.url.replace('http', 'ws')}/connect`, ticket }]
  }
}
