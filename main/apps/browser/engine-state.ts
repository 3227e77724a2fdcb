import type { Page } from 'playwright-core'
import type { OpenChrome } from '../../../platform/chrome/chrome-process'

const PAGE_TIMEOUT_MS = 10_000
const NAVIGATION_TIMEOUT_MS = 30_000

/** The Chrome in which the user signs in or designs a flow, for as long as it is open. */
export class EngineState {
  /** The element picker's numbers of the tabs. */
  readonly tabPages = new Map<number, Page>()
  /** The addresses that the program opens are no steps that the user has recorded. */
  ownNavigations = 0
  private ownAddress?: string

  constructor(
    readonly chrome: OpenChrome,
    readonly profile: string,
    private current: Page,
  ) {
    const { context } = chrome
    context.setDefaultTimeout(PAGE_TIMEOUT_MS)
    context.setDefaultNavigationTimeout(NAVIGATION_TIMEOUT_MS)
    context.on('page', page => {
      this.current = page
    })
    // Without a listener the library would dismiss a dialog before the user has seen it.
    context.on('dialog', () => {})
  }

  /** In the order of their opening. */
  get pages(): Page[] {
    return this.chrome.context.pages()
  }

  /** When it has been closed, the newest page takes its place. */
  get currentPage(): Page {
    if (this.current.isClosed()) this.current = this.pages.at(-1) ?? this.current
    return this.current
  }

  set currentPage(page: Page) {
    this.current = page
  }

  async navigate(go: (page: Page) => Promise<unknown>): Promise<void> {
    this.ownNavigations++
    try {
      const page = this.currentPage
      await go(page)
      this.ownAddress = page.url()
    } finally {
      this.ownNavigations--
    }
  }

  /** Asked for each new page, which can report after the program's own navigation has ended. */
  ledTo(address: string): boolean {
    const isOwn = this.ownNavigations > 0 || address === this.ownAddress
    this.ownAddress = undefined
    return isOwn
  }
}
