import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import type { CDPSession, Dialog, Download, Frame, Page, Request } from 'playwright-core'
import type { OpenChrome } from '../../chrome/chrome-process'
import { ask } from '../../chrome/page-actions'
import { LostPage, lossOf, watchPage } from '../../chrome/page-answers'
import { reasonOf } from '../../chrome/reason-of'
import type { ResultFolder } from '../output/result-folder'
import type { Reporter } from '../reporter'
import { FetchedData } from './fetched-data'
import { RunFailure, secondsOf, within } from './interruptions'

const BLANK = 'about:blank'
const ACTION_MS = 10_000
const ERROR_PAGE_MS = 3_000
const CLOSING_MS = 2_000
/** How long after a click the page may take to begin something. */
const REACTION_MS = 100
const MOST_STEPS_BACK = 20
/** A page that prints waits for a window that nobody would close. As a dialog it is answered like the others. */
const PRINTING = '（网页要求打印）'
const PRINT_BY_DIALOG = `window.print = () => alert(${JSON.stringify(PRINTING)})`
/** With what the site has answered the request for this page. */
const STATUS = 'performance.getEntriesByType("navigation")[0]?.responseStatus'

/** How steps move about in Chrome. */
export interface StepTabs {
  /** The tab in which the steps work. */
  readonly page: Page
  readonly address: string
  visit(address: string, seconds: number): Promise<void>
  /** The address counts as one that could not be reached. */
  refuse(address: string, reason: string): Promise<void>
  reload(): Promise<void>
  /** Does something to the page, then waits for the page or the tab that this began, if any. */
  follow(act: () => Promise<void>, seconds: number, page?: Page): Promise<void>
  downloadsFinished(seconds: number): Promise<void>
}

/** Where a run is in Chrome: its tabs, the addresses it has tried, and the downloads it has begun. */
export class Tabs implements StepTabs {
  /** How the dialogs of pages are answered. */
  acceptsDialogs = false
  hasTriedAddress = false
  hasReachedAddress = false
  /** Whether a click was to choose a file. */
  hasAskedForFile = false
  /** How often the run has gone back to a page. */
  returns = 0
  private unreachable?: string
  /** What has taken the place of a lost tab. */
  private readonly successors = new Map<Page, Page>()
  private readonly downloads = new Set<Promise<void>>()
  private downloadCount = 0
  /** Only in these the run does anything. The others are the user's. */
  private readonly own = new Set<Page>()
  /** While a step does something that may open a tab. */
  private isActing = false

  private constructor(
    private readonly chrome: OpenChrome,
    private readonly devtools: CDPSession,
    private readonly folder: ResultFolder,
    private readonly reporter: Reporter,
    private current: Page,
  ) {
    const { context } = chrome
    context.setDefaultTimeout(ACTION_MS)
    context.on('dialog', dialog => this.answer(dialog))
    for (const page of context.pages()) this.take(page)
    context.on('page', async page => {
      if (await this.hasOpened(page)) this.take(page)
    })
  }

  static async open(chrome: OpenChrome, folder: ResultFolder, reporter: Reporter): Promise<Tabs> {
    const devtools = await chrome.browser.newBrowserCDPSession()
    await devtools.send('Target.setDiscoverTargets', { discover: true })
    const page = chrome.context.pages().at(-1) ?? (await openTab(chrome, devtools))
    return new Tabs(chrome, devtools, folder, reporter, page)
  }

  /** After a tab has closed itself, the run goes on in its newest one left. */
  get page(): Page {
    const page = this.current.isClosed() ? [...this.own].at(-1) : this.current
    if (!page) throw new RunFailure('运行所用的网页已被关闭，运行无法继续')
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
    // The page before may keep its tab from going anywhere.
    await ask(this.page.mainFrame(), '1').catch(() => {})
    await this.leaveLostPage()
    const { page, downloadCount } = this
    const timeLeft = countDown(seconds)
    this.unreachable = undefined
    this.hasTriedAddress ||= address !== BLANK
    try {
      await page.goto(address, { waitUntil: 'commit', timeout: timeLeft() })
      await loaded(page, timeLeft)
    } catch (error) {
      if (!String(error).includes('Download is starting')) return this.leaveUnreachable(address, reasonOf(error))
      await until(() => this.downloadCount > downloadCount, timeLeft)
    }
    await this.warnOfErrorPage()
    this.hasReachedAddress ||= address !== BLANK
  }

