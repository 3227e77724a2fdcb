import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingHttpHeaders, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { configureAuthProfileReader } from '../account/current-profile'

const folder = mkdtempSync(join(tmpdir(), 'korvane-upload-'))
const file = { path: join(folder, 'icon.svg'), name: 'icon.svg', type: 'image/svg+xml' }
let server: Server
let origin: string
let upload: InstanceType<typeof import('./uploads').AssetUploadService>['upload']
let addressReply: object
let asked: unknown
let stored: { headers: IncomingHttpHeaders; body: string } | undefined

beforeAll(async () => {
  writeFileSync(file.path, '<svg/>')
  server = createServer(async (incoming, reply) => {
    const body = await text(incoming)
    if (incoming.method === 'PUT') {
      stored = { headers: incoming.headers, body }
      reply.writeHead(incoming.url === '/full' ? 507 : 201).end()
      return
    }
    asked = JSON.parse(body)
    reply.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(addressReply))
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  // The address is read when the module loads.
  vi.stubEnv('KORVANE_CLOUD_URL', origin)
  configureAuthProfileReader(() => ({ token: 'secret' }))
  const { AssetUploadService } = await import('./uploads')
  const { HttpRequestClient } = await import('./cloud-http-client')
  const service = new AssetUploadService(new HttpRequestClient())
  upload = uploaded => service.upload(uploaded)
})
afterAll(() => {
  vi.unstubAllEnvs()
  server.close()
  rmSync(folder, { recursive: true })
})

it('puts the file at the address that the cloud names, without the login', async () => {
  const address = { uploadUrl: `${origin}/put`, downloadUrl: 'https://files/1' }
  addressReply = { code: 'success', data: address }
  expect(await upload(file)).toEqual({ success: true, downloadUrl: 'https://files/1', fileName: 'icon.svg' })
  expect(asked).toEqual({ contentType: 'image/svg+xml', type: 'assets', fileName: 'icon.svg' })
  expect(stored).toMatchObject({ body: '<svg/>', headers: { 'content-type': file.type, 'content-length': '6' } })
  expect(stored?.headers.authorization).toBeUndefined()

  addressReply = { code: 'success', result: { ...address, uploadUrl: `${origin}/full` } }
  await expect(upload(file)).rejects.toThrow('HTTP 507')
  await expect(upload({ ...file, path: join(folder, 'missing') })).rejects.toThrow('ENOENT')
})

it.each([
  [{ code: 'too_large', msg: '文件过大' }, '文件过大'],
  [{ code: 'refused' }, '获取上传地址失败'],
  [{ code: 'success', msg: '成功', result: { uploadUrl: 'x' } }, '获取上传地址失败'],
])('says why there is no address: %j', async (reply, message) => {
  addressReply = reply
  await expect(upload(file)).rejects.toThrow(message)
})

it('says that the cloud cannot be reached', async () => {
  server.once('request', incoming => incoming.socket.destroy())
  await expect(upload(file)).rejects.toThrow('无法连接服务')
})
