/*
 * Times how pages of the running program open when their lists are long. The schedules and the run
 * log are opened first with 40 entries and then with many, and the two times are divided; the
 * agent library is held to an absolute limit. `opening` does the timing inside the page, so the
 * round trips to the driver are not counted. The longest hold by a large log is measured last in
 * its program, because that step gives up the connection that the other steps use.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import Database from 'better-sqlite3'
import { chromium, type Page } from 'playwright-core'
import type { RunnableAgentApi, WorkspaceSessionApi } from '../common/ipc/window'
import { AppDesk } from '../tests/app-desk'
import { apiOf } from '../tests/bridge'
import { inTemporaryFolder, type Measurement, median } from './measurement'
import { runProgram } from './running-program'

const ROUNDS = 7
const FEW = 40
const LOG_END = '运行结束'

/** From the change of address until so many rows of the page have been drawn. Each round comes from a page without any. */
async function opening(page: Page, path: string, rows: string, count: number, rounds = ROUNDS): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < rounds; round++) {
    await page.evaluate(`location.hash = '/person'`)
    // Rows of the previous round would satisfy the count at once, so they must have left the page
    // first.
    await page.locator(rows).first().waitFor({ state: 'detached' })
    // The arguments are pasted into the script between single quotes, so a path or selector must
    // not contain any.
    const time = await page.evaluate<number>(`new Promise(done => {
      const began = performance.now()
      location.hash = '${path}'
      const look = () => document.querySelectorAll('${rows}').length >= ${count} ? setTimeout(() => done(performance.now() - began)) : requestAnimationFrame(look)
      look()
    })`)
    times.push(time)
  }
  return median(times)
}

/**
 * The longest time between two frames while the newest log opens. The debugger leaves meanwhile: the page would copy
 * the whole log for it, on the thread that is measured.
 */
async function holdByLog(page: Page, folder: string): Promise<number> {
  // The result stays in the page as `window.hold`, where it outlives the connection. The delay of
  // 1.5 s leaves time to disconnect before the log is opened.
  await page.evaluate(`void (window.hold = new Promise(done => setTimeout(() => {
    let longest = 0
    let last = performance.now()
    const look = () => {
      longest = Math.max(longest, performance.now() - last)
      last = performance.now()
      if (document.querySelector('pre')?.lastChild?.textContent.includes('${LOG_END}')) done(longest)
      else requestAnimationFrame(look)
    }
    document.querySelector('[aria-label="查看日志详情"]').click()
    look()
  }, 1500)))`)
  await page.context().browser()?.close()
  // Covers that delay and the opening of the log, so that the debugger is not back while frames
  // are still being timed.
  await pause(6_000)
  const [port] = (await readFile(join(folder, 'user/chromium/DevToolsActivePort'), 'utf8')).split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  // Waits for the promise if it is still open. Without a page the function returns `NaN`, not a
  // time that looks good.
  const hold = await browser.contexts()[0]?.pages()[0]?.evaluate<number>('window.hold')
  await browser.close()
  return hold ?? Number.NaN
}

