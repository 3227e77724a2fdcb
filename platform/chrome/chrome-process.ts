import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Browser, BrowserContext } from 'playwright-core'
import { ADDRESS_BAR_PAGES } from '../desktop-shell/chromium/address-bar-pages'
import { isProfileInUse } from '../desktop-shell/chromium/profile-owner'
import { runsHeadless } from '../desktop-shell/chromium/runs-headless'
import { localeFallback } from '../desktop-shell/locale-fallback'
import { KEEPER_WISHES, type KeeperReport } from './keeper/note'
import { declineTranslation } from './profile-preferences'
import { reasonOf } from './reason-of'
import { findChrome, freeTabs, type RunningChrome, type Visit, visitChrome } from './running-chrome'

export const CHROME_MISSING = '未检测到本机 Google Chrome，请先安装 Chrome 后再运行应用'

/** For a Chrome that isn't ours, or is just being started or closed by somebody else. */
const OTHERS_CHROME_MS = 15_000
const LETTING_GO_MS = 3_000
const CDP_CONNECT_TIMEOUT_MS = 60_000
const CDP_CONNECT_RETRY_INTERVAL_MS = 250
/** Built code lies as deep below the program's folder as this file. */
const KEEPER = resolve(import.meta.dirname, '../../dist/chrome-keeper/index.js')
/** Attaching to a Chrome that has just started sometimes hangs, and the next attempt works. Each may take longer. */
const ATTEMPT_MS = 3_000

export interface ChromeOptions {
  executable: string
  profile: string
  maximized: boolean
  extensionSwitches?: readonly string[]
  /** A port without a secret, for a foreign executor that attaches by itself. */
  plainPort?: number
  /** A person works in it, so downloads, focus and colours stay Chrome's own. */
  forUser?: boolean
}

export interface OpenChrome extends RunningChrome {
  browser: Browser
  context: BrowserContext
  /** False when it was running before. */
  wasStarted: boolean
  visit: Visit
}

export const shouldDisableChromeSandbox = (): boolean => process.getuid?.() === 0

/** Attaches to the Chrome of a profile, and starts it when it isn't running. */
export async function openChrome(options: ChromeOptions): Promise<OpenChrome> {
  await mkdir(options.profile, { recursive: true, mode: 0o700 })
  const found = await findOrStart(options)
  try {
    const browser = await connectBrowserOverCdp(found, options)
    const [context] = browser.contexts()
    if (context) return { ...found, browser, context }
    await browser.close().catch(() => {})
    throw new Error('CDP 默认上下文不存在，无法接管浏览器会话')
  } catch (error) {
    if (found.wasStarted) await found.visit.end()
    else found.visit.leave()
    throw error
  }
}

/** Resolves when Chrome is gone and its profile is free, or at once when others are at work in it. */
export async function closeChrome({ visit, browser }: OpenChrome): Promise<void> {
  await visit.end()
  await letGoOf(browser)
}

/** Lets go of a Chrome that stays open. */
export async function releaseChrome({ visit, browser }: OpenChrome): Promise<void> {
  await letGoOf(browser)
  visit.leave()
}

const letGoOf = (browser: Browser): Promise<unknown> =>
  Promise.race([browser.close().catch(() => {}), pause(LETTING_GO_MS, undefined, { ref: false })])

const chromeArguments = ({
  profile,
  maximized,
  extensionSwitches = [],
  plainPort,
  forUser,
}: ChromeOptions): string[] => [
  `--user-data-dir=${resolve(profile)}`,
  '--remote-debugging-pipe',
  ...(plainPort ? [`--remote-debugging-port=${plainPort}`] : []),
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

type FoundChrome = Pick<OpenChrome, 'endpoint' | 'wasStarted' | 'visit'>

async function findOrStart(options: ChromeOptions): Promise<FoundChrome> {
  let mayStart = true
  for (const deadline = Date.now() + OTHERS_CHROME_MS; Date.now() < deadline; await pause(50)) {
    const found = await findChrome(options.profile)
    const endpoint = found?.endpoint ?? (mayStart && (await startChrome(options)))
    const visit = endpoint && (await visitChrome({ endpoint }, options.forUser))
    if (visit) return { endpoint, visit, wasStarted: !found }
    // Handed over to one that is just starting or closing, or that the user has opened by hand.
    mayStart = !(await isProfileInUse(options.profile))
  }
  throw new Error('CDP 连接失败: Chrome 没有应答。如果它已经打开，请关闭后重试')
}

/** Answers its endpoint, or nothing when the new Chrome has handed over to one that has the profile open. */
async function startChrome(options: ChromeOptions): Promise<string | undefined> {
  if (!existsSync(options.executable)) throw new Error(CHROME_MISSING)
  // Chrome itself sets damaged preferences right.
  await declineTranslation(options.profile).catch(() => {})
  // The socket of the profile's lock lies in the temporary folder. In a run's own it would not outlive the run.
  const { TMPDIR, TMP, TEMP, ...env } = process.env
  // Without its locale Chrome can't store anything below a folder with a Chinese name.
  Object.assign(env, localeFallback())
  const keeper = spawn(
    process.execPath,
    [KEEPER, resolve(options.profile), options.executable, ...chromeArguments(options)],
    { env, stdio: ['ignore', 'ignore', 'ignore', 'ipc'], detached: true, windowsHide: true },
  )
  // The library loads about as long as Chrome starts.
  void import('playwright-core').catch(() => {})
  const { endpoint, failure } = await new Promise<KeeperReport>(done => {
    keeper.once('message', report => done(report as KeeperReport))
    keeper.once('error', error => done({ failure: error.message }))
    keeper.once('disconnect', () => done({ failure: 'Chrome 在启动时退出' }))
  })
  if (keeper.connected) keeper.disconnect()
  keeper.unref()
  if (failure) throw new Error(`CDP 连接失败: ${failure}`)
  return endpoint
}

async function connectBrowserOverCdp(
  { endpoint, wasStarted, visit }: FoundChrome,
  { forUser }: ChromeOptions,
): Promise<Browser> {
  const { chromium } = await import('playwright-core')
  // The user's tabs are none of a run's business, and a dialog that is open in one of them would keep it out.
  const address = visit.hasPerson && !forUser ? endpoint + KEEPER_WISHES.besideTabs : endpoint
  const deadline = Date.now() + CDP_CONNECT_TIMEOUT_MS
  for (let timeout = ATTEMPT_MS; ; timeout += ATTEMPT_MS) {
    try {
      return await chromium.connectOverCDP(address, { timeout, noDefaults: forUser, isLocal: true })
    } catch (error) {
      // Where nobody listens any more, Chrome is gone.
      if (Date.now() > deadline || String(error).includes('ECONNREFUSED'))
        throw new Error(`CDP 连接失败: ${reasonOf(error)}`)
      // A new Chrome's first page is left to load: the library can't attach to a page without any document either.
      if (!wasStarted) await freeTabs({ endpoint }, visit.isAlone && !visit.hasPerson).catch(() => {})
      await pause(CDP_CONNECT_RETRY_INTERVAL_MS)
    }
  }
}
