/*
 * Finds a local port for a code, keeps it while it is usable and searches for another one
 * otherwise. Requests pass through a queue, where the held port is looked up and tested before a
 * search begins at a number computed from the code. A partner's port is saved in the repository,
 * that of another code in memory. The queue matters because a port counts as taken only once it is
 * saved.
 */
import { createServer } from 'node:net'
import { log } from '../../logging/product-log'
import { timeSlices } from '../../store/time-slices'
import type { WorkspaceCacheRepository } from './workspace-cache-repository'

const MIN_REMOTE_DEBUG_PORT = 38000
const MAX_REMOTE_DEBUG_PORT = 39999
/**
 * Both ends belong to the range: 39999 - 38000 + 1 = 2000.
 */
const PORT_COUNT = MAX_REMOTE_DEBUG_PORT - MIN_REMOTE_DEBUG_PORT + 1

/**
 * Counted in characters of the decoded text, not in bytes.
 */
const LONGEST_VERSION_REPLY = 8192

type Cache = Pick<
  WorkspaceCacheRepository,
  'getWorkspace' | 'setRemoteDebugPort' | 'findWorkspacesByRemoteDebugPort' | 'listAssignedRemoteDebugPorts'
>

/** Gives each partner's Chrome a port of its own, the same one at every start. */
export class WorkspaceRemoteDebugPortService {
  /** For codes that are no partner's. They are forgotten with the process. */
  private readonly otherPorts = new Map<string, number>()
  private lastResolution: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly cache: Cache,
    private readonly probes = { isPortAvailable, isChromeCdpPort },
  ) {}

  /** `requireAvailable` asks for a port that is free now or on which the partner's Chrome answers. */
  resolveUsableRemoteDebugPort(wkpCode: string, { requireAvailable = false } = {}): Promise<number> {
    // One after another: between its probes a resolution can't see which port another one is about to take.
    const resolution = this.lastResolution.then(() => this.resolve(wkpCode.trim(), requireAvailable))
    // The queue drops the failure, but the caller still gets it from `resolution`. Without the
    // catch, one rejection would fail every later request.
    this.lastResolution = resolution.catch(() => undefined)
    return resolution
  }

  async ensureWorkspacePorts(wkpCodes: readonly string[]): Promise<void> {
    const pause = timeSlices()
    for (const wkpCode of wkpCodes) {
      // Without `requireAvailable`, a port that is in range and held by nobody else is kept
      // unprobed.
      await this.resolveUsableRemoteDebugPort(wkpCode)
      await pause()
    }
  }

  private async resolve(wkpCode: string, requireAvailable: boolean): Promise<number> {
    if (!wkpCode) throw new Error('缺少 wkpCode 参数')
    const workspace = this.cache.getWorkspace(wkpCode)
    const currentPort = workspace?.remoteDebugPort ?? this.otherPorts.get(wkpCode)
    if (currentPort && (await this.isUsable(currentPort, wkpCode, requireAvailable))) return currentPort

    const port = await this.allocate(wkpCode)
    if (workspace) this.cache.setRemoteDebugPort(wkpCode, port)
    else this.otherPorts.set(wkpCode, port)
    if (currentPort && currentPort !== port) {
      log.warn(`[workspace-port] 端口冲突自动改派 wkpCode=${wkpCode} old=${currentPort} new=${port}`)
    } else {
      log.info(`[workspace-port] 首次分配端口 wkpCode=${wkpCode} port=${port}`)
    }
    return port
  }

  private async isUsable(port: number, wkpCode: string, requireAvailable: boolean): Promise<boolean> {
    if (port < MIN_REMOTE_DEBUG_PORT || port > MAX_REMOTE_DEBUG_PORT) return false
    if (this.cache.findWorkspacesByRemoteDebugPort(port).some(holder => holder.wkpCode !== wkpCode)) return false
    if (this.otherPortsBut(wkpCode).includes(port)) return false
    if (!requireAvailable || (await this.probes.isPortAvailable(port))) return true
    if (!(await this.probes.isChromeCdpPort(port))) return false
    log.info(`[workspace-port] 端口 ${port} 处于 Chrome 浏览器运行中，保留复用该端口`)
    return true
  }

  private async allocate(wkpCode: string): Promise<number> {
    // A partner's own saved port is in this set too, so one just found unusable isn't picked
    // again.
    const usedPorts = new Set([...this.cache.listAssignedRemoteDebugPorts(), ...this.otherPortsBut(wkpCode)])
    const seed = buildStablePortSeed(wkpCode)
    for (let offset = 0; offset < PORT_COUNT; offset++) {
      // Wraps around at the upper end: from seed 39905, offset 94 gives 39999 and offset 95 gives
      // 38000.
      const port = MIN_REMOTE_DEBUG_PORT + ((seed - MIN_REMOTE_DEBUG_PORT + offset) % PORT_COUNT)
      if (usedPorts.has(port)) continue
      if (await this.probes.isPortAvailable(port)) return port
      // Only at the seed does a running Chrome count, since that number follows from the code. On
      // any later port nothing ties it to this code.
      if (port === seed && (await this.probes.isChromeCdpPort(port))) {
        log.info(`[workspace-port] 种子端口 ${port} 处于 Chrome 浏览器运行中，直接复用`)
        return port
      }
    }
    throw new Error('未找到可用的远程调试端口')
  }

  private otherPortsBut(wkpCode: string): number[] {
    return [...this.otherPorts].filter(([code]) => code !== wkpCode).map(([, port]) => port)
  }
}

/** Where the search for a port begins. It rests on the code alone, so a lost database leads to the same ports. */
export function buildStablePortSeed(wkpCode: string): number {
  let hash = 0
  // The remainder at each step keeps the product small enough to be exact. For 'abc' the hash goes
  // 97, 3105, 96354; the last leaves 354 of 2000, so the seed is 38354.
  for (const character of wkpCode) hash = (hash * 31 + character.charCodeAt(0)) % 2 ** 32
  return MIN_REMOTE_DEBUG_PORT + (hash % PORT_COUNT)
}

export function isPortAvailable(port: number): Promise<boolean> {
  return new Promise(resolve => {
    const server = createServer().unref()
    server.once('error', () => resolve(false))
    // Answers only after closing, so that the port is free again when the caller hears of it. The
    // result holds for that moment.
    server.listen(port, '127.0.0.1', () => server.close(() => resolve(true)))
  })
}

/** Whether a Chrome answers on the port, and not just any program. */
export async function isChromeCdpPort(port: number, timeoutMs = 800): Promise<boolean> {
  try {
    // The time limit also covers reading the body, so a program that answers slowly without end
    // can't hold up the queue.
    const reply = await fetch(`http://127.0.0.1:${port}/json/version`, { signal: AbortSignal.timeout(timeoutMs) })
    if (reply.status !== 200 || !reply.body) return false
    let text = ''
    for await (const part of reply.body.pipeThrough(new TextDecoderStream())) {
      text += part
      // Checked after each part, so an endless reply is given up early.
      if (text.length > LONGEST_VERSION_REPLY) return false
    }
    const version: unknown = JSON.parse(text)
    if (typeof version !== 'object' || version === null) return false
    const members = ['Browser', 'Protocol-Version', 'webSocketDebuggerUrl']
    // One of these as text is enough; `{"Browser": 1}` fails.
    return members.some(member => typeof Reflect.get(version, member) === 'string')
  } catch {
    return false
  }
}
