import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import type { networkInterfaces } from 'node:os'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type WebSocket, WebSocketServer } from 'ws'
import type { AuthProfile } from '../../common/apps/account'
import { configureAuthProfileReader } from '../account/current-profile'
import { SocketService } from './cloud-socket'
import { getLocalAddress } from './local-address'

let server: WebSocketServer
let service: SocketService
let profile: AuthProfile | null

beforeEach(async () => {
  profile = { token: 'secret' }
  configureAuthProfileReader(() => profile)
  server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  await once(server, 'listening')
  service = new SocketService(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
  vi.spyOn(Math, 'random').mockReturnValue(0)
})
afterEach(() => {
  service.disconnect()
  for (const client of server.clients) client.terminate()
  server.close()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const nextClient = async (): Promise<{ client: WebSocket; hello: unknown }> => {
  const [client] = await once(server, 'connection')
  return { client, hello: await nextMessage(client) }
}
const nextMessage = async (client: WebSocket): Promise<unknown> =>
  JSON.parse(String((await once(client, 'message'))[0]))

it('signs in, stays alive and carries messages', async () => {
  const connected = nextClient()
  const reply = service.connect()
  expect(await service.connect()).toEqual({ success: false, message: 'WebSocket 正在连接或已连接' })
  expect(await reply).toEqual({ success: true, message: 'ws连接成功' })
  const { client, hello } = await connected
  const data = { authorization: 'secret', clientId: '', source: 'actuator', version: expect.any(String) }
  expect(hello).toMatchObject({ event: 'AUTHORIZATION', data })

  const message = nextMessage(client)
  service.sendMessage({ event: 'HELLO', data: { source: 'page', n: 1 } })
  expect(await message).toMatchObject({ event: 'HELLO', data: { ...data, source: 'page', n: 1 } })

  client.send('no json')
  client.send('{"event": "AUTHORIZATION", "data": "success"}')
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1))
  const heartbeat = nextMessage(client)
  await vi.advanceTimersByTimeAsync(15_000)
  expect(await heartbeat).toMatchObject({ event: 'HEARTBEAT', data })

  // Nobody answers: the connection ends and comes back.
  const gone = once(client, 'close')
  await vi.advanceTimersByTimeAsync(30_000)
  await gone
  const again = nextClient()
  await vi.waitFor(() => vi.advanceTimersByTime(1000))
  expect((await again).hello).toMatchObject({ event: 'AUTHORIZATION' })
})

it('does not come back after signing out or a wish to disconnect', async () => {
  const connected = nextClient()
  await service.connect()
  const { client } = await connected
  const connect = vi.spyOn(service, 'connect')
  const gone = once(client, 'close')
  expect(service.disconnect()).toEqual({ success: true, message: '停止 ws 连接成功' })
  await gone
  await vi.advanceTimersByTimeAsync(60_000)
  expect(connect).not.toHaveBeenCalled()
  profile = null
  expect(await service.connect()).toEqual({ success: false, message: '没有用户信息' })
})

it('gives up after ten more attempts without an answer', async () => {
  const { port } = server.address() as AddressInfo
  await new Promise(resolve => server.close(resolve))
  const connect = vi.spyOn(service, 'connect')
  expect((await service.connect()).message).toContain(`连接错误: connect ECONNREFUSED 127.0.0.1:${port}`)
  const start = Date.now()
  for (let attempt = 1; attempt <= 10; attempt++) {
    while (vi.getTimerCount() === 0) await new Promise(setImmediate)
    await vi.advanceTimersToNextTimerAsync()
    await connect.mock.results.at(-1)?.value
  }
  expect(connect).toHaveBeenCalledTimes(11)
  expect(Date.now() - start).toBe((1 + 2 + 4 + 8 + 16 + 5 * 30) * 1000)
  for (let turn = 0; turn < 20; turn++) await new Promise(setImmediate)
  expect(vi.getTimerCount()).toBe(0)
})

it("names this machine's own address in its network", () => {
  const address = (value: string, family = 'IPv4') => ({ address: value, family })
  const interfaces = (list: Record<string, object[]>) => list as unknown as ReturnType<typeof networkInterfaces>
  const own = {
    lo: [address('127.0.0.1')],
    docker0: [address('172.17.0.1')],
    eth1: [address('fe80::1', 'IPv6'), address('10.0.0.2')],
  }
  expect(getLocalAddress('linux', interfaces(own))).toBe('10.0.0.2')
  expect(getLocalAddress('win32', interfaces(own))).toBe('172.17.0.1')
  expect(getLocalAddress('darwin', interfaces({ lo0: [address('127.0.0.1')] }))).toBe('')
})
