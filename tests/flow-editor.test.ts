/*
 * The flow editor is driven through the program's own window while a second connection works in
 * the Chrome that the editor opens, so picking happens on real pages of the small site. What was
 * built is then checked where it ends up: in the stored document, in the cloud's data or in the
 * rows of a run. The tests share one machine, page, desk and partner; page is replaced when the
 * program is started again. Each test therefore finishes on a settled page that the next can start
 * from.
 */
import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { OptionType, type TaskSchema } from '../common/apps/task-document'
import type { BusinessWorkspace } from '../common/apps/workspace-apps'
import type { AppInfo, CloudAppRow } from '../common/cloud/apps'
import { findChrome } from '../platform/chrome/running-chrome'
import { field as column, extract, step } from '../platform/executor/testing/flow-runner'
import { startSmallSite } from '../platform/executor/testing/small-site'
import { build } from '../scripts/build.mjs'
import { AppDesk } from './app-desk'
import { button, signIn } from './chat'
import { card, choose, chooseFromMenu, panel, visitEditor } from './flow-editor'
import { Machine } from './program'
import { visit } from './visit'

const site = await startSmallSite()
let machine: Machine
let page: Page
let desk: AppDesk
let partner: BusinessWorkspace

/**
 * The locators look up page when they are called, so they go on working after a restart has put a
 * new page in its place.
 */
const field = (name: string) => page.getByRole('textbox', { name, exact: true })
const select = (name: string) => page.getByRole('combobox', { name, exact: true })
const home = () => button(page, '开始任务').first().waitFor()
/**
 * Chrome is recognised by the partner's own profile folder, so this can be asked only after
 * beforeAll has chosen the partner.
 */
const runningChrome = () => findChrome(join(machine.userData, 'workspaces', partner.ownerDir ?? '', 'chromeUserData'))

/**
 * The desk works through the page it is given, so it is made anew together with the page after
 * each sign-in.
 */
async function start() {
  page = await signIn(machine)
  await home()
  desk = new AppDesk(page, machine.cloud.url, machine.userData)
}

async function edit(appCode?: string) {
  await visitEditor(page, appCode)
  await page.getByText('已连接').waitFor()
}

/**
 * The first 保存 opens the form and the second one confirms it. fill runs in between, while the
 * form's fields are on show.
 */
async function save(fill?: () => Promise<unknown>) {
  await button(page, '保存').click()
  await fill?.()
  await button(page, '保存').click()
  await home()
}

/**
 * A new app's code is given out by the cloud, so it is looked up by name. Only the first 50 apps
 * are searched, and names have to be unique within them.
 */
async function codeOf(appName: string): Promise<string> {
  const { data: apps } = await desk.askCloud<{ data: CloudAppRow[] }>('/app/list', { pageNo: 1, pageSize: 50 })
  return apps.find(({ name }) => name === appName)?.code ?? expect.fail('The cloud lacks the app.')
}

const storedDocument = async (appCode: string): Promise<TaskSchema> =>
  JSON.parse((await desk.invoke('app-schema-operation', { type: 'get-content', data: { appCode } })).content)

/**
 * On success the connection stays open, because the tab works only as long as it does; closing it
 * is up to the caller. If no tab matches it is closed here, so repeated tries leave none behind.
 */
async function findTab(address: string): Promise<{ browser: Browser; tab: Page }> {
  const browser = await chromium.connectOverCDP((await runningChrome())?.endpoint ?? '')
  const tab = browser
    .contexts()[0]
    ?.pages()
    .find(candidate => candidate.url() === address)
  if (tab) return { browser, tab }
  await browser.close()
  return expect.fail(`No tab shows ${address}`)
}

/** The tab of the partner's Chrome, once it shows this address. */
const tabAt = (address: string) =>
  vi.waitFor(async () => {
    // The first connection serves just to wait until the page has loaded. The tab handed out comes
    // from a second one, and a tab that has moved on in the meantime makes waitFor start again.
    const { browser, tab } = await findTab(address)
    await tab.waitForLoadState()
    // Playwright waits for ever for a frame that was loading when it came.
    await browser.close()
    return (await findTab(address)).tab
  })

