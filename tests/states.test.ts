/*
 * Opens the pages in a browser without the main program and brings them into each state from
 * `STATES`, as one test per state. A state passes if no script error occurs and `enterState`
 * reports nothing unanswered. The tests run concurrently and pass browser contexts on to each
 * other through `contexts`.
 */
import type { BrowserContext } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { PAGE_ORIGIN } from '../common/app-constants'
import { build } from '../scripts/build.mjs'
import { enterState, STATES } from '../scripts/shots/states'
import { openPagesAlone, type PagesAlone } from './pages-alone'
import { LONGEST_WAIT_MS } from './time-limits'

let pages: PagesAlone
/** Those that no state uses at the moment. A used one has the pages' scripts compiled already. */
const contexts: BrowserContext[] = []

beforeAll(async () => {
  await build({ only: ['pages', 'bridge'] })
  pages = await openPagesAlone()
})
afterAll(() => pages.close())

it.concurrent.each(Object.entries(STATES))('"%s" is a state that the pages can be seen in', async (_name, state) => {
  // Takes a free context or makes one, so there are never more of them than tests that ran at the
  // same time.
  const context = contexts.pop() ?? (await pages.browser.newContext({ locale: 'zh-CN', reducedMotion: 'reduce' }))
  const page = await context.newPage()
  page.setDefaultTimeout(LONGEST_WAIT_MS)
  const errors: string[] = []
  // Registered before the state is entered, so errors during the first load count too.
  page.on('pageerror', error => errors.push(String(error.stack)))
  const unanswered = await enterState(page, PAGE_ORIGIN, state)
  expect([...errors, ...unanswered]).toEqual([])
  await page.close()
  // Reached only after a pass: a context in which a state failed is not handed on.
  contexts.push(context)
})
