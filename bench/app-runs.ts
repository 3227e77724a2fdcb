/*
 * Measures what surrounds the work of an app run, in two independent ways. One runs a shop app
 * through the real program and divides its time by that of a bare Playwright script reading the
 * same shop. The other lets a scripted executor write 10,000 log lines and takes the longest delay
 * of this process's event loop meanwhile.
 */
import { execFile } from 'node:child_process'
import { join, resolve } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as pause } from 'node:timers/promises'
import { promisify } from 'node:util'
import { resolveLocalChromeExecutable } from '../main/apps/browser/chrome-installation'
import { openAppRuns } from '../main/apps/executor/testing'
import { AppDesk } from '../tests/app-desk'
import { inTemporaryFolder, type Measurement, median } from './measurement'
import { runProgram } from './running-program'

const ROUNDS = 5

/**
 * Runs through `node -e`, where no script path stands in `process.argv`, so the arguments begin at
 * index 1. Its top-level `await` needs `--input-type=module`.
 */
const BARE_SCRIPT = `
  const [executablePath, profile, address] = process.argv.slice(1)
  const { chromium } = await import('playwright-core')
  const chrome = await chromium.launchPersistentContext(profile, { executablePath })
  const [page] = chrome.pages()
  await page.goto(address)
  const rows = await page.$$eval('article.product', products => products.map(product => [
    ...['h2', '.price', '.stock'].map(field => product.querySelector(field).textContent),
    product.querySelector('a').href,
  ]))
  await chrome.close()
  if (rows.length !== 6) throw new Error('Not the shop')
`

/** What the road of an app run costs beside the work in Chrome. */
export async function measureAppRuns(): Promise<Measurement[]> {
  return [
    {
      name: 'a store app from its queue to its end, against a bare script',
      value: await inTemporaryFolder(runAgainstBareScript),
      limit: 2,
      unit: 'times',
    },
    { name: 'longest block by 10,000 log lines of an executor', value: await longestBlock(), limit: 50, unit: 'ms' },
  ]
}

async function runAgainstBareScript(folder: string): Promise<number> {
  const program = await runProgram(folder)
  try {
    const desk = new AppDesk(program.page, program.cloud.url, join(folder, 'user'))
    const [partner] = await desk.partners()
    if (!partner) throw new Error('No partner')
    await desk.bind(partner, ['shop-prices'])
    // The script's text and then its three arguments, in the order in which it unpacks them.
    const bare = [
      BARE_SCRIPT,
      resolveLocalChromeExecutable(),
      join(folder, 'bare'),
      `${program.cloud.url}/practice/shop`,
    ]
    const ratios = []
    for (let round = 0; round < ROUNDS; round++) {
      const startedAt = performance.now()
      const result = await desk.ended(await desk.start(partner, 'shop-prices'))
      // The script insists on six products too, so a ratio only comes from two runs that have both
      // read the whole shop.
      if (result?.receipt?.outputs.count !== 6) throw new Error(`The run failed: ${result?.logContent}`)
      // This moment ends the app run and begins the bare script. An app run of 6 s before a script
      // of 4 s gives 1.5.
      const endedAt = performance.now()
      // Code given by `-e` resolves its packages from the working directory, so this has to be a
      // folder from which `playwright-core` can be found.
      await promisify(execFile)(process.execPath, ['--input-type=module', '-e', ...bare], {
        cwd: resolve(import.meta.dirname, '..'),
      })
      ratios.push((endedAt - startedAt) / (performance.now() - endedAt))
    }
    return median(ratios)
  } finally {
    await program.quit()
  }
}

async function longestBlock(): Promise<number> {
  const runs = await openAppRuns()
  try {
    // The executor's program as text: it connects, logs without a pause, then reports and closes.
    runs.setExecutor(`await connect()
      for (let line = 0; line < 10_000; line++) log('[12:30:01] 点击元素：下一页 ' + line)
      send(2); socket.close()`)
    const { taskId } = await runs.bridge.runApp({ wkpCode: 'W1', appCode: 'A1' })
    // Switched on only after `runApp` has answered, so what happens before that is not counted.
    const delay = monitorEventLoopDelay({ resolution: 1 })
    delay.enable()
    // Waiting with a timer leaves the event loop free between two looks at the queue. A busy loop
    // here would itself be the block that is measured.
    do await pause(20)
    while (runs.queue.getQueue('W1').length > 0)
    delay.disable()
    if (runs.bridge.getAppRunStatus(taskId)?.status !== 'completed') throw new Error('The run failed.')
    // The histogram counts in nanoseconds: 50,000,000 becomes 50 ms.
    return delay.max / 1e6
  } finally {
    await runs.close()
  }
}
