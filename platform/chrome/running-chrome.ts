import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import WebSocket from 'ws'
import { z } from 'zod'

/** A Chrome that is known to work on a certain profile. */
export interface RunningChrome {
  port: number
  /** The address of its DevTools socket. */
  endpoint: string
  pid: number
}

const ANSWER_MS = 3_000
const CLOSING_MS = 5_000

const Version = z.object({ webSocketDebuggerUrl: z.url() })
const SystemInfo = z.object({ commandLine: z.string() })
const ProcessInfo = z.object({ processInfo: z.array(z.object({ type: z.string(), id: z.number().int().positive() })) })

/** The Chrome of a profile, on the given port or on one that it chose itself. */
export async function findChrome(profile: string, port: number): Promise<RunningChrome | null> {
  const chosen = await readFile(join(profile, 'DevToolsActivePort'), 'utf8').then(Number.parseInt, () => 0)
  for (const candidate of new Set([port, chosen])) {
    const answer = candidate > 0 ? await askChrome(profile, candidate) : null
    if (answer && answer !== 'foreign') return answer
  }
  return null
}

/**
 * Who answers on a port. A Chrome of another profile holds somebody else's logins, and attaching alone would change its
 * settings, so it is only asked for its command line.
 */
export async function askChrome(profile: string, port: number): Promise<RunningChrome | 'foreign' | null> {
  try {
    const reply = await fetch(`http://127.0.0.1:${port}/json/version`, { signal: AbortSignal.timeout(ANSWER_MS) })
    const endpoint = `ws://127.0.0.1:${port}${new URL(Version.parse(await reply.json()).webSocketDebuggerUrl).pathname}`
    const [system, processes] = await command(endpoint, ['SystemInfo.getInfo', 'SystemInfo.getProcessInfo'])
    // The arguments are joined by blanks, and on Windows some are quoted.
    const line = `${SystemInfo.parse(system).commandLine} --`.replaceAll('"', '')
    if (!line.includes(`--user-data-dir=${resolve(profile)} --`.replaceAll('"', ''))) return 'foreign'
    const pid = ProcessInfo.parse(processes).processInfo.find(({ type }) => type === 'browser')?.id
    return pid ? { port, endpoint, pid } : null
  } catch {
    return null
  }
}

/** Resolves when Chrome is gone. It is asked first: killed at once, it would lose the cookies of the last seconds. */
export async function endChrome({ endpoint, pid }: RunningChrome): Promise<void> {
  const deadline = Date.now() + CLOSING_MS
  // Chrome often hangs up before it answers.
  await command(endpoint, ['Browser.close']).catch(() => {})
  if (await hasEnded(pid, deadline)) return
  killChrome(pid)
  await hasEnded(pid, Date.now() + ANSWER_MS)
}

/** Its helper processes end with it. */
export function killChrome(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL')
  } catch {
    // Gone already.
  }
}

async function hasEnded(pid: number, deadline: number): Promise<boolean> {
  while (await isRunning(pid)) {
    if (Date.now() > deadline) return false
    await pause(15)
  }
  return true
}

async function isRunning(pid: number): Promise<boolean> {
  try {
    process.kill(pid, 0)
  } catch {
    return false
  }
  // A Chrome that outlived its starter stays listed until the system collects it.
  const state = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '')
  return !state.includes(') Z ')
}

async function command(endpoint: string, methods: string[]): Promise<unknown[]> {
  const socket = new WebSocket(endpoint).on('error', () => {})
  const hungUp = new AbortController()
  const timer = setTimeout(() => hungUp.abort(), ANSWER_MS)
  socket.once('close', () => hungUp.abort())
  try {
    await once(socket, 'open', { signal: hungUp.signal })
    const results: unknown[] = []
    for (const [id, method] of methods.entries()) {
      socket.send(JSON.stringify({ id, method }))
      const [answer] = await once(socket, 'message', { signal: hungUp.signal })
      results.push(JSON.parse(String(answer)).result)
    }
    return results
  } finally {
    clearTimeout(timer)
    socket.terminate()
  }
}