/**
 * Closing a browser joined over CDP would merely drop the connection. The Browser.close command
 * ends Chrome itself, as a user closing the window does.
 */
async function closeByHand() {
  const browser = await chromium.connectOverCDP((await runningChrome())?.endpoint ?? '')
  await (await browser.newBrowserCDPSession()).send('Browser.close')
  await vi.waitFor(async () => expect(await runningChrome()).toBeFalsy())
}

beforeAll(async () => {
  // The program has to be built before a machine can start it, and the partner can be asked for
  // only through the desk that start makes.
  await build()
  machine = await Machine.create()
  await start()
  partner = (await desk.partners())[0] ?? expect.fail('There is no partner.')
})

afterAll(() => site.close())

it('builds an app by picking in Chrome, runs it, and opens it again as it was', async () => {
  const list = `${site.url}/list`
  await edit()
  await card(page, '打开网页').click()
  await field('网址列表（每行一个）').fill(list)
  // Without a workspace there is no profile to open Chrome with, so the first double click leads
  // to a request to choose one. The same click works once it is chosen.
  await card(page, '打开网页').dblclick()
  await page.getByText('请先选择工作区').waitFor()
  await choose(select('工作目录:'), partner.wkpName)
  await card(page, '打开网页').dblclick()

  const tab = await tabAt(list)
  // A click in the marked page opens the editor's menu there instead of acting on the page. One
  // item is picked, widened to its like, and turned into a loop that reads each of them.
  await tab.locator('li').first().click()
  await tab.getByRole('menuitem', { name: '选中同类元素' }).click()
  await tab.getByRole('menuitem', { name: '采集每个元素的数据' }).click()
  await panel(page).getByRole('cell', { name: '货1', exact: true }).waitFor()
  // The list loop exists already when the next link is picked, so paging has to be put around it.
  // The six rows of the run below depend on that.
  await tab.locator('#next').click()
  await tab.getByRole('menuitem', { name: '循环点击下一页' }).click()
  await card(page, '循环点击下一页').waitFor()

  // Closed by the user, Chrome comes back for a mark.
  await closeByHand()
  await button(page, '关闭').click()
  await button(page, '适应画布').click()
  await chooseFromMenu(card(page, '循环采集数据'), '标记节点')
  await (await tabAt(list)).locator('.frame').first().waitFor()

  await save(async () => {
    await field('应用名称').fill('货单')
    await button(page, '按流程填写').click()
    const manifestText = await field('应用清单 JSON').inputValue()
    expect(await desk.invoke('app-manifest:validate', { manifestText })).toMatchObject({ runtimeCallable: true })
  })
  const appCode = await codeOf('货单')
  // Saving leaves the editor, and its Chrome has to end with it before a run uses the same
  // profile.
  await vi.waitFor(async () => expect(await runningChrome()).toBeFalsy())
  // A partner can start only apps that are bound to it.
  await desk.bind(partner, [appCode])
  await home()
  const run = async () =>
    (await desk.ended(await desk.start(partner, appCode, { is_close_chrome: 1 })))?.receipt?.outputs.字段1
  expect(await run()).toEqual(['货1', '货2', '货3', '货4', '货5', '货6'])

  const first = await storedDocument(appCode)
  await edit(appCode)
  await save()
  // Opening and saving without a change may touch just the listed fields. Any other difference
  // would mean that the editor loses or rewrites part of a document it has loaded.
  expect(await storedDocument(appCode)).toEqual({
    ...first,
    id: appCode,
    version: '1.0.1',
    update_time: expect.any(String),
  })

  await edit(appCode)
  await card(page, '打开网页').click()
  await field('网址列表（每行一个）').fill(`${list}?page=3`)
  await button(page, '变量').click()
  await page.getByRole('button', { name: /^编辑 urlList_/ }).click()
  await field('变量名').fill('清单网址')
  await button(page, '确定').click()
  await page.keyboard.press('Escape')
  await save(async () => {
    // The number is set by hand to the one already stored, and the version stays 1.0.1 instead of
    // moving on.
    await page.getByRole('spinbutton', { name: '修订号' }).fill('1')
    expect(await field('应用清单 JSON').inputValue()).toMatch(/"name": "清单网址"/)
  })
  expect((await storedDocument(appCode)).version).toBe('1.0.1')
  // Starting at page 3 leaves one page of two items. It also shows that the run finds the address
  // under the variable's new name.
  expect(await run()).toEqual(['货5', '货6'])
})

