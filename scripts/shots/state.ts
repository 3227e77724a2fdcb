import type { Locator, Page } from 'playwright-core'
import type { FakeProgram } from './fake-program'

export type Step = (page: Page) => Promise<unknown>

export interface State {
  /** The workbench needs no program behind it; each other page has one. */
  address?: string
  program?: FakeProgram
  /** Waits until the page stands. */
  ready?: Step
  /** Leads on from there. */
  open?: Step
  /** These two show the whole of something that usually scrolls. */
  tall?: boolean
  clip?: string
}

export const button = (name: string) => (scope: Page | Locator) =>
  scope.getByRole('button', { name, exact: true }).first().click()
export const seen = (text: string | RegExp) => (scope: Page | Locator) => scope.getByText(text).first().waitFor()
/** Each start ends at the partner list, also for somebody who was on the way elsewhere. */
export const goTo =
  (path: string): Step =>
  async page => {
    await page.getByRole('heading', { name: '数字伙伴', exact: true }).waitFor()
    await page.evaluate(`location.hash = ${JSON.stringify(`#${path}`)}`)
  }
export const steps =
  (...all: Step[]): Step =>
  async page => {
    for (const step of all) await step(page)
  }
