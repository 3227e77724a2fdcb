/*
 * Runs published flows in a real headless Chrome against a small local site, and checks what they
 * leave: CSV rows, a login in the profile, a browser that stays or goes. `startProgram` signs in
 * on a new machine, publishes two flows and binds them to one partner. The tests share the first
 * such program through `one` and depend on their order: the second logs its profile in, and the
 * last quits it.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { dirname, join } from 'node:path'
import { chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { WS_PORT } from '../common/apps/designer-messages'
import { ACTUATOR_PORT } from '../common/apps/executor-contract'
import { OptionType } from '../common/apps/task-document'
import { findChrome } from '../platform/chrome/running-chrome'
import { extract, field, step } from '../platform/executor/testing/flow-runner'
import { startSmallSite } from '../platform/executor/testing/small-site'
import { build } from '../scripts/build.mjs'
import { AppDesk } from './app-desk'
import { button, signIn } from './chat'
import { Machine } from './program'

vi.stubEnv('KORVANE_HEADLESS', '1')
const NEXT = '//a[@id="next"]'
const site = await startSmallSite()
// Where another program has a port already, that serves as well.
const squatters = [ACTUATOR_PORT, WS_PORT].map(port =>
  createServer(socket => socket.destroy())
    .on('error', () => {})
    .listen(port, '127.0.0.1'),
)

async function startProgram() {
  const machine = await Machine.create()
  const page = await signIn(machine)
  await button(page, '开始任务').first().waitFor()
  const desk = new AppDesk(page, machine.cloud.url, machine.userData)
  // The default is evaluated only for an empty list, so `partner` loses `undefined` from its type
  // without a cast.
  const [partner = expect.fail()] = await desk.partners()
  const open = (path: string) => step(OptionType.OPEN_PAGE, { links: site.url + path })
  const account = await desk.publish('账号', [open('/account'), extract(field('账号', '//h1'))])
  // Within the outer loop the rows are extracted before the click, so a page is read before it is
  // left.
  const list = await desk.publish('翻页', [
    open('/list?dead'),
    step(
      OptionType.LOOP,
      { xpath: NEXT, exitElement: NEXT },
      step(OptionType.LOOP, { loopType: 1, xpath: '//li' }, extract(field('货', '/a', { relative: true }))),
      step(OptionType.CLICK_ELEMENT, { useLoop: true, wait: 2 }),
    ),
  ])
  await desk.bind(partner, [account, list])
  const userDir = join(machine.userData, 'workspaces', partner.ownerDir ?? '', 'chromeUserData')
  // Runs the account flow to its end and gives the column that it read from the page. With 0
  // Chrome outlives the run, with 1 it is closed.
  const whoAmI = async (is_close_chrome: number) =>
    (await desk.ended(await desk.start(partner, account, { is_close_chrome })))?.receipt?.outputs.账号
  return {
    machine,
    page,
    desk,
    partner,
    list,
    userDir,
    whoAmI,
    chrome: () => findChrome(userDir),
  }
}

let one: Awaited<ReturnType<typeof startProgram>>

beforeAll(async () => {
  await build()
  one = await startProgram()
})
afterAll(() => {
  // A squatter whose port was taken never listened, and `close` without a callback doesn't throw
  // for it.
  for (const server of [site, ...squatters]) server.close()
})

it('turns pages with a live log, and writes every row once', async () => {
  const taskId = await one.desk.start(one.partner, one.list, { appName: '翻页' })
  await button(one.page, '查看 翻页 的运行日志').click()
  await one.page.getByText('提取数据').first().waitFor()
  // The folder is known only from the finished run, whose CSV lies beside its log.
  const folder = dirname((await one.desk.ended(taskId))?.runLog?.path ?? '')
  const csv = readdirSync(folder).find(name => name.endsWith('.csv')) ?? ''
  // The header and the six rows are joined with commas, so a row that was written twice or left
  // out changes the string.
  expect(readFileSync(join(folder, csv), 'utf8').trim().split('\r\n').join()).toBe('货,货1,货2,货3,货4,货5,货6')
})

it('keeps a login for later runs, and away from another program', async () => {
  const { desk, partner, userDir, whoAmI, chrome } = one
  const login = { url: `${site.url}/login`, wkpCode: partner.wkpCode, userDir }
  expect(await desk.invoke('playwright:run-auth', login)).toMatchObject({ status: 'success' })
  await desk.invoke('playwright:close-flowchart')
  // No Chrome may be left here, so that the next run has to find the login in the profile on disk.
  expect(await chrome()).toBeNull()
  expect(await whoAmI(0)).toEqual(['user=xiaohe'])
  const kept = (await chrome()) ?? expect.fail('Chrome has not outlived its run.')

  const other = await startProgram()
  // Both programs run at once. The other one closes its Chrome, while this one must still have the
  // very Chrome found before, which `kept` proves.
  expect(await Promise.all([other.whoAmI(1), whoAmI(0)])).toEqual([['未登录'], ['user=xiaohe']])
  expect([await other.chrome(), await chrome()]).toEqual([null, kept])
  await whoAmI(1)
  expect(await chrome()).toBeNull()
})

it("opens the designer's Chrome with the picker, lets no site in, and closes it at the quit", async () => {
  const { desk, partner, userDir, machine, chrome } = one
  const launch = { user_data_folder: userDir, url: `${site.url}/list`, wkpCode: partner.wkpCode }
  const answers = await Promise.all([1, 2].map(() => desk.invoke('playwright:run-browser', launch)))
  expect(answers).toEqual([{ status: 'success' }, { status: 'success' }])
  const port = await desk.invoke('playwright:get-designer-port')
  const secret = await desk.invoke('playwright:get-designer-secret')
  // The same script, with the right secret as the WebSocket subprotocol, runs in the program's
  // page and in the site's tab. Only the page that it runs in can therefore explain the different
  // answers.
  const mayConnect = `new Promise(done => Object.assign(new WebSocket('ws://127.0.0.1:${port}', '${secret}'), { onopen: () => done(true), onerror: () => done(false) }))`
  const browser = await chromium.connectOverCDP((await chrome())?.endpoint ?? '')
  const [tab = expect.fail()] = browser.contexts()[0]?.pages() ?? []
  expect([await one.page.evaluate(mayConnect), await tab.evaluate(mayConnect)]).toEqual([true, false])
  await tab.locator('#next').click()
  await tab.getByRole('menuitem', { name: '循环点击下一页' }).waitFor()
  // For a browser attached over CDP this only drops the connection, so it is the quit that has to
  // end Chrome.
  await browser.close()
  await machine.quit()
  expect(await chrome()).toBeNull()
})