it('turns the pages of a list whose items open in tabs of their own', async () => {
  const list = `${site.url}/list`
  await edit()
  await card(page, '打开网页').click()
  await field('网址列表（每行一个）').fill(list)
  await choose(select('工作目录:'), partner.wkpName)
  await card(page, '打开网页').dblclick()

  const tab = await tabAt(list)
  await tab.locator('li a').first().click()
  await tab.getByRole('menuitem', { name: '选中同类元素' }).click()
  await tab.getByRole('menuitem', { name: '循环点击每个元素' }).click()
  // Choosing the loop over the links opens the first item in a tab of its own. Picking goes on in
  // that tab, and the list's tab stays usable for the next link.
  const item = await tabAt(`${site.url}/detail?n=1`)
  await item.locator('h1').click()
  await item.getByRole('menuitem', { name: '采集文字' }).click()
  await tab.locator('#next').click()
  await tab.getByRole('menuitem', { name: '循环点击下一页' }).click()
  // Steps are numbered from the outside in.
  for (const name of ['循环点击下一页 #2', '循环点击每个元素 #3']) await page.getByRole('group', { name }).waitFor()
  await button(page, '返回').click()
  await button(page, '放弃修改').click()
  await home()
})

it("keeps a picked password from the cloud, and lets a run click in the editor's Chrome", async () => {
  const secret = 'hunter2-of-the-box'
  const things = `${site.url}/things`
  // This app is published without the editor. Its click on the second link is what the editor's
  // picking could get in the way of.
  const clicker = await desk.publish('点击', [
    step(OptionType.OPEN_PAGE, { links: `${site.url}/list` }),
    step(OptionType.CLICK_ELEMENT, { xpath: '//li[2]/a' }),
    extract(column('标题', '//h1')),
  ])
  await desk.bind(partner, [clicker])
  await home()
  await edit()
  await card(page, '打开网页').click()
  await field('网址列表（每行一个）').fill(things)
  await choose(select('工作目录:'), partner.wkpName)
  await card(page, '打开网页').dblclick()
  const tab = await tabAt(things)
  // The box becomes a password field before it is picked, since its type at that moment decides
  // how the text is kept.
  await tab.evaluate('box.type = "password"')
  await tab.locator('#box').click()
  await tab.getByPlaceholder('要输入的文字').fill(secret)
  await tab.getByRole('menuitem', { name: '输入文字', exact: true }).click()
  await expect.poll(() => tab.locator('#box').inputValue()).toBe(secret)
  // The run starts while the editor still has its Chrome open with picking on. 详情2 shows that its
  // click reached the link and was not caught as a pick.
  expect((await desk.ended(await desk.start(partner, clicker)))?.receipt?.outputs.标题).toEqual(['详情2'])

  await save(() => field('应用名称').fill('登录'))
  const appCode = await codeOf('登录')
  const { runParams } = await desk.askCloud<AppInfo>(`/app/info?appCode=${appCode}`)
  // The cloud may know that there is a password parameter, but not its value.
  expect(runParams).toContain('"password"')
  expect(runParams).not.toContain(secret)
})

