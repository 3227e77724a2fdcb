/*
 * Reads a table of 1,000 rows and four columns twice in each round, first with a plain Playwright
 * loop and then with a flow of the executor. The site and Chrome are started once for all three
 * rounds, so their start is in neither time. The result is the median of the three ratios.
 */
import { join } from 'node:path'
import { OptionType } from '../common/apps/task-document'
import { closeChrome, openChrome } from '../platform/chrome/chrome-process'
import { findChromium } from '../platform/desktop-shell/chromium/process'
import { extract, field, runFlow, step } from '../platform/executor/testing/flow-runner'
import { startSmallSite } from '../platform/executor/testing/small-site'
import { inTemporaryFolder, type Measurement, median } from './measurement'

const ROWS = 1000
/**
 * XPath counts from 1, so these go into `td[…]` as they are.
 */
const CELLS = [1, 2, 3, 4]

/** The executor's whole life, in a Chrome that is open already, against the loop alone. */
export const measureExecutor = (): Promise<Measurement[]> =>
  inTemporaryFolder(async folder => {
    process.env.KORVANE_HEADLESS = '1'
    const site = await startSmallSite()
    const links = `${site.url}/table`
    const profile = join(folder, 'profile')
    const chrome = await openChrome({ executable: findChromium(), profile, maximized: true })
    // The paths are relative to the row that the loop has found with `//tr`; `列1` reads its
    // `/td[1]`.
    const fields = CELLS.map(cell => field(`列${cell}`, `/td[${cell}]`, { relative: true }))
    const steps = [
      step(OptionType.OPEN_PAGE, { links }),
      step(OptionType.LOOP, { loopType: 1, xpath: '//tr' }, extract(...fields)),
    ]
    const ratios: number[] = []
    try {
      for (let round = 0; round < 3; round++) {
        const start = performance.now()
        const page = await chrome.context.newPage()
        await page.goto(links)
        // One call to the page for each cell, 4,000 in a round. The brackets in `(//tr)[5]` pick
        // the fifth row of the document, not the fifth within each parent.
        for (let row = 1; row <= ROWS; row++) {
          for (const cell of CELLS)
            await page.evaluate(
              `document.evaluate("(//tr)[${row}]/td[${cell}]", document, null, 9).singleNodeValue.innerText`,
            )
        }
        // Closing the page still belongs to the plain loop's time.
        await page.close()
        const between = performance.now()
        const { rows } = await runFlow(folder, steps)
        // A flow that stopped early would look fast, so the number of rows is checked before the
        // ratio counts.
        if (rows.length !== ROWS) throw new Error(`The executor read ${rows.length} rows.`)
        // A loop of 4 s followed by a flow of 6 s gives 1.5.
        ratios.push((performance.now() - between) / (between - start))
      }
    } finally {
      await closeChrome(chrome)
      site.close()
    }
    return [
      {
        name: 'app run over 1,000 rows of four fields, against a plain loop',
        value: median(ratios),
        limit: 2,
        unit: 'times',
      },
    ]
  })