async function measureLists(folder: string): Promise<Measurement[]> {
  const { page, cloud, quit } = await runProgram(folder)
  // A second connection to the database the program is using, so that 50,000 records can be added
  // without running anything.
  const database = new Database(join(folder, 'user/database/korvane.db'))
  try {
    const desk = new AppDesk(page, cloud.url, folder)
    const [partner] = await desk.partners()
    // The expression means 09:00 on 1 January, so the schedules practically never fire during the
    // measurement.
    const task = {
      wkpCode: partner?.wkpCode,
      targetType: 'prompt',
      cronExpr: '0 9 1 1 *',
      paramsJson: '{"prompt":"早"}',
    }
    const addTasks = (count: number) =>
      page.evaluate(
        `(async () => { for (let n = 0; n < ${count}; n++) await genericChannelBridge.invoke('scheduled-task:create', ${JSON.stringify(task)}) })()`,
      )
    await addTasks(FEW)
    const fewTasks = await opening(page, '/scheduledTask', 'article', FEW)

    // The records are written past the program, so they take the user of the schedules it has just
    // created.
    const { userId } = (await desk.invoke('scheduled-task:list')).data[0]
    const logFile = join(folder, 'long.log')
    const line = '2026-01-05 12:00:00 INFO 已打开网页 https://shop.example/products?page=1 并读取了六行\n'
    // Counts bytes, since a Chinese character takes three in UTF-8. `repeat` drops the fraction,
    // so the repeated lines stay just under 5 MB, and the end mark that `holdByLog` looks for
    // comes last.
    await writeFile(logFile, line.repeat(5_000_000 / Buffer.byteLength(line)) + LOG_END)
    const addRuns = (from: number, to: number) =>
      database
        .prepare(
          `WITH RECURSIVE run(n) AS (SELECT @from UNION ALL SELECT n + 1 FROM run WHERE n < @to)
           INSERT INTO run_logs (id, user_id, app_name, status, log_path, created_at, updated_at)
           SELECT 'run-' || n, @userId, '商品价格采集', 2, @logFile, n, n FROM run`,
        )
        .run({ from, to, userId, logFile })
    addRuns(1, FEW)
    const fewRuns = await opening(page, '/runLog', 'tbody tr', FEW)
    // Continues at 41, because the ids come from the number and must not repeat. Higher numbers
    // also get later times.
    addRuns(FEW + 1, 50_000)
    await addTasks(2_000 - FEW)
    // Still waits for 40 rows, so both openings have the same goal and only the amount of stored
    // data differs. With 100 ms before and 120 ms now, the ratio is 1.2.
    const manyTasks = await opening(page, '/scheduledTask', 'article', FEW)
    const manyRuns = await opening(page, '/runLog', 'tbody tr', FEW)
    return [
      { name: 'opening 2,000 schedules, against 40', value: manyTasks / fewTasks, limit: 1.5, unit: 'times' },
      { name: 'opening a run log of 50,000 records, against 40', value: manyRuns / fewRuns, limit: 1.5, unit: 'times' },
      {
        name: 'longest hold of the page by a log of 5 MB',
        value: await holdByLog(page, folder),
        limit: 300,
        unit: 'ms',
      },
    ]
  } finally {
    database.close()
    await quit()
  }
}

async function measureLibrary(folder: string): Promise<Measurement> {
  const { page, cloud, quit } = await runProgram(folder, 400)
  try {
    const [partner] = await new AppDesk(page, cloud.url, folder).partners(400)
    const { rootPath } = await apiOf<WorkspaceSessionApi>(page, 'workspaceSessionApi').ensureSessionWorkspace(
      partner?.wkpCode ?? '',
    )
    // Created one after another through the program's own interface, so all 50 exist before the
    // page is timed.
    for (let number = 0; number < 50; number++) {
      const slug = `agent-${number}`
      const runtime = { type: 'llm', entrypoint: 'SKILL.md' }
      const manifest = {
        schemaVersion: 1,
        slug,
        name: slug,
        description: '练习',
        runtime,
        inputSchema: { type: 'object', properties: {} },
      }
      const skill = `---\nname: ${slug}\ndescription: 练习\n---\n\n照着做。\n`
      await apiOf<RunnableAgentApi>(page, 'runnableAgentApi').createAgent(rootPath, { manifest, skill })
    }
    const value = await opening(page, '/ai-agents', 'article', 50, 3)
    return { name: 'agent library with 400 partners and 50 agents', value, limit: 1_000, unit: 'ms' }
  } finally {
    await quit()
  }
}

/**
 * The first measurement has ended and its program has quit before the second starts, so the two do
 * not compete for the machine.
 */
export const measureMarket = async (): Promise<Measurement[]> => [
  ...(await inTemporaryFolder(measureLists)),
  await inTemporaryFolder(measureLibrary),
]
