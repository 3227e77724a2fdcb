/*
 * Runs apps through the whole program and checks the rows, the order of the queue, the messages of
 * failed runs and the processes that remain. One machine with two partners serves all the tests in
 * order, and the last one kills the program and opens it again. The `slow` flow writes one row and
 * then sleeps, which gives a run that is surely in progress until something ends it. Processes are
 * found through `/proc`, so this needs Linux.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect, it } from 'vitest'
import { CustomCodeMode, OptionType } from '../common/apps/task-document'
import type { BusinessWorkspace } from '../common/apps/workspace-apps'
import { column, type FlowStep } from '../platform/cloud/seeds/apps/flow'
import { build } from '../scripts/build.mjs'
import { AppDesk } from './app-desk'
import { button, PHONE, signIn } from './chat'
import { Machine } from './program'

const DEAD = 'http://127.0.0.1:59/'

const oneRow: FlowStep = {
  option: OptionType.COLLECT_DATA,
  parameters: { params: [column('文字', '', '', { relative: false, contentType: 15, JS: '第一行' })] },
}
/**
 * `flush` matters, since Python holds back output that doesn't go to a terminal, and the tests
 * wait for this text in the log. The sleep of 600 seconds keeps the run from ending by itself.
 */
const endless: FlowStep = {
  option: OptionType.CUSTOM_ACTION,
  parameters: {
    codeMode: CustomCodeMode.PYTHON_EXEC,
    code: 'import time\nprint("等待中", flush=True)\ntime.sleep(600)',
  },
}

let machine: Machine
let page: Page
let desk: AppDesk
let first: BusinessWorkspace
let second: BusinessWorkspace
let slow: string

beforeAll(async () => {
  await build()
  machine = await Machine.create()
  page = await signIn(machine)
  await button(page, '开始任务').first().waitFor()
  // The second partner is added after the sign-in, so the page is reloaded and `partners(2)` waits
  // until both are listed.
  machine.cloud.switches.addPartners(PHONE, 1)
  await page.reload()
  desk = new AppDesk(page, machine.cloud.url, machine.userData)
  const [one = expect.fail(), two = expect.fail()] = await desk.partners(2)
  first = one
  second = two
  slow = await desk.publish('慢', [oneRow, endless])
  await desk.bind(first, ['shop-prices', 'link-list', 'page-check', 'form-fill', slow])
})

/** Executors, their Pythons and the partners' Chromes: all of them inherit the executor's port. */
const runProcesses = () =>
  readdirSync('/proc').flatMap(pid => {
    // Entries that aren't processes, processes that have just ended and those that may not be read
    // all throw here, and count as no match.
    try {
      const [line, environment] = ['cmdline', 'environ'].map(file => readFileSync(`/proc/${pid}/${file}`, 'utf8'))
      // The port alone could belong to another program on the same computer, so the environment
      // must also name this machine's data folder. Chrome is found by its profile path as well.
      const isOfRun = environment?.includes('KORVANE_ACTUATOR_PORT=') && environment.includes(machine.userData)
      const isChrome = line?.includes(join(machine.userData, 'workspaces'))
      return isOfRun || isChrome ? { pid: Number(pid), isExecutor: line?.includes('executor/index.js') } : []
    } catch {
      return []
    }
  })
/**
 * Waits for the output of the `slow` flow. While the log file doesn't exist yet the read throws,
 * and `expect.poll` tries again.
 */
const hasStarted = (taskId: string) => {
  const logFile = join(machine.userData, 'runtime/app-data', `${slow}_${taskId}`, `Task_${taskId}.log`)
  return expect.poll(() => readFileSync(logFile, 'utf8')).toContain('等待中')
}
/**
 * Runs an app for the first partner and insists that it completes, with the log as the message if
 * it doesn't. Without parameters `JSON.stringify` gives undefined, so none are sent.
 */
const rowsOf = async (appCode: string, runParams?: object) => {
  const result = await desk.ended(await desk.start(first, appCode, { runParams: JSON.stringify(runParams) }))
  expect(result?.status, String(result?.logContent)).toBe('completed')
  return result?.receipt?.outputs.items as Record<string, string>[]
}

it('runs the four apps of the store', async () => {
  const products = await rowsOf('shop-prices')
  expect(products).toHaveLength(6)
  expect(products[0]).toEqual({
    商品: '青禾茉莉花茶',
    价格: '¥38.00',
    库存: '有货',
    链接: expect.stringMatching(/^http/),
  })
  expect(await rowsOf('link-list')).toHaveLength(4)
  expect(await rowsOf('form-fill')).toMatchObject([{ 受理编号: 'LX-0002' }])
  const pages = await rowsOf('page-check')
  expect(pages).toMatchObject([{ 结果: '正常' }, { 结果: '正常' }])
  // An address that can't be reached gives a row of its own and doesn't fail the run: `rowsOf` has
  // already required it to complete.
  expect(await rowsOf('page-check', { urls: [DEAD, pages[0]?.网址] })).toMatchObject([
    { 网址: DEAD, 结果: '需要检查' },
    { 结果: '正常' },
  ])
})