  refuse(address: string, reason: string): Promise<void> {
    this.hasTriedAddress = true
    return this.leaveUnreachable(address, reason)
  }

  /** A tab that has crashed or doesn't answer is given up for a new one. Its address counts as one out of reach. */
  async leaveLostPage(): Promise<void> {
    if (lossOf(this.page)) await this.replaceTab(this.address)
  }

  /** The tab itself, unless it was lost and another has taken its place. */
  successorOf(page: Page): Page {
    const successor = this.successors.get(page)
    return successor ? this.successorOf(successor) : page
  }

  /** Opens the page of a lost tab once more. */
  async openAgain(lost: Page, address: string, seconds: number): Promise<Page> {
    this.current = this.successorOf(lost)
    if (this.current === lost) await this.replaceTab(address)
    await this.visit(address, seconds)
    return this.page
  }

  /** Where the user is at work, nothing of the run stays. */
  async close(): Promise<void> {
    await Promise.all([...this.own].map(closeTab))
  }

  async reload(): Promise<void> {
    await this.page.reload()
  }

  async follow(act: () => Promise<void>, seconds: number, page = this.page): Promise<void> {
    const { devtools, downloadCount } = this
    const before = new Set(this.own)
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
    const data = new FetchedData(page)
    try {
      if (page !== this.current) await this.show(page)
      this.isActing = true
      await act()
      const timeLeft = countDown(seconds)
      // The page's own clock, so that a busy machine gives it as many turns as an idle one.
      await within(seconds, ask(page.mainFrame(), `new Promise(done => setTimeout(done, ${REACTION_MS}))`)).catch(
        throwIfLost,
      )
      const newTab = () => [...this.own].findLast(tab => !before.has(tab))
      const hasArrived = () => (opensTab ? newTab() !== undefined : loading.size === 0)
      const hasLeft = async () => {
        await until(() => hasArrived() || this.downloadCount > downloadCount || page.isClosed(), timeLeft)
        const tab = newTab()
        if (tab && this.downloadCount === downloadCount) {
          await this.show(tab)
          await loaded(tab, timeLeft)
        }
        for (const frame of navigated) await loaded(frame, timeLeft)
        return tab !== undefined || navigated.has(page.mainFrame())
      }
      let isElsewhere = await hasLeft()
      if (!isElsewhere && !page.isClosed()) {
        await data.arrived().catch(throwIfLost)
        // What a page has fetched may lead to the next one, as after a sign-in.
        isElsewhere = await hasLeft()
      }
      if (isElsewhere) await this.warnOfErrorPage()
    } finally {
      this.isActing = false
      data.close()
      devtools.off('Target.targetCreated', onTarget)
      page.off('request', onRequest).off('requestfailed', onFailed).off('framenavigated', onNavigated)
      page.off('framedetached', onNavigated)
    }
  }

