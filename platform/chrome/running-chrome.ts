import { on, once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import WebSocket from 'ws'
import { z } from 'zod'
import { KEEPER_NOTE, KEEPER_WISHES, type KeeperNote } from './keeper/note'

/** A Chrome that has answered. */
export interface RunningChrome {
  /** The address of its DevTools socket. It holds a secret. */
  endpoint: string
}

const ANSWER_MS = 3_000
/** The keeper kills a Chrome that doesn't end within a part of this time. */
const CLOSING_MS = 8_000

const Note: z.ZodType<KeeperNote> = z.object({
  profile: z.string(),
  pid: z.number().int().positive(),
  endpoint: z.url(),
})

const Targets = z.object({
  targetInfos: z.array(z.object({ targetId: z.string(), type: z.string(), url: z.string() })),
})
const Session = z.object({ sessionId: z.string() })

export async function findChrome(profile: string): Promise<RunningChrome | null> {
  try {
    const { endpoint, ...note } = Note.parse(JSON.parse(await readFile(join(profile, KEEPER_NOTE), 'utf8')))
    if (note.profile !== resolve(profile)) return null
    process.kill(note.pid, 0)
    // It opens when Chrome has answered.
    const socket = new WebSocket(endpoint, { handshakeTimeout: ANSWER_MS })
    await once(socket, 'open')
    socket.terminate()
    return { endpoint }
  } catch {
    return null
  }
}

/** Resolves when Chrome is gone. It is asked first: killed at once, it would lose the cookies of the last seconds. */
export async function endChrome({ endpoint }: RunningChrome): Promise<void> {
  const socket = new WebSocket(endpoint + KEEPER_WISHES.end).on('error', () => {})
  await once(socket, 'close', { signal: AbortSignal.timeout(CLOSING_MS) }).catch(() => socket.terminate())
}

/** Opens a port by which any program can drive this Chrome, until the present process ends. */
export async function openPlainPort({ endpoint }: RunningChrome): Promise<number> {
  const socket = new WebSocket(endpoint + KEEPER_WISHES.plainPort).on('error', () => {})
  const [port] = await once(socket, 'message')
  return Number(port)
}

/** What its pages are loading from the web is given up. */
export async function stopLoading({ endpoint }: RunningChrome): Promise<void> {
  const socket = new WebSocket(endpoint).on('error', () => {})
  const signal = AbortSignal.timeout(ANSWER_MS)
  let lastId = 0
  async function ask(method: string, params = {}, sessionId?: string): Promise<unknown> {
    const id = ++lastId
    const messages = on(socket, 'message', { signal })
    socket.send(JSON.stringify({ id, method, params, sessionId }))
    for await (const [message] of messages) {
      const answer = JSON.parse(String(message))
      if (answer.id === id) return answer.result
    }
  }
  try {
    await once(socket, 'open', { signal })
    for (const { targetId, type, url } of Targets.parse(await ask('Target.getTargets')).targetInfos) {
      if (type !== 'page' || !url || url.startsWith('chrome:')) continue
      const { sessionId } = Session.parse(await ask('Target.attachToTarget', { targetId, flatten: true }))
      await ask('Page.stopLoading', {}, sessionId)
    }
  } finally {
    socket.terminate()
  }
}
