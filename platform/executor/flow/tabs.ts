import { setTimeout as pause } from 'node:timers/promises'
import type { BrowserContext, CDPSession, Download, Frame, Page, Request } from 'playwright-core'
import type { OpenChrome } from '../../chrome/chrome-process'
import { reasonOf } from '../../chrome/reason-of'
import type { ResultFolder } from '../output/result-folder'
import type { Reporter } from '../reporter'
import { RunFailure, within } from './interruptions'

const BLANK = 'about:blank'
const ACTION_MS = 10_000
const ERROR_PAGE_MS = 3_000
/** How long after a click the page may take to begin something. */
const REACTION_MS = 100
const MOST_STEPS_BACK = 20

/** Where a run is in Chrome: its tab, the addresses it has tried, and the downloads it has begun. */
export class Tabs {
  /** How the dialogs of pages are answered. */
  acceptsDialogs = false
  hasTriedAddress = false
  hasReachedAddress = false
  /** How often the run has gone back to a page. */
  returns = 0
  private unreachable?: string
  private readonly downloads = new Set<Promise<void>>()
  private downloadCount = 0

  private constructor(
    private readonly context: BrowserContext,
    private readonly devtools: CDPSession,
    private current: Page,
    private readonly folder: ResultFolder,
    private readonly reporter: Reporter,
  ) {
    context.setDefaultTimeout(ACTION_MS)
    context.on('dialog', dialog => {
      const answer = this.acceptsDialogs || dialog.type() === 'beforeunload' ? dialog.accept() : dialog.dismiss()
      // Somebody at the screen may have answered first.
      answer.catch(() => {})
    })
    const watch = (page: Page) => page.on('download', download => this.save(download))
    context.pages().forEach(watch)
    context.on('page', watch)
  }

  static async open({ browser, context }: OpenChrome, folder: ResultFolder, reporter: Reporter): Promise<Tabs> {
    const devtools = await browser.newBrowserCDPSession()
    await devtools.send('Target.setDiscoverTargets', { discover: true })
    return new Tabs(context, devtools, context.pages().at(-1) ?? (await context.newPage()), folder, reporter)
  }

  /** After a tab has closed itself, the run goes on in the newest one left. */
  get page(): Page {
    const page = this.current.isClosed() ? this.context.pages().at(-1) : this.current
    if (!page) throw new RunFailure('Chrome 已被关闭，运行无法继续')
    this.current = page
    return page
  }

  /** A blank page stands for an address that could not be reached. */
  get isUnreachable(): boolean {
    return this.unreachable !== undefined && this.page.url() === BLANK
  }

  get address(): string {
    return (this.isUnreachable && this.unreachable) || this.page.url()
  }

  /** A page that has begun to arrive is taken as it stands when the time is over. */
  async visit(address: string, seconds: number): Promise<void> {
    const { page, downloadCount } = this
    const timeLeft = countDown(seconds)
    this.unreachable = undefined
    this.hasTriedAddress ||= address !== BLANK
    try {
      await page.goto(address, { waitUntil: 'commit', timeout: timeLeft() })
      await loaded(page, timeLeft)
    } catch (error) {
      const reason = reasonOf(error)
      if (!reason.includes('Download is starting')) return this.leaveUnreachable(address, reason)
      await until(() => this.downloadCount > downloadCount, timeLeft)
    }
    this.hasReachedAddress ||= address !== BLANK
  }

  /** The address counts as one that could not be reached. */
  refuse(address: string, reason: string): Promise<void> {
    this.hasTriedAddress = true
    return this.leaveUnreachable(address, reason)
  }