  /** Remembers where the run is. The answer leads back there, and tells whether that meant going back in history. */
  mark(): () => Promise<boolean> {
    const { page } = this
    const tabs = new Set(this.own)
    const address = page.url()
    return async () => {
      // The run has had to give it up.
      if (page.isClosed() || lossOf(page)) return false
      for (const tab of this.own) if (!tabs.has(tab)) await closeTab(tab)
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

  /** A site's page for an error has headings and texts like any other, and steps would take them for data. */
  private async warnOfErrorPage(): Promise<void> {
    const { page } = this
    const status = await ask<number | undefined>(page.mainFrame(), STATUS).catch(() => undefined)
    if (status && status >= 400) this.reporter.warn(`${page.url()} 没有正常打开：网站回答了错误 ${status}`)
  }

  private async show(page: Page): Promise<void> {
    this.current = page
    await page.bringToFront().catch(() => {})
  }

  private async leaveUnreachable(address: string, reason: string): Promise<void> {
    const { page } = this
    this.reporter.warn(`无法打开 ${address}：${reason}`)
    const code = /net::\w+/.exec(reason)?.[0]
    // Chrome's error page has a heading like any real page. It arrives after the failure, and would cut off the next visit.
    if (code && code !== 'net::ERR_ABORTED')
      await page.waitForURL(/^chrome-error:/, { timeout: ERROR_PAGE_MS }).catch(() => {})
    await page
      .goto(BLANK)
      .catch(() => page.goto(BLANK))
      .catch(() => this.replaceTab(address))
    this.unreachable = address
  }

  private async replaceTab(address: string): Promise<void> {
    const lost = this.current
    this.current = await openTab(this.chrome, this.devtools)
    this.take(this.current)
    this.successors.set(lost, this.current)
    this.own.delete(lost)
    await closeTab(lost)
    this.unreachable = address
  }

  private take(page: Page): void {
    if (this.own.has(page)) return
    this.own.add(page)
    watchPage(page)
    // With somebody listening, Chrome opens no window of its own that nobody would close.
    page.on('filechooser', () => {
      this.hasAskedForFile = true
    })
    page.on('download', download => this.save(download)).once('close', () => this.own.delete(page))
    void page.addInitScript(PRINT_BY_DIALOG).catch(() => {})
    void ask(page.mainFrame(), PRINT_BY_DIALOG).catch(() => {})
  }

  /** Chrome names no opener when a click was to open a new tab. The blank tabs are those that somebody else opens. */
  private async hasOpened(page: Page): Promise<boolean> {
    if (!this.chrome.visit.hasPerson) return true
    const opener = await page.opener()
    return opener ? this.own.has(opener) : this.isActing && /^https?:/.test(page.url())
  }

  private answer(dialog: Dialog): void {
    const page = dialog.page()
    if (page && !this.own.has(page)) return
    // A page that prints as it opens has not been asked to.
    if (dialog.message() === PRINTING && this.isActing)
      this.reporter.warn('网页要打印，没有打印：运行应用时没有人选择打印机')
    const answer = this.acceptsDialogs || dialog.type() === 'beforeunload' ? dialog.accept() : dialog.dismiss()
    // Somebody at the screen may have answered first.
    answer.catch(() => {})
  }

  private save(download: Download): void {
    this.downloadCount++
    const saving = download
      .path()
      .then(() => this.folder.add(download.suggestedFilename(), '下载的文件', path => download.saveAs(path)))
      .then(
        path => this.reporter.log(`已下载：${path}`),
        error => this.reporter.warn(`“${download.suggestedFilename()}”下载失败：${reasonOf(error)}`),
      )
      .finally(() => this.downloads.delete(saving))
    this.downloads.add(saving)
  }
}

/** Beside the user's tabs it gets a window of its own: one in the background draws nothing, so nothing in it can be clicked. */
async function openTab({ context, visit }: OpenChrome, devtools: CDPSession): Promise<Page> {
  if (!visit.hasPerson) return context.newPage()
  const url = `${BLANK}#${randomUUID()}`
  const opened = context.waitForEvent('page', page => page.url() === url)
  await devtools.send('Target.createTarget', { url, newWindow: true })
  return opened
}

/** A page that doesn't answer may never confirm its end. */
const closeTab = (page: Page): Promise<unknown> =>
  Promise.race([page.close().catch(() => {}), pause(CLOSING_MS, undefined, { ref: false })])

/** A page that is just leaving fails every question. */
function throwIfLost(error: unknown): void {
  if (error instanceof LostPage) throw error
}

/** The milliseconds that are left, at least one. */
function countDown(seconds: number): () => number {
  const deadline = Date.now() + secondsOf(seconds) * 1000
  return () => Math.max(1, deadline - Date.now())
}

async function until(condition: () => boolean, timeLeft: () => number): Promise<void> {
  while (!condition() && timeLeft() !== 1) await pause(20)
}

const loaded = (target: Page | Frame, timeLeft: () => number): Promise<void> =>
  target.waitForLoadState('load', { timeout: timeLeft() }).catch(() => {})
