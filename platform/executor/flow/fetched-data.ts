import type { Page, Request } from 'playwright-core'
import { ask } from '../../chrome/page-actions'

/** Some pages keep a request open for news. */
const LONGEST_FETCH_MS = 5_000
const DRAWING_MS = 100

const siteOf = (address: string): string =>
  URL.canParse(address) ? new URL(address).hostname.split('.').slice(-2).join('.') : ''

/** What a page fetches by itself after a click or a key. Until it is there, the page shows the answer to an earlier one. */
export class FetchedData {
  private readonly awaited = new Set<Request>()

  constructor(private readonly page: Page) {
    page.on('request', this.begin).on('requestfinished', this.end).on('requestfailed', this.end)
  }

  /** Counters and advertisements of other sites are not waited for. */
  private readonly begin = (request: Request) => {
    const isData = ['xhr', 'fetch'].includes(request.resourceType())
    if (isData && siteOf(request.url()) === siteOf(this.page.url())) this.awaited.add(request)
  }

  private readonly end = (request: Request) => void this.awaited.delete(request)

  async arrived(): Promise<void> {
    const deadline = Date.now() + LONGEST_FETCH_MS
    while (this.awaited.size > 0 && Date.now() < deadline)
      // One answer may lead to the next question.
      await ask(this.page.mainFrame(), `new Promise(done => setTimeout(done, ${DRAWING_MS}))`)
  }

  close(): void {
    this.page.off('request', this.begin).off('requestfinished', this.end).off('requestfailed', this.end)
  }
}
