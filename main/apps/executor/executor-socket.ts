import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { type WebSocket, WebSocketServer } from 'ws'
import { z } from 'zod'
import { ACTUATOR_PORT, type ActuatorSocketMessage } from '../../../common/apps/executor-contract'
import { APP_STATUS } from '../../../common/apps/run-log'
import { errorText } from '../../../common/error-text'
import { log } from '../../logging/product-log'

const frame = z.discriminatedUnion('event', [
  z.object({ event: z.literal('HEARTBEAT') }),
  z.object({
    event: z.literal('app_status'),
    data: z.object({
      task_id: z.string(),
      status: z.enum(APP_STATUS),
      extends: z.object({ type: z.string(), content: z.unknown().optional() }).optional().catch(undefined),
    }),
  }),
])

export type ReportedStatus = Extract<z.infer<typeof frame>, { event: 'app_status' }>['data']

export interface ExecutorSocketListener {
  onStatus(connection: WebSocket, status: ReportedStatus): void
  onClose(connection: WebSocket): void
}

/** Listens for executors on the usual port, or on a free one when something else holds that. */
export async function listenForExecutors(listener: ExecutorSocketListener): Promise<{ port: number; close(): void }> {
  const server = await listen(ACTUATOR_PORT).catch(() => listen(0))
  server.on('error', error => log.error('actuator server error', error))
  server.on('connection', connection => {
    log.info('python actuator connected')
    connection.on('error', error => log.warn(`python actuator connection error: ${errorText(error)}`))
    connection.on('message', data => {
      const message = readFrame(String(data))
      if (message?.event === 'HEARTBEAT') sendToExecutor(connection, { event: 'HEARTBEAT_RSP', data: 'success' })
      if (message?.event === 'app_status') listener.onStatus(connection, message.data)
    })
    connection.on('close', () => {
      log.info('python actuator disconnected')
      listener.onClose(connection)
    })
  })
  return { port: (server.address() as AddressInfo).port, close: () => server.close() }
}

export function sendToExecutor(connection: WebSocket, message: ActuatorSocketMessage): void {
  connection.send(JSON.stringify(message), error => {
    if (error) log.warn(`[ActuatorServer] cannot send ${message.event}: ${error.message}`)
  })
}

async function listen(port: number): Promise<WebSocketServer> {
  const server = new WebSocketServer({
    host: '127.0.0.1',
    port,
    // Any web site can open a loopback port. Browsers name an origin, executors don't.
    verifyClient: ({ origin }: { origin?: string }) => origin === undefined,
    // One message a turn of the event loop, however many have arrived together.
    allowSynchronousEvents: false,
  })
  await once(server, 'listening')
  return server
}

function readFrame(text: string): z.infer<typeof frame> | undefined {
  try {
    return frame.safeParse(JSON.parse(text)).data
  } catch {
    log.error(`python actuator message parse error: ${text.length} characters that are no JSON`)
    return undefined
  }
}
