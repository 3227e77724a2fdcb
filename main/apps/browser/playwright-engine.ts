import { join, resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { ElementAddress } from '../../../common/apps/trial-target'
import { closeChrome, openChrome, releaseChrome } from '../../../platform/chrome/chrome-process'
import { type ElementResult, findByXPath, isShown } from '../../../platform/chrome/page-actions'
import { pastPicker } from '../../../platform/chrome/past-picker'
import { reasonOf } from '../../../platform/chrome/reason-of'
import { log } from '../../logging/product-log'
import { resolveLocalChromeExecutable } from './chrome-installation'
import { EngineState } from './engine-state'
import type { PickerSetup } from './picker-setup'

const MARKER_WAIT_MS = 2_000
const SCROLL_MS = 3_000
const FIRST_PAGE_MS = 10_000
const WITHOUT_EXTENSIONS = ['--disable-extensions', '--disable-component-extensions-with-background-pages']

export interface BrowserLaunch {
  user_data_folder?: string
  url?: string
  /** Whether it gets the element picker. */
  loadExtensions?: boolean
  remoteDebugPort?: number
}

/** Fields and Python have values only in a run. */
const holdsMarker = (text: string): boolean => text.includes('Field[') || text.includes('eval(')

/** The program's own hold on Chrome, one at a time: for signing in to a site, and for designing a flow. */
export class PlaywrightEngine {
  private open: EngineState | null = null
  private launching?: string
  private lastChange: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly workspaceRoot: () => string,
    private readonly picker: PickerSetup,
    /** An executor that an installation brings along attaches by the partner's port. Ours needs none. */
    private readonly hasForeignExecutor = () => false,
  ) {}

  get state(): EngineState | null {
    return this.open
  }

  /** The profile that is open or being opened. */
  get profile(): string | undefined {
    return this.launching ?? this.open?.profile
  }

  /** Closes the browser that is open. */
  runBrowser(launch: BrowserLaunch): Promise<void> {
    return this.inTurn(() => this.launch(launch))
  }

  /** Leaves a browser that is open as it is, also one whose launch was asked for just before. */
  ensureBrowser(describe: () => Promise<BrowserLaunch>): Promise<void> {
    return this.inTurn(async () => {
      if (!this.open) await this.launch(await describe())
    })
  }

  closeBrowser(): Promise<void> {
    return this.inTurn(() => this.close())
  }

  /** Looks in the given tab, then in the current one, then from the newest to the oldest. Its page becomes current. */
  async findElementAcrossAllWindows(
    { xpath, iframe, id = -1 }: ElementAddress & { id?: number },
    scrollIntoView = true,
  ): Promise<ElementResult | null> {
    const { state } = this
    if (holdsMarker(xpath)) await pause(MARKER_WAIT_MS)
    if (!state || holdsMarker(xpath)) return null
    for (const page of new Set([state.tabPages.get(id), state.currentPage, ...state.pages.toReversed()])) {
      const element = page && (await findByXPath(page, xpath, iframe).catch(() => null))
      if (!element) continue
      state.currentPage = page
      // A tab in the background draws nothing, and nothing in it can be scrolled to or clicked.
      await page.bringToFront()
      if (scrollIntoView && (await isShown(element).catch(() => false))) {
        await element.locator
          .scrollIntoViewIfNeeded({ timeout: SCROLL_MS })
          .catch(error => log.warn(`Cannot scrollIntoView: ${reasonOf(error)}`))
      }
      return element
    }
    return null
  }

  /** The element picker lets this click through to the page. One that fails is only logged. */
  async clickPastPicker(page: Page, click: () => Promise<void>): Promise<void> {
    await pastPicker(page.frames(), click).catch(error => log.warn(`Click failed: ${reasonOf(error)}`))
  }

  private inTurn(change: () => Promise<void>): Promise<void> {
    const done = this.lastChange.then(change)
    this.lastChange = done.catch(() => {})
    return done
  }

  private async launch({
    user_data_folder,
    url,
    loadExtensions = true,
    remoteDebugPort,
  }: BrowserLaunch): Promise<void> {
    await this.close()
    const isOwn = user_data_folder && user_data_folder !== 'default'
    const profile = resolve(
      isOwn ? user_data_folder : join(this.workspaceRoot(), 'default_workspace', 'chromeUserData'),
    )
    this.launching = profile
    try {
      const chrome = await openChrome({
        executable: resolveLocalChromeExecutable(),
        profile,
        maximized: true,
        extensionSwitches: loadExtensions ? await this.picker.extensionSwitches() : WITHOUT_EXTENSIONS,
        plainPort: this.hasForeignExecutor() ? remoteDebugPort : undefined,
        forUser: true,
      })
      log.info(`Browser ${chrome.wasStarted ? 'started' : 'attached'} profile=${profile}`)
      // In a Chrome that was open before, the first tab may be where an app is at work.
      const page = (chrome.wasStarted && chrome.context.pages()[0]) || (await chrome.context.newPage())
      const state = new EngineState(chrome, profile, page)
      this.open = state
      chrome.browser.once('disconnected', () => {
        log.info('Browser disconnected')
        if (this.open === state) this.open = null
      })
      // A page that is opened before the extension has loaded would stay without a picker.
      if (loadExtensions) await this.picker.injectUnlessLoaded(state)
      // A slow site must not hold up the next launch, or the quit.
      await state
        .navigate(() => page.goto(url || 'about:blank', { waitUntil: 'commit', timeout: FIRST_PAGE_MS }))
        .catch(error => log.error(`Error navigating to task list: ${reasonOf(error)}`))
    } finally {
      this.launching = undefined
    }
  }

  /** A Chrome that was open before is somebody else's, and stays. */
  private async close(): Promise<void> {
    const chrome = this.open?.chrome
    if (chrome) await (chrome.wasStarted ? closeChrome(chrome) : releaseChrome(chrome))
    this.open = null
  }
}
