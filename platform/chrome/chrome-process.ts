import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { createServer } from 'node:net'
import { resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Browser, BrowserContext } from 'playwright-core'
import { ADDRESS_BAR_PAGES } from '../desktop-shell/chromium/address-bar-pages'
import { runsHeadless } from '../desktop-shell/chromium/runs-headless'
import { reasonOf } from './reason-of'
import { askChrome, endChrome, findChrome, killChrome, type RunningChrome } from './running-chrome'

export const CHROME_MISSING = '未检测到本机 Google Chrome，请先安装 Chrome 后再运行应用'

const CDP_CONNECT_TIMEOUT_MS = 15_000
const CDP_CONNECT_RETRY_INTERVAL_MS = 250
/** Attaching to a Chrome that has just started sometimes hangs, and the next attempt works. */
const ATTEMPT_MS = 3_000

export interface ChromeOptions {
  executable: string
  profile: string
  /** Only a wish: when it is 0 or taken, Chrome chooses one. */
  port: number
  maximized: boolean
  extensionSwitches?: readonly string[]
  /** A person works in it, so downloads, focus and colours stay Chrome's own. */
  forUser?: boolean
}

export interface OpenChrome extends RunningChrome {
  browser: Browser
  context: BrowserContext
  /** False when it was running before. */
  wasStarted: boolean
}

export const shouldDisableChromeSandbox = (): boolean => process.getuid?.() === 0

/** Attaches to the Chrome of a profile, and starts it when it isn't running. */
export async function openChrome(options: ChromeOptions): Promise<OpenChrome> {
  await mkdir(options.profile, { recursive: true, mode: 0o700 })
  const found = await findChrome(options.profile, options.port)
  // The library loads about as long as Chrome starts.
  const running = found ?? (await startChrome(options, () => void import('playwright-core').catch(() => {})))
  try {
    const browser = await connectBrowserOverCdp(running.endpoint, options.forUser)
    const [context] = browser.contexts()
    if (context) return { ...running, browser, context, wasStarted: !found }
    await browser.close().catch(() => {})
    throw new Error('CDP 默认上下文不存在，无法接管浏览器会话')
  } catch (error) {
    if (!found) killChrome(running.pid)
    throw error
  }
}

/** Resolves when Chrome is gone and its profile is free. */
export async function closeChrome(chrome: OpenChrome): Promise<void> {
  await endChrome(chrome)
  await releaseChrome(chrome)
}

/** Lets go of a Chrome that stays open. */
export const releaseChrome = ({ browser }: OpenChrome): Promise<void> => browser.close().catch(() => {})

const chromeArguments = (
  { profile, maximized, extensionSwitches = [], forUser }: ChromeOptions,
  port: number,
): string[] => [
  `--user-data-dir=${resolve(profile)}`,
  `--remote-debugging-port=${port}`,
  '--remote-debugging-address=127.0.0.1',
  '--no-first-run',
  '--no-default-browser-check',
  ...(shouldDisableChromeSandbox() ? ['--no-sandbox'] : []),
  ...(maximized ? ['--start-maximized'] : []),
  '--lang=zh-CN',
  ...extensionSwitches,
  // The library loses the frames of a page that comes back out of this cache.
  ...(forUser ? [] : ['--disable-back-forward-cache']),
  ...(runsHeadless() ? ['--headless=new'] : []),
  ...(forUser && !runsHeadless() ? [] : [`--disable-features=${ADDRESS_BAR_PAGES}`]),
  // The usual first page takes long to load, and a run leaves it at once.
  ...(forUser ? [] : ['about:blank']),
]

async function startChrome(options: ChromeOptions, meanwhile: () => void): Promise<RunningChrome> {
  if (!existsSync(options.executable)) throw new Error(CHROME_MISSING)
  const port = options.port > 0 && (await isFree(options.port)) ? options.port : 0
  // The socket of the profile's lock lies in the temporary folder. In a run's own it would not outlive the run.
  const { TMPDIR, TMP, TEMP, ...env } = process.env
  const child = spawn(options.executable, chromeArguments(options, port), {
    env,
    stdio: 'ignore',
    detached: true,
    windowsHide: true,
  })
  let failure = ''
  const ended = new Promise<void>(done => {
    child.once('error', error => {
      failure = error.message
      done()
    })
    // Exit code 0 is no failure yet: the process may have handed over to a Chrome that is still starting.
    child.once('exit', (code, signal) => {
      if (code !== 0) failure = `Chrome 在启动时退出（${signal ?? code}）`
      done()
    })
  })
  child.unref()
  meanwhile()

  for (const deadline = Date.now() + CDP_CONNECT_TIMEOUT_MS; !failure && Date.now() < deadline; await pause(30)) {
    const answer = port ? await askChrome(options.profile, port) : await findChrome(options.profile, 0)
    if (!answer) continue
    if (answer !== 'foreign') return answer
    // Another Chrome was quicker to take the port.
    child.ref()
    child.kill('SIGKILL')
    await ended
    return startChrome({ ...options, port: 0 }, meanwhile)
  }
  child.kill('SIGKILL')
  throw new Error(`CDP 连接失败: ${failure || 'Chrome 没有应答。如果它已经打开，请关闭后重试'}`)
}

async function connectBrowserOverCdp(endpoint: string, noDefaults = false): Promise<Browser> {
  const { chromium } = await import('playwright-core')
  const deadline = Date.now() + CDP_CONNECT_TIMEOUT_MS
  for (;;) {
    try {
      return await chromium.connectOverCDP(endpoint, { timeout: ATTEMPT_MS, noDefaults })
    } catch (error) {
      if (Date.now() > deadline) throw new Error(`CDP 连接失败: ${reasonOf(error)}`)
      await pause(CDP_CONNECT_RETRY_INTERVAL_MS)
    }
  }
}

const isFree = (port: number): Promise<boolean> =>
  new Promise(done => {
    const server = createServer().once('error', () => done(false))
    server.listen(port, '127.0.0.1', () => server.close(() => done(true)))
  })
