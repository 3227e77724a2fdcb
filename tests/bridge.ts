import type { Page } from 'playwright-core'

/** One of the page's API objects, to be called from here. */
export const apiOf = <Api extends object>(page: Page, name: string) =>
  new Proxy({} as Api, {
    get:
      (_, method) =>
      (...input: unknown[]) =>
        page.evaluate(`${name}.${String(method)}(...${JSON.stringify(input)})`),
  })