it('shows runs in the bar, lets manual ones go first, and stops one with all that it has started', async () => {
  const bar = page.getByRole('region', { name: '运行中的应用' })
  const running = await desk.start(first, slow, { appName: '慢' })
  await desk.start(first, slow, { appName: '定时', triggerType: 'scheduled' })
  const next = await desk.start(first, slow, { appName: '甲' })
  await desk.start(first, slow, { appName: '乙' })
  // 定时 was queued before 甲 and 乙 but is scheduled, so the manual ones pass it and keep their own
  // order: 甲 is #1, 乙 #2 and 定时 #3. The `s` flag lets the pattern run across lines.
  await expect.poll(() => bar.innerText()).toMatch(/3 等待.*甲.*#1.*乙.*#2.*定时.*#3/s)
  await page.getByText('1 进行中').waitFor()
  await button(page, '查看 慢 的运行日志').click()
  await page.getByText(/\d\] .*等待中/).waitFor()
  // The other partner's run completes while 慢 still occupies the first, so partners don't wait for
  // each other.
  expect(await desk.ended(await desk.start(second, 'shop-prices'))).toMatchObject({ status: 'completed' })
  await button(page, '收起').click()
  // Leaves 甲 as the only run waiting, so it must be the one that starts after the stop.
  for (const name of ['乙', '定时']) await button(page, `取消 ${name} 排队`).click()

  // 甲 starts as soon as 慢 is gone and brings processes of its own, so only the ones noted here are
  // expected to vanish.
  const before = runProcesses().map(({ pid }) => pid)
  await button(page, '停止 慢').click()
  const stopped = await desk.ended(running)
  expect(stopped?.status).toBe('cancelled')
  await expect.poll(() => runProcesses().filter(({ pid }) => before.includes(pid))).toEqual([])
  const folder = join(stopped?.runLog?.path ?? '', '..')
  const csv = readdirSync(folder).find(name => name.endsWith('.csv')) ?? ''
  // The row was collected before the stop, and a cancelled run must still leave it in its file.
  expect(readFileSync(join(folder, csv), 'utf8')).toContain('第一行')

  await hasStarted(next)
  expect(runProcesses().filter(({ isExecutor }) => isExecutor)).toHaveLength(1)
  await button(page, '停止 甲').click()
  await bar.waitFor({ state: 'detached' })
})

it('fails in plain words when a run cannot go on, and goes on with the next', async () => {
  const root = { option: 0, sequence: [1], parameters: {} }
  // The root leads to entry 1, whose sequence names entry 1 again, so the flow never reaches an
  // end.
  const ring = await desk.publish('环', [], { graph: [root, { option: 8, sequence: [1], parameters: {} }] })
  await desk.bind(first, [ring])
  const [damaged, missing] = ['damaged', 'missing']
  // Both apps are installed properly first. Then one file is overwritten and the other removed, so
  // the two failures differ only in the file.
  for (const appCode of [damaged, missing]) await desk.installUnlisted(appCode, [oneRow])
  writeFileSync(join(machine.userData, `runtime/apps/${damaged}.t`), 'damaged')
  rmSync(join(machine.userData, `runtime/apps/${missing}.t`))

  const killExecutorOf = async (taskId: string) => {
    await hasStarted(taskId)
    // Takes the first executor that it finds, so no other partner may have a run at this time.
    process.kill(runProcesses().find(({ isExecutor }) => isExecutor)?.pid ?? expect.fail(), 'SIGKILL')
  }
  // This run has nothing queued behind it, so after its executor is killed no process at all may
  // remain.
  const alone = await desk.start(first, slow)
  await killExecutorOf(alone)
  await desk.ended(alone)
  await expect.poll(runProcesses).toEqual([])

  const killed = await desk.start(first, slow)
  // The elements are awaited one after another, so the runs queue up in this order behind
  // `killed`. Its executor is killed only once all of them wait, which shows that each failure
  // lets the next run begin.
  const failures = [
    [killed, '执行器意外退出'],
    [await desk.start(first, ring), '连成了环'],
    [await desk.start(first, damaged), '已经损坏'],
    [await desk.start(first, missing), '本机没有这个应用的流程文件'],
    [await desk.start(first, 'shop-prices', { runParams: JSON.stringify({ url: DEAD }) }), '[错误]'],
  ] as const
  await killExecutorOf(killed)
  for (const [taskId, reason] of failures) {
    expect(await desk.ended(taskId)).toMatchObject({ status: 'failed', logContent: expect.stringContaining(reason) })
  }
  await expect.poll(runProcesses).toEqual([])
})

it('stops a scheduled run when the login ends, and leaves nothing behind when the program is killed', async () => {
  // Runs of one partner would wait for each other, so two partners are used to have both going at
  // once.
  const manual = await desk.start(first, slow)
  const scheduled = await desk.start(second, slow, { triggerType: 'scheduled' })
  await Promise.all([manual, scheduled].map(hasStarted))
  await desk.invoke('auth:suspend')
  expect([(await desk.result(scheduled))?.status, (await desk.result(manual))?.status]).toEqual([
    'cancelled',
    'running',
  ])

  // SIGKILL gives the program no chance to clean up, so its executors and browsers have to end
  // without its help.
  await machine.quit('SIGKILL')
  await expect.poll(runProcesses).toEqual([])
  page = await machine.open()
  await button(page, '开始任务').first().waitFor()
  // The program was opened anew with a new page, so the old desk can't be used. The interrupted
  // run must now be recorded as failed.
  expect(await new AppDesk(page, machine.cloud.url, machine.userData).result(manual)).toMatchObject({
    status: 'failed',
  })
  expect(readdirSync(join(machine.userData, 'runtime'), { recursive: true }).join()).not.toContain('_runtime.t')
})
