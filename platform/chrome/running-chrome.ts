import { on, once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import WebSocket from 'ws'
import { z } from 'zod'
import { KEEPER_NOTE, KEEPER_WISHES, type KeeperNote, type VisitNews } from './keeper/note'

/** A Chrome that has answered. */
export interface RunningChrome {
  /** The address of its DevTools socket. It holds a secret. */
  endpoint: string
}

const ANSWER_MS = 3_000
const TAB_MS = 3_000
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

/** A stay in a Chrome. Nobody else ends it meanwhile. */
export interface Visit extends VisitNews {
  leave(): void
  /**
   * Leaves a Chrome that isn't needed any more. Resolves when it is gone, or at once when others are at work in it: then
   * it ends with the last of them. It is asked first: killed at once, it would lose the cookies of the last seconds.
   */
  end(): Promise<void>
}

/** Nothing when Chrome is ending or gone. */
export async function visitChrome({ endpoint }: RunningChrome, isPerson = false): Promise<Visit | null> {
  const wish = isPerson ? KEEPER_WISHES.visitOfPerson : KEEPER_WISHES.visit
  const socket = new WebSocket(endpoint + wish, { handshakeTimeout: ANSWER_MS }).on('error', () => {})
  const visit: Visit = {
    hasPerson: false,
    isAlone: false,
    leave: () => socket.close(),
    async end() {
      if (socket.readyState !== WebSocket.OPEN) return
      socket.send('end')
      await once(socket, 'close', { signal: AbortSignal.timeout(CLOSING_MS) }).catch(() => socket.terminate())
    },
  }
  const isIn = new Promise<boolean>(done => {
    socket.once('message', () => done(true)).once('close', () => done(false))
  })
  // The keeper's own words.
  socket.on('message', news => Object.assign(visit, JSON.parse(String(news))))
  return (await isIn) ? visit : null
}

/** Whether the user works, or has worked, in the Chrome of a profile. */
export async function isUsedByPerson(profile: string): Promise<boolean> {
  const chrome = await findChrome(profile)
  const visit = chrome && (await visitChrome(chrome))
  visit?.leave()
  return visit?.hasPerson ?? false
}

/** For a Chrome that its run has left behind. Others who are at work in it keep it. */
export const endChrome = async (chrome: RunningChrome): Promise<void> => (await visitChrome(chrome))?.end()

/** Opens a port by which any program can drive this Chrome, until the present process ends. */
export async function openPlainPort({ endpoint }: RunningChrome): Promise<number> {
  const socket = new WebSocket(endpoint + KEEPER_WISHES.plainPort).on('error', () => {})
  const [port] = await once(socket, 'message')
  return Number(port)
}

/**
 * The library can't attach while a tab waits for a silent site, shows a dialog or runs an endless script, as a run may
 * leave it. Only tabs in which nobody works may be led away from their page.
 */
export async function freeTabs({ endpoint }: RunningChrome, mayLeadAway: boolean): Promise<void> {
  const socket = new WebSocket(endpoint).on('error', () => {})
  let lastId = 0
  async function ask(method: string, params = {}, sessionId?: string): Promise<unknown> {
    const id = ++lastId
    const messages = on(socket, 'message', { signal: AbortSignal.timeout(TAB_MS) })
    socket.send(JSON.stringify({ id, method, params, sessionId }))
    for await (const [message] of messages) {
      const answer = JSON.parse(String(message))
      if (answer.id === id) return answer.result
    }
  }
  async function free(targetId: string): Promise<void> {
    const { sessionId } = Session.parse(await ask('Target.attachToTarget', { targetId, flatten: true }))
    const answers = () => ask('Runtime.evaluate', { expression: '1' }, sessionId).then(Boolean, () => false)
    await ask('Page.stopLoading', {}, sessionId).catch(() => {})
    if (!mayLeadAway || (await answers())) return
    // No command closes a dialog that opened while nobody was attached.
    await ask('Page.navigate', { url: 'about:blank' }, sessionId).catch(() => {})
    if (await answers()) return
    // Without any tab Chrome would end.
    await ask('Target.createTarget', { url: 'about:blank' })
    await ask('Target.closeTarget', { targetId })
  }
  try {
    await once(socket, 'open', { signal: AbortSignal.timeout(ANSWER_MS) })
    const { targetInfos } = Targets.parse(await ask('Target.getTargets'))
    const tabs = targetInfos.filter(({ type, url }) => type === 'page' && url && !url.startsWith('chrome:'))
    await Promise.allSettled(tabs.map(({ targetId }) => free(targetId)))
  } finally {
    socket.terminate()
  }
}
