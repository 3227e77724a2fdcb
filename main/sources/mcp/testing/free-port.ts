import { once } from 'node:events'
import { createServer } from 'node:net'

/** Below those that the system hands out, or somebody else could get the port before its server has started. */
let nextPort = 11_000 + ((process.pid * 7) % 10_000)

/** For servers of others, which take their port from the environment and don't tell one that they chose. */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = nextPort++
    const server = createServer()
    const isFree = await new Promise(done => {
      server.once('error', () => done(false)).listen(port, '127.0.0.1', () => done(true))
    })
    if (!isFree) continue
    await once(server.close(), 'close')
    return port
  }
}
