import type { Page } from 'playwright-core'
import type { Args, Reply } from '../common/ipc/contract'

export type PageApi<Family> = { [Name in keyof Family]: (...input: Args<Family[Name]>) => Promise<Reply<Family[Name]>> }

/** One of the API objects that the bridge gives a page, for journeys on roads that have no page. */
export const pageApi = <Family>(page: Page, name: string): PageApi<Family> =>
  new Proxy({} as PageApi<Family>, {
    get:
      (_api, method: string) =>
      (...input: unknown[]) =>
        page.evaluate(`${name}.${method}(...${JSON.stringify(input)})`),
  })

/** Of the partner whose chat is open. */
export const openPartnerCode = (page: Page): string => /ai-workspaces\/([^/]+)\/chat/.exec(page.url())?.[1] ?? ''
