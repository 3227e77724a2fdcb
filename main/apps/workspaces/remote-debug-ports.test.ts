/*
 * Tests the choice of ports against three plain collections that play the repository and the
 * probes, then the real probes against a local HTTP server. `service()` builds a new instance over
 * the shared collections, so a port saved in `ports` outlives the instance, while the port of a
 * code that isn't in there is known only to the instance that gave it.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { beforeEach, describe, expect, it } from 'vitest'
import type { BusinessWorkspace } from '../../../common/apps/workspace-apps'
import { LONGEST_WAIT_MS } from '../../../tests/time-limits'
import {
  buildStablePortSeed,
  isChromeCdpPort,
  isPortAvailable,
  WorkspaceRemoteDebugPortService,
} from './remote-debug-ports'

const ports = new Map<string, number | null>()
const busy = new Set<number>()
const chromes = new Set<number>()
const service = () =>
  new WorkspaceRemoteDebugPortService(
    {
      // A code missing from `ports` is no partner's; one with null is a partner still without a
      // port.
      getWorkspace: wkpCode =>
        ports.has(wkpCode) ? ({ wkpCode, remoteDebugPort: ports.get(wkpCode) } as BusinessWorkspace) : null,
      setRemoteDebugPort: (wkpCode, port) => ports.set(wkpCode, port),
      findWorkspacesByRemoteDebugPort: port =>
        [...ports].filter(([, held]) => held === port).map(([wkpCode]) => ({ wkpCode }) as BusinessWorkspace),
      listAssignedRemoteDebugPorts: () => [...ports.values()].flatMap(port => port ?? []),
    },
    { isPortAvailable: async port => !busy.has(port), isChromeCdpPort: async port => chromes.has(port) },
  )

beforeEach(() => {
  for (const collection of [ports, busy, chromes]) collection.clear()
})

// These numbers are fixed because a changed formula would send codes without a saved port
// elsewhere.
it.each([
  ['abc', 38354],
  ['W1', 38746],
  ['default', 39905],
])('the search for the port of %s begins at %i', (wkpCode, seed) => {
  expect(buildStablePortSeed(wkpCode)).toBe(seed)
})

describe("a partner's port", () => {
  const now = { requireAvailable: true }

  it('stays while it works, also behind a Chrome of an earlier run', async () => {
    ports.set('W1', 39000)
    busy.add(39000)
    // Without `requireAvailable` the probes aren't asked, so a busy port stays.
    expect(await service().resolveUsableRemoteDebugPort('W1')).toBe(39000)
    chromes.add(39000)
    expect(await service().resolveUsableRemoteDebugPort('W1', now)).toBe(39000)
    chromes.clear()
    // With Chrome gone, 39000 is merely busy, and the search begins at the seed of W1.
    expect(await service().resolveUsableRemoteDebugPort('W1', now)).toBe(38746)
    expect(ports.get('W1')).toBe(38746)
  })

  it.each([
    ['outside the range', { W1: 9229 }, 38746],
    ["also another partner's", { W1: 39000, W2: 39000 }, 38746],
    ['missing, and the first choice is taken', { W1: null, W2: 38746 }, 38747],
  ])('is chosen anew when it is %s', async (_case, stored, port) => {
    for (const [wkpCode, held] of Object.entries(stored)) ports.set(wkpCode, held)
    expect(await service().resolveUsableRemoteDebugPort('W1')).toBe(port)
  })

  it('is never that of another resolution at the same time', async () => {
    // Both codes begin their search at the same port.
    const [one, other] = ['Aa', 'BB']
    expect(buildStablePortSeed(one)).toBe(buildStablePortSeed(other))
    // Both calls need the same instance, as the queue and the memory for such codes belong to it.
    // The search starts at 38112 for both, so the second one moves on to 38113.
    const both = service()
    const found = await Promise.all([one, other].map(code => both.resolveUsableRemoteDebugPort(code)))
    expect(new Set(found).size).toBe(2)
    // A failed resolution must not block those queued after it.
    await expect(both.resolveUsableRemoteDebugPort(' ')).rejects.toThrow('缺少 wkpCode 参数')
    expect(await both.resolveUsableRemoteDebugPort(one)).toBe(found[0])
  })
})

it('tells a Chrome from any other program', async () => {
  let reply = '{"Browser": "Chrome/1"}'
  const server = createServer((_request, response) => response.end(reply))
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  expect([await isPortAvailable(port), await isChromeCdpPort(port, LONGEST_WAIT_MS)]).toEqual([false, true])
  // The loop assigns the outer `reply`, which the server reads at each request. The last text
  // exceeds the limit of 8192 characters.
  for (reply of ['{"Browser": 1}', 'hello', `{"Browser": "${'x'.repeat(9000)}"}`]) {
    expect(await isChromeCdpPort(port)).toBe(false)
  }
  // A connection kept alive by fetch could otherwise hold up `close`.
  server.closeAllConnections()
  await new Promise(resolve => server.close(resolve))
  expect([await isPortAvailable(port), await isChromeCdpPort(port)]).toEqual([true, false])
})
