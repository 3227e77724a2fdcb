import type { Page } from 'playwright-core'

/** Goes there as a link would: the router counts the entries of the history, and needs the count to go back. */
export const visit = (page: Page, address: string) =>
  page.evaluate(`{
    history.pushState({ idx: history.state.idx + 1 }, '', '#${address}')
    dispatchEvent(new PopStateEvent('popstate'))
  }`)
