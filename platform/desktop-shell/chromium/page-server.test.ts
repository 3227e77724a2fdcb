/*
 * Runs a real page server on a free loopback port and plays both strangers and the shell's own
 * page against it. Setup writes a small pages folder with a secret beside it and admits one page,
 * whose key the socket tests use. Server, channels and key are shared by the tests, so a handler
 * registered in one stays for those after it.
 */
import { once } from 'node:events'
import { mkdir, mkdtemp, readdir, rm, symlink, writeFile } from 'node:fs/promises'
import { request } from 'node:http'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { WebSocket } from 'ws'
import { PAGE_ORIGIN } from '../../../common/app-constants'
import { createInMemoryShell } from '../in-memory'
import { decode, encode } from '../wire'
import { PageChannels } from './page-channels'
import { PageServer } from './page-server'

const host = new URL(PAGE_ORIGIN).host
const channels = new PageChannels()
let folder: string
let server: PageServer
let port: number
let key: string

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'korvane-pages-'))
  await mkdir(join(folder, 'pages'))
  await writeFile(join(folder, 'pages', 'index.html'), 'page')
  await writeFile(join(folder, 'secret.txt'), 'secret')
  // The link itself lies inside the pages folder, so a check of the requested path alone would let
  // it through.
  await symlink(join(folder, 'secret.txt'), join(folder, 'pages', 'link.txt'))
  server = new PageServer(join(folder, 'pages'), (...connection) => channels.upgrade(...connection))
  port = await server.listen()
  key = channels.admit(createInMemoryShell({ userData: folder }).page).key
})

afterAll(async () => {
  server.close()
  await rm(folder, { recursive: true })
})

// The last column is the expected status. In `/..%2fsecret.txt` the encoded slash keeps the URL
// parser from resolving the dots; decoding then gives `/../secret.txt`, an existing file outside
// the folder. `%ff` is no valid UTF-8, so decoding throws, which also ends in 404.
it.each([
  ['the page', 'GET', '/', host, 200],
  ['under a name of its own', 'GET', '/', 'evil.example', 403],
  ['with a wish to change something', 'POST', '/', host, 405],
  ['a file outside the folder', 'GET', '/..%2fsecret.txt', host, 404],
  ['a link that leads outside', 'GET', '/link.txt', host, 404],
  ['a broken address', 'GET', '/%ff', host, 404],
])('a stranger who asks for %s', async (_, method, path, name, status) => {
  const answer = await new Promise((resolve, reject) => {
    const asked = request({ port, path, method, headers: { host: name } }, response => {
      resolve(response.statusCode)
      // The body is discarded unread, so that the connection can finish.
      response.resume()
    })
    asked.once('error', reject).end()
  })
  expect(answer).toBe(status)
})

it('knows when the first window can ask for patience by itself', async () => {
  request({ port, path: '/opening?1', headers: { host } }, response => response.resume()).end()
  await server.opened
})

// The key is read through a function because this table is built before `beforeAll` has set it.
it.each([
  ['without the key', () => 'wrong', PAGE_ORIGIN, host, false],
  ['from another origin', () => key, 'http://evil.example', host, false],
  ['under another name', () => key, PAGE_ORIGIN, 'evil.example', false],
  ['as our own page does', () => key, PAGE_ORIGIN, host, true],
])('who connects to the channels %s', async (_, readKey, origin, name, opens) => {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/?key=${readKey()}`, { origin, headers: { host: name } })
  const opened = await new Promise(resolve => {
    socket.once('open', () => resolve(true))
    socket.once('error', () => resolve(false))
  })
  socket.terminate()
  expect(opened).toBe(opens)
})

it('lives on when a stranger sends nonsense or hangs up at once', async () => {
  for (const address of ['//', '/?key=wrong']) {
    const stranger = connect(port, '127.0.0.1')
    await once(stranger, 'connect')
    const headers = `Host: ${host}\r\nConnection: Upgrade\r\nUpgrade: websocket`
    // The reset may meet the server while it writes its refusal. Without an error listener on the
    // upgraded socket, that would end the whole process.
    stranger.write(`GET ${address} HTTP/1.1\r\n${headers}\r\n\r\n`, () => stranger.resetAndDestroy())
    await once(stranger, 'close')
  }
  const answer = await fetch(`http://127.0.0.1:${port}/`)
  // `fetch` names the loopback address as host, hence 403; that an answer comes at all shows the
  // server is alive.
  expect(answer.status).toBe(403)
})

// The count of open descriptors comes from `/proc`, which Linux offers.
it.runIf(process.platform === 'linux').each([
  ['breaks downloads off', 'GET /large.bin HTTP/1.1', true],
  ['stays after a refused upgrade', 'GET /?key=wrong HTTP/1.1\r\nConnection: Upgrade\r\nUpgrade: websocket', false],
])('keeps nothing open for a stranger who %s', async (_, head, leaves) => {
  // 32 MiB don't fit into the socket buffers, so the download is still under way when the stranger
  // leaves.
  await writeFile(join(folder, 'pages', 'large.bin'), Buffer.alloc(32 * 1024 * 1024))
  const countOpen = async () => (await readdir('/proc/self/fd')).length
  const before = await countOpen()
  // With `allowHalfOpen` a stranger keeps its own end open after the server has ended the
  // connection. Starting from 30 descriptors, 20 refused strangers may leave 50; if the server
  // kept its ends too, it would be 70.
  const strangers = Array.from({ length: 20 }, () => connect({ port, host: '127.0.0.1', allowHalfOpen: true }))
  for (const stranger of strangers) {
    stranger.write(`${head}\r\nHost: ${host}\r\n\r\n`)
    await once(stranger, 'data')
    if (leaves) stranger.destroy()
  }
  // The strangers' own ends lie in this process too. After half a minute of silence all would be closed anyway.
  await expect.poll(countOpen, { timeout: 20_000 }).toBeLessThanOrEqual(before + (leaves ? 0 : strangers.length))
  for (const stranger of strangers) stranger.destroy()
})

it('answers over a new connection what the page asked on a broken one', async () => {
  // Plays the page's side: the greeting has to be the first message, and `waiting` names the
  // requests still without an answer.
  const openLink = async (document: string, waiting: number[]) => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}/?key=${key}`, { origin: PAGE_ORIGIN, headers: { host } })
    const heard: unknown[] = []
    socket.on('message', data => heard.push(decode(String(data))))
    await once(socket, 'open')
    socket.send(encode({ type: 'hello', document, waiting }))
    return { socket, heard }
  }
  let finish: (value: string) => void = () => {}
  const asked = new Promise<void>(resolve => {
    channels.handle('slow', () => {
      resolve()
      return new Promise(settle => {
        finish = settle
      })
    })
  })
  const first = await openLink('a', [])
  first.socket.send(encode({ type: 'ask', id: 1, channel: 'slow', args: [] }))
  // The connection is cut only after the handler has begun, so request 1 is surely at work by
  // then.
  await asked
  first.socket.terminate()

  // The second request never arrived.
  const second = await openLink('a', [1, 2])
  // Request 1 is still running and gets no message yet; for request 2 the link knows neither work
  // nor answer, so it reports a failure.
  await expect.poll(() => second.heard).toMatchObject([{ type: 'failure', id: 2 }])
  // Both connections name document `a`, so the late answer is still wanted and goes out over the
  // second one.
  finish('done')
  await expect.poll(() => second.heard[1]).toEqual({ type: 'answer', id: 1, value: 'done' })
  second.socket.terminate()
})
