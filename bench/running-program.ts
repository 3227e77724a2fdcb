import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFile, rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright-core'
import type { AuthProfile } from '../common/apps/account'
import type { AiApi } from '../common/ipc/window'
import { type Cloud, startCloud } from '../platform/cloud/server'
import { evaluateUnwatched } from './unwatched-page'

const PROGRAM = resolve(import.meta.dirname, '../dist/main/index.js')
const PHONE = '13800138000'

export interface RunningProgram {
  readonly page: Page
  /** Asks the main process as the pages do, by a method of `aiApi`. */
  ask<Method extends keyof AiApi>(
    method: Method,
    ...args: Parameters<AiApi[Method]>
  ): Promise<Awaited<ReturnType<AiApi[Method]>>>
  /** From the start of the process until a partner can be opened. */
  readonly shownAfter: number
  readonly cloud: Cloud
  /**
   * Runs a script in the page as its user has it. While Playwright listens, the page copies each message of the main
   * process for it, which takes far longer than reading a large one. `page` is of no use afterwards.
   */
  unwatched<T>(expression: string): Promise<T>
  quit(): Promise<void>
}

/** The built program on a data folder of its own, with its cloud beside it and somebody with so many partners signed in. */
export async function runProgram(
  folder: string,
  partners = 1,
  environment: Record<string, string> = {},
  modelPace = 0,
): Promise<RunningProgram> {
  const cloud = await startCloud({ port: 0, dataFolder: join(folder, 'cloud'), modelPace })
  const userData = join(folder, 'user')
  const portFile = join(userData, 'chromium/DevToolsActivePort')
  await rm(portFile, { force: true })
  const startedAt = performance.now()
  const program = spawn(process.execPath, [PROGRAM], {
    stdio: 'ignore',
    env: {
      ...process.env,
      HOME: join(folder, 'home'),
      KORVANE_USER_DATA: userData,
      KORVANE_CLOUD_URL: cloud.url,
      KORVANE_CLOUD_DATA: join(folder, 'cloud'),
      KORVANE_HEADLESS: '1',
      KORVANE_DEBUG_PORT: '0',
      // Without a real Python, no environment is made for it.
      DRELLIS_PYTHON_BASE: process.execPath,
      ...environment,
    },
  })
  const ended = once(program, 'exit')
  const hasEnded = ended.then((): never => {
    throw new Error('The program ended before it showed its window.')
  })
  const browser = await Promise.race([connect(portFile), hasEnded])
  hasEnded.catch(() => {})
  const [context] = browser.contexts()
  const page = context?.pages()[0] ?? (await context?.waitForEvent('page'))
  if (!page) throw new Error('The program shows no page.')
  const partner = page.getByRole('button', { name: '开始任务', exact: true }).first()
  const signInForm = page.getByRole('button', { name: '登录', exact: true })
  await partner.or(signInForm).waitFor()
  if (await signInForm.isVisible()) await signIn(page, cloud, partners)
  await partner.waitFor()
  return {
    page,
    cloud,
    ask: (method, ...args) => page.evaluate(`aiApi.${method}(...${JSON.stringify(args)})`),
    shownAfter: performance.now() - startedAt,
    async unwatched(expression) {
      await browser.close()
      return evaluateUnwatched(await debuggingAddress(portFile), expression)
    },
    async quit() {
      await browser.close()
      program.kill('SIGTERM')
      await ended
      await cloud.close()
    },
  }
}

const connect = async (portFile: string): Promise<Browser> => chromium.connectOverCDP(await debuggingAddress(portFile))

async function debuggingAddress(portFile: string): Promise<string> {
  for (;;) {
    const [port] = (await readFile(portFile, 'utf8').catch(() => '')).split('\n')
    if (port) return `http://127.0.0.1:${port}`
    await pause(10)
  }
}

async function signIn(page: Page, cloud: Cloud, partners: number): Promise<void> {
  const ask = async (path: string, request: object): Promise<AuthProfile> => {
    const reply = await fetch(cloud.url + path, { method: 'POST', body: JSON.stringify(request) })
    return ((await reply.json()) as { result: AuthProfile }).result
  }
  await ask('/user/message', { type: 1, phone: PHONE })
  const [message] = cloud.inbox.read()
  const profile = await ask('/user/login', { loginType: 1, type: 1, phone: PHONE, messageCode: message?.code })
  cloud.switches.addPartners(PHONE, partners)
  await page.evaluate(`genericChannelBridge.invoke('auth:set-profile', ${JSON.stringify(profile)})`)
  await page.reload()
}
