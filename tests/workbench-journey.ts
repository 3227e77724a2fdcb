import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { PAGE_ORIGIN } from '../common/app-constants'
import { build } from '../scripts/build.mjs'
import { PageErrors } from './page-errors'
import { openPagesAlone } from './pages-alone'
import { LONGEST_WAIT_MS } from './time-limits'

/** One group of the workbench in a real page. An error of the page, uncaught or in its console, fails the journey. */
export const workbenchJourney = (
  name: string,
  group: string,
  walk: (page: Page, errors: PageErrors) => Promise<void>,
) =>
  it(name, async () => {
    await build({ only: ['pages'] })
    const { browser, close } = await openPagesAlone()
    onTestFinished(close)
    const page = await browser.newPage({
      viewport: { width: 1200, height: 800 },
      locale: 'zh-CN',
      reducedMotion: 'reduce',
      permissions: ['clipboard-read', 'clipboard-write'],
    })
    page.setDefaultTimeout(LONGEST_WAIT_MS)
    const errors = new PageErrors()
    errors.watch(page)
    await page.goto(`${PAGE_ORIGIN}/#/test?only=${group}`)
    await walk(page, errors)
    expect(errors.unexpected).toEqual([])
  })
