/*
 * Opens windows and views in one browser and keeps track of them until their pages are gone. Both
 * are returned at once, while their target may still be opening. Pages of windows and views share
 * one set and one run of ids, but only windows decide when onAllClosed fires. A crash that a page
 * reports through its surroundings reaches onPageGone.
 */
import { createShellEvent } from '../shell-event'
import type { PageOptions, ProcessGone, ShellPage, ShellView, ShellWindow, ShellWindows, WindowOptions } from '../types'
import type { Browser } from './browser'
import { ChromiumPage, type PageSurroundings } from './page'
import { ChromiumView } from './view'
import { ChromiumWindow, windowSize } from './window'

export class ChromiumWindows implements ShellWindows {
  private readonly windows = new Set<ChromiumWindow>()
  private readonly pages = new Set<ChromiumPage>()
  private readonly allClosed = createShellEvent()
  private readonly pageGone = createShellEvent<ProcessGone>()
  private readonly surroundings: Omit<PageSurroundings, 'askClose'>
  private lastId = 0
  readonly opened: Promise<void>

  readonly onAllClosed = this.allClosed.event
  readonly onPageGone = this.pageGone.event

  constructor(
    private readonly browser: Browser,
    private readonly headless: boolean,
    { channels, server }: Pick<PageSurroundings, 'channels' | 'server'>,
  ) {
    this.surroundings = { channels, server, onCrash: gone => this.pageGone.fire(gone) }
    this.opened = server.opened
  }

  create(options: WindowOptions): ShellWindow {
    if (options.icon) this.surroundings.server.icon = options.icon
    // A size kept from the last start isn't used here; the window applies it once the target is
    // there.
    const target = this.browser.open(windowSize(options))
    const window = new ChromiumWindow(++this.lastId, options, this.headless, target, this.surroundings)
    this.keep(window.page)
    this.windows.add(window)
    window.page.onDestroyed(() => {
      // The window leaves the set first, so listeners of onAllClosed no longer find it in all().
      this.windows.delete(window)
      if (this.windows.size === 0) this.allClosed.fire()
    })
    return window
  }

  createView(options: PageOptions = {}): ShellView {
    // Views get no close question, as only windows have onClose listeners to ask.
    const surroundings = { ...this.surroundings, askClose: undefined }
    const target = options.unseen ? this.browser.openUnseen() : this.browser.open()
    return new ChromiumView(this.keep(new ChromiumPage(++this.lastId, options, target, surroundings)))
  }

  all = (): readonly ShellWindow[] => [...this.windows].filter(window => !window.isDestroyed())
  of = (page: ShellPage): ShellWindow | undefined => [...this.windows].find(window => window.holds(page))
  allPages = (): readonly ShellPage[] => [...this.pages]

  /** Asks every window; false when one stays. */
  closeAll(): boolean {
    // The copy fixes who is asked: a window that a close listener opens isn't, but it still makes
    // the result false.
    for (const window of [...this.windows]) window.close()
    return this.windows.size === 0
  }

  private keep(page: ChromiumPage): ChromiumPage {
    this.pages.add(page)
    page.onDestroyed(() => this.pages.delete(page))
    return page
  }
}
