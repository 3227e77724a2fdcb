/*
 * Runs the dispatcher against a scripted proxy on a local port. A handshake script answers the
 * negotiation message by message, then the same socket plays the site with a fixed reply. What the
 * socket hears is gathered in one text, where the cases look for the bytes of each protocol.
 */
import { once } from 'node:events'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { inspect } from 'node:util'
import { fetch } from 'undici'
import { expect, it, onTestFinished } from 'vitest'
import { createProxyDispatcher } from './proxy-dispatcher'

type Handshake = (hear: () => Promise<string>, say: (bytes: string) => void) => Promise<void>

/** A proxy that keeps what it hears, and after its handshake answers in place of the site. */
async function fetchThrough(address: string, handshake: Handshake) {
  let heard = ''
  const serve = async (socket: Socket) => {
    // Each call takes one data event, so a script counts on a client message arriving in one
    // piece. Latin-1 maps each byte to one character, which lets binary bytes be compared as text.
    const hear = async () => {
      const text = (await once(socket, 'data'))[0].toString('latin1')
      heard += text
      return text
    }
    await handshake(hear, bytes => socket.write(bytes, 'latin1'))
    // The next piece is the page request; waiting for it puts it into `heard` before the reply
    // ends the socket.
    await hear()
    socket.end('HTTP/1.1 200 OK\r\ncontent-length: 5\r\n\r\nhello')
  }
  const proxy = createServer(socket => serve(socket).catch(() => socket.destroy())).listen(0, '127.0.0.1')
  await once(proxy, 'listening')
  const { port } = proxy.address() as AddressInfo
  // The address ends in "@", so the port that the system picked completes the proxy's URL.
  const dispatcher = await createProxyDispatcher({ HTTP_PROXY: `${address}127.0.0.1:${port}` })
  onTestFinished(async () => {
    await dispatcher.destroy()
    proxy.close()
  })
  const body = await (await fetch('http://site.invalid:81/page', { dispatcher })).text()
  return { body, heard }
}

const answering =
  (...answers: string[]): Handshake =>
  async (hear, say) => {
    for (const answer of answers) {
      await hear()
      say(answer)
    }
  }

// Port 81 is 0x51, sent as the two bytes 00 51, and the 12 characters of the name give the length
// 0c. The password "100%" is no valid escape and has to arrive unchanged.
it.each([
  ['http://me:p%40ss@', answering('HTTP/1.1 200 OK\r\n\r\n'), ['CONNECT site.invalid:81 ', `Basic ${btoa('me:p@ss')}`]],
  ['socks4://me@', answering('\x00\x5a\0\0\0\0\0\0'), ['\x04\x01\x00\x51\0\0\0\x01me\0site.invalid\0']],
  [
    'SOCKS5://me:100%@',
    answering('\x05\x02', '\x01\x00', '\x05\x00\x00\x01\0\0\0\0\0\0'),
    ['\x01\x02me\x04100%', '\x03\x0csite.invalid\x00\x51'],
  ],
])('reaches a name that only the proxy %s knows', async (address, handshake, expected) => {
  const { body, heard } = await fetchThrough(address, handshake)
  expect(body).toBe('hello')
  for (const bytes of [...expected, 'GET /page ']) expect(heard).toContain(bytes)
})

it.each([
  ['http://me:secret@', answering('HTTP/1.1 407 No\r\n\r\n')],
  ['socks5://me:secret@', answering('\x05\x02', '\x01\x01')],
])('names the proxy %s that refuses, without its password', async (address, handshake) => {
  // The rejection becomes a value, and the depth makes nested causes print too, so a password
  // inside one of them would show.
  const failure = inspect(await fetchThrough(address, handshake).catch(error => error), { depth: 9 })
  expect(failure).toContain('The proxy 127.0.0.1:')
  expect(failure).not.toContain('secret')
})
