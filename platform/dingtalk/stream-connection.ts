import { once } from 'node:events'
import { setTimeout as pause } from 'node:timers/promises'
import { WebSocket } from 'ws'
import { z } from 'zod'

export const ROBOT_MESSAGE_TOPIC = '/v1.0/im/bot/messages/get'

const CONNECT_TIMEOUT_MS = 15_000
export const FIRST_RETRY_MS = 1_000
const LONGEST_RETRY_MS = 60_000
const MAX_FRAME_BYTES = 16 * 1024 * 1024
const MAX_UNANSWERED_PINGS = 3

export const longerRetry = (waitMs: number): number => Math.min(waitMs * 2, LONGEST_RETRY_MS)

const Ticket = z.object({ endpoint: z.url({ protocol: /^wss?$/ }), ticket: z.string() })
const Frame = z.object({
  type: z.string(),
  headers: z.looseObject({ topic: z.string().optional(), messageId: z.string().optional() }),
  data: z.string().optional(),
})

export interface RobotCredentials {
  clientId: string
  clientSecret: string
}

export interface StreamOptions extends RobotCredentials {
  /** The base address of DingTalk's API. */
  url: string
  /** `data` is the robot's message as JSON text. Unless it is confirmed, it comes again. */
  onCallback(callback: { messageId?: string; data: string }): void
  /** What went wrong while nobody waited. The text holds no secret. */
  onTrouble(text: string): void
}

/** Its text holds neither secret nor ticket, which those of the network's own errors might. */
export class StreamError extends Error {
  constructor(
    readonly kind: 'refused' | 'unreachable',
    detail: string,
  ) {
    super(`DingTalk stream ${kind}: ${detail}`)
  }
}

/** The stream on which DingTalk delivers a robot's messages. It is connected once, and is over after `disconnect`. */
export class StreamConnection {
  private socket?: WebSocket
  private unansweredPings = 0
  private retryMs = FIRST_RETRY_MS
  private readonly ending = new AbortController()

  constructor(private readonly options: StreamOptions) {}

  /** Fails with a `StreamError`. Once it has succeeded, a dropped stream comes back by itself. */
  async connect(): Promise<void> {
    const attempt = new AbortController()
    const giveUp = () => attempt.abort()
    const timer = setTimeout(giveUp, CONNECT_TIMEOUT_MS)
    this.ending.signal.addEventListener('abort', giveUp)
    try {
      this.ending.signal.throwIfAborted()
      await this.openSocket(await this.fetchAddress(attempt.signal), attempt.signal)
    } catch (error) {
      this.socket?.terminate()
      throw error instanceof StreamError ? error : new StreamError('unreachable', failureCode(error))
    } finally {
      clearTimeout(timer)
      this.ending.signal.removeEventListener('abort', giveUp)
    }
  }

  /** Also ends a connect that is under way, and a retry that waits. */
  disconnect(): void {
    this.ending.abort()
    this.socket?.close()
  }

  confirm(messageId: string): void {
    const data = JSON.stringify({ response: { status: 'SUCCESS' } })
    this.answer({ contentType: 'application/json', messageId }, data)
  }

  /** After a sleep or a change of network, a stream can stay open that leads nowhere. It is given up, and comes back. */
  ping(): void {
    if (this.socket?.readyState !== WebSocket.OPEN) return
    if (this.unansweredPings++ < MAX_UNANSWERED_PINGS) this.socket.ping()
    else this.socket.terminate()
  }

  /** A ticket is good for one socket. */
  private async fetchAddress(signal: AbortSignal): Promise<URL> {
    const { url, clientId, clientSecret } = this.options
    const subscriptions = [{ type: 'CALLBACK', topic: ROBOT_MESSAGE_TOPIC }]
    const response = await fetch(`${url}/v1.0/gateway/connections/open`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
      body: JSON.stringify({ clientId, clientSecret, ua: 'korvane', subscriptions }),
      signal,
    })
    if (!response.ok) {
      await response.body?.cancel()
      const isRefusal = [400, 401, 403].includes(response.status)
      throw new StreamError(isRefusal ? 'refused' : 'unreachable', `HTTP ${response.status}`)
    }
    const { endpoint, ticket } = Ticket.parse(await response.json())
    const address = new URL(endpoint)
    address.searchParams.set('ticket', ticket)
    return address
  }

  private async openSocket(address: URL, signal: AbortSignal): Promise<void> {
    signal.throwIfAborted()
    const socket = new WebSocket(address, { maxPayload: MAX_FRAME_BYTES })
    this.socket = socket
    // After an error the socket closes, and that is where it is dealt with.
    socket.on('error', () => {})
    const hear = () => {
      this.unansweredPings = 0
    }
    socket.on('pong', hear)
    socket.on('message', frame => {
      hear()
      this.receive(String(frame))
    })
    socket.once('open', () => {
      const openedAt = Date.now()
      socket.once('close', () => {
        // Whatever has ended a stream at once, such as a message that is too large, comes again on the next one.
        if (Date.now() - openedAt > LONGEST_RETRY_MS) this.retryMs = FIRST_RETRY_MS
        void this.reconnect()
      })
    })
    await once(socket, 'open', { signal })
    hear()
  }

  private async reconnect(): Promise<void> {
    const { signal } = this.ending
    while (!signal.aborted) {
      try {
        const waitMs = this.retryMs
        this.retryMs = longerRetry(waitMs)
        await pause(waitMs, undefined, { signal })
        return await this.connect()
      } catch (error) {
        if (!signal.aborted) this.options.onTrouble(String(error))
      }
    }
  }

  private receive(text: string): void {
    if (this.ending.signal.aborted) return
    const frame = readFrame(text)
    if (!frame) {
      this.options.onTrouble('a frame cannot be read')
      return
    }
    const { type, headers, data = '' } = frame
    if (type === 'CALLBACK') this.options.onCallback({ messageId: headers.messageId, data })
    else if (type === 'SYSTEM' && headers.topic === 'ping') this.answer(headers, data)
    else if (type === 'SYSTEM' && headers.topic === 'disconnect') this.socket?.terminate()
  }

  private answer(headers: object, data: string): void {
    this.socket?.send(JSON.stringify({ code: 200, headers, message: 'OK', data }))
  }
}

function readFrame(text: string): z.infer<typeof Frame> | undefined {
  try {
    return Frame.parse(JSON.parse(text))
  } catch {
    return undefined
  }
}

/** Such as "ECONNREFUSED". */
export function failureCode(error: unknown): string {
  const { code, name, cause } = Object(error)
  return [Object(cause).code, code, name].find(text => typeof text === 'string') ?? 'unknown'
}
