/*
 * Listens on a loopback port and turns WebSocket upgrades into ways to one Chrome. What follows
 * the secret in the path decides where a connection goes: to the shared pipe, to the visitors, or
 * to a plain port opened for it. Plain HTTP requests get a 404.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'
import { WebSocketServer } from 'ws'
import { sha256 } from '../../sha256'
import { KEEPER_WISHES } from './note'
import { openPlainPort } from './plain-port'
import type { SharedPipe } from './shared-pipe'
import type { Visitors } from './visitors'

/** Every user of this computer can knock at a loopback port, so the address holds a secret. Answers that address. */
export async function openDoor(pipe: SharedPipe, visitors: Visitors): Promise<string> {
  const visits = new WebSocketServer({ noServer: true })
  const path = `/${randomBytes(24).toString('hex')}`
  const server = createServer((_request, response) => response.writeHead(404).end())
  server.on('upgrade', (request, connection, head) => {
    // By hashes, so that the time taken tells nothing.
    const isAskedFor = (address: string) => sha256(request.url ?? '') === sha256(address)
    // An error without a listener would be thrown and end the keeper, and some branches wait for
    // Chrome before they touch the connection.
    connection.on('error', () => {})
    if (isAskedFor(path)) void pipe.connect(request, connection, head)
    else if (isAskedFor(path + KEEPER_WISHES.plainPort)) void lendPlainPort(pipe, request, connection, head)
    else if (isAskedFor(path + KEEPER_WISHES.besideTabs)) void pipe.connectBesideTabs(request, connection, head)
    else if (isAskedFor(path + KEEPER_WISHES.visit))
      visits.handleUpgrade(request, connection, head, socket => visitors.join(socket, false))
    else if (isAskedFor(path + KEEPER_WISHES.visitOfPerson))
      visits.handleUpgrade(request, connection, head, socket => visitors.join(socket, true))
    else connection.destroy()
  })
  // Port 0 lets the system pick a free one, which `address()` can tell only once the server
  // listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return `ws://127.0.0.1:${(server.address() as AddressInfo).port}${path}`
}

/** The connection hears the port's number. The port closes with it. */
async function lendPlainPort(pipe: SharedPipe, request: IncomingMessage, connection: Duplex, head: Buffer) {
  const plain = await openPlainPort(pipe).catch(() => undefined)
  // The client may have gone while the port was opening. Its close event is then past and would
  // never shut the port.
  if (!plain || connection.destroyed) {
    plain?.close()
    return void connection.destroy()
  }
  connection.once('close', () => plain.close())
  new WebSocketServer({ noServer: true }).handleUpgrade(request, connection, head, socket => {
    socket.on('error', () => {}).send(plain.port)
  })
}