  /** Does something to the page, then waits for the page or the tab that this began, if any. */
  async follow(act: () => Promise<void>, seconds: number, page = this.page): Promise<void> {
    const { context, devtools, downloadCount } = this
    const before = context.pages()
    const loading = new Set<Frame>()
    const navigated = new Set<Frame>()
    let opensTab = false
    const onTarget = ({ targetInfo }: { targetInfo: { type: string } }) => {
      opensTab ||= targetInfo.type === 'page'
    }
    const onRequest = (request: Request) => request.isNavigationRequest() && loading.add(request.frame())
    const onFailed = (request: Request) => request.isNavigationRequest() && loading.delete(request.frame())
    const onNavigated = (frame: Frame) => loading.delete(frame) && navigated.add(frame)
    // The library tells of a tab only when its page has begun to arrive; Chrome tells at once.
    devtools.on('Target.targetCreated', onTarget)
    page.on('request', onRequest).on('requestfailed', onFailed).on('framenavigated', onNavigated)
    page.on('framedetached', onNavigated)
    try {
      if (page !== this.current) await this.show(page)
      await act()
      const timeLeft = countDown(seconds)
      // The page's own clock, so that a busy machine gives it as many turns as an idle one.
      await within(seconds, page.evaluate(`new Promise(done => setTimeout(done, ${REACTION_MS}))`)).catch(() => {})
      const newTab = () => context.pages().findLast(tab => !before.includes(tab))
      const hasArrived = () => (opensTab ? newTab() !== undefined : loading.size === 0)
      await until(() => hasArrived() || this.downloadCount > downloadCount || page.isClosed(), timeLeft)
      const tab = newTab()
      if (tab && this.downloadCount === downloadCount) {
        await this.show(tab)
        await loaded(tab, timeLeft)
      }
      for (const frame of navigated) await loaded(frame, timeLeft)
    } finally {
      devtools.off('Target.targetCreated', onTarget)
      page.off('request', onRequest).off('requestfailed', onFailed).off('framenavigated', onNavigated)
      page.off('framedetached', onNavigated)
    }
  }

  /** Remembers where the run is. The answer leads back there, and tells whether that meant going back in history. */
  mark(): () => Promise<boolean> {
    const { page, context } = this
    const tabs = context.pages()
    const address = page.url()
    return async () => {
      for (const tab of context.pages()) if (!tabs.includes(tab)) await tab.close()
      if (this.current !== page) await this.show(page)
      if (page.url() === address) return false
      for (let steps = 0, last = ''; steps < MOST_STEPS_BACK && ![address, last].includes(page.url()); steps++) {
        last = page.url()
        await page.goBack({ waitUntil: 'commit' }).catch(() => {})
      }
      // A page can take the list's place in the history.
      if (page.url() !== address) await page.goto(address, { waitUntil: 'commit' })
      // A page that comes back out of Chrome's cache doesn't report that it has loaded.
      await page.waitForFunction(() => Reflect.get(globalThis, 'document').readyState === 'complete').catch(() => {})
      this.returns++
      return true
    }
  }

  async downloadsFinished(seconds: number): Promise<void> {
    await within(seconds, Promise.all(this.downloads))
  }

  private async show(page: Page): Promise<void> {
    this.current = page
    await page.bringToFront().catch(() => {})
  }

  private async leaveUnreachable(address: string, reason: string): Promise<void> {
    const { page } = this
    const code = /net::\w+/.exec(reason)?.[0]
    this.reporter.warn(`无法打开 ${address}：${code ?? (reason.includes('Timeout') ? '网站没有及时响应' : reason)}`)
    // Chrome's error page has a heading like any real page. It arrives after the failure, and would cut off the next visit.
    if (code && code !== 'net::ERR_ABORTED')
      await page.waitForURL(/^chrome-error:/, { timeout: ERROR_PAGE_MS }).catch(() => {})
    await page.goto(BLANK).catch(() => page.goto(BLANK))
    this.unreachable = address
  }

  private save(download: Download): void {
    this.downloadCount++
    const saving = download
      .path()
      .then(() => this.folder.add(download.suggestedFilename(), '下载的文件', path => download.saveAs(path)))
      .then(
        path => this.reporter.log(`已下载：${path}`),
        error => this.reporter.warn(`下载失败：${reasonOf(error)}`),
      )
      .finally(() => this.downloads.delete(saving))
    this.downloads.add(saving)
  }
}

/** The milliseconds that are left, at least one; always 0 where there is no limit. */
function countDown(seconds: number): () => number {
  const deadline = Date.now() + seconds * 1000
  return () => (seconds > 0 ? Math.max(1, deadline - Date.now()) : 0)
}

async function until(condition: () => boolean, timeLeft: () => number): Promise<void> {
  while (!condition() && timeLeft() !== 1) await pause(20)
}

const loaded = (target: Page | Frame, timeLeft: () => number): Promise<void> =>
  target.waitForLoadState('load', { timeout: timeLeft() }).catch(() => {})