it('loses neither the app nor the work on it when loading or saving fails', async () => {
  const appCode = await desk.publish('循环', [step(OptionType.LOOP, {}, step(OptionType.MOUSE_MOVE, {}))], {
    url: site.url,
  })
  // The callback runs while the cloud is away, so loading fails. 保存 stays disabled until the app
  // has loaded, and nothing can be stored over it.
  await machine.restartCloud(async () => {
    await visitEditor(page, appCode)
    await button(page, '重试').waitFor()
    expect(await button(page, '保存').isDisabled()).toBe(true)
  })
  await button(page, '重试').click()
  await chooseFromMenu(card(page, '循环'), '删除')
  // Leaving with changes asks first. 继续编辑 has to keep the editor open, which is why the way back
  // is taken a second time.
  await button(page, '返回').click()
  await button(page, '继续编辑').click()
  await button(page, '返回').click()
  await button(page, '放弃修改').click()
  await home()

  await edit(appCode)
  // The inner step is dragged to the last place of the flow, out of the loop. In the stored graph
  // the root then has [1, 2] and the loop has no child.
  await card(page, '移动到元素').dragTo(button(page, '插入流程节点').last())
  await button(page, '保存').click()
  machine.allowErrors('空间已满')
  // The refusal comes from the cloud's release call. The fault is lifted afterwards, but the form
  // has to stay open so the same work can be saved again.
  machine.cloud.switches.setFault('/app/release', { refuse: '空间已满' })
  await button(page, '保存').click()
  await page.getByText('空间已满').waitFor()
  machine.cloud.switches.clearFaults()
  await page.getByText('保存失败').waitFor()
  // With the release held, the save is still under way when history goes back. The question
  // appears, and once the release goes through the editor leaves by itself with the work stored.
  const release = machine.cloud.switches.hold('/app/release')
  await button(page, '保存').click()
  await page.evaluate('history.back()')
  await button(page, '放弃修改').waitFor()
  release()
  await home()
  expect((await storedDocument(appCode)).graph.map(({ sequence }) => sequence)).toEqual([[1, 2], [], []])

  // Looking at the variables changes nothing, so going back must lead home without a question.
  await edit(appCode)
  await button(page, '变量').click()
  await page.keyboard.press('Escape')
  await button(page, '返回').click()
  await home()
})

it('offers a sealed draft after the login has expired', async () => {
  const secret = 'hunter2-of-the-draft'
  await edit()
  await button(page, '插入流程节点').last().click()
  await page.getByRole('menuitem', { name: '输入文字' }).click()
  await card(page, '输入文字').click()
  await field('输入内容').fill(secret)
  const stored = () => page.evaluate<string>('JSON.stringify(localStorage)')
  // The draft is written some time after typing. Waiting for its key first gives the next check
  // its meaning: without a draft the secret would be missing from the storage anyway.
  await vi.waitFor(async () => expect(await stored()).toContain('flowDraft'))
  expect(await stored()).not.toContain(secret)

  // The login is made to expire while the program is closed, so start has to sign in again. The
  // draft must still open after that with the secret readable in its field.
  await machine.quit()
  machine.expireLogins()
  await start()
  await visitEditor(page)
  await button(page, '恢复').click()
  await card(page, '输入文字').click()
  await expect.poll(() => field('输入内容').inputValue()).toBe(secret)
  await button(page, '返回').click()
  await button(page, '放弃修改').click()
  await home()
  // Giving up the changes removes the draft too, so it is not offered again.
  await expect.poll(stored).not.toContain('flowDraft')
})

it('offers a new app that was never saved on the page of apps', async () => {
  // An app that was not saved has no code yet. The value n1 from the address stands in for it, and
  // the draft is kept under new-n1.
  await visit(page, '/taskFlowChart?newApp=n1')
  await button(page, '插入流程节点').last().click()
  await page.getByRole('menuitem', { name: '输入文字' }).click()
  await vi.waitFor(async () => expect(await page.evaluate('JSON.stringify(localStorage)')).toContain('new-n1'))
  await machine.quit()
  // The login is still valid here, so opening the program is enough and no sign-in is needed.
  page = await machine.open()
  await home()
  await visit(page, '/appManage')
  await button(page, '继续编辑').click()
  await card(page, '输入文字').waitFor()
  await button(page, '返回').click()
  await button(page, '放弃修改').click()
  await page.getByRole('heading', { name: '我的应用' }).waitFor()
  // Once discarded, the draft must disappear from the page of apps as well.
  await expect.poll(() => button(page, '继续编辑').count()).toBe(0)
})
