/*
 * Walks through five journeys on the program's own pages: hiring a partner, running an app on a
 * schedule, editing schedules, installing skills and using an agent. The helpers find things by
 * role and accessible name, so a renamed label breaks a journey. Steps go through the pages where
 * they can, and through AppDesk where the journey needs bulk data, a change from elsewhere or a
 * look at what was stored. Failures come from faults set on the cloud's switches, or from
 * restartCloud, whose callback runs while the cloud is away. Within a journey each step builds on
 * what the ones before it left behind.
 */
import { rmSync } from 'node:fs'
import { CronExpressionParser } from 'cron-parser'
import type { Locator, Page } from 'playwright-core'
import { expect } from 'vitest'
import type { DigitalHumanBuilderSnapshot } from '../common/digital-humans/builder'
import type { ScheduledTask } from '../common/workflows/scheduled-task'
import { packTexts } from '../platform/cloud/seeds/assets'
import { sha256 } from '../platform/sha256'
import { AppDesk } from './app-desk'
import { answered, button, chatJourney, conversation, PHONE, say } from './chat'
import type { Machine } from './program'

const visit = (page: Page, entry: string) => press(page.getByRole('navigation').first(), entry)
/**
 * Locators are looked up anew at each use, so a card kept in a variable follows the page through
 * reloads and visits. The name must match in full, or "查价格" could also find a longer name that
 * contains it.
 */
const card = (page: Page, name: string) => page.getByRole('article', { name, exact: true })
const press = (place: Locator, name: string) => place.getByRole('button', { name, exact: true }).click()
/**
 * A string name matches any part of the dialog's title here, unlike in card and press.
 */
const dialog = (page: Page, name: string | RegExp) => page.getByRole('dialog', { name })
const deskOf = (page: Page, machine: Machine) => new AppDesk(page, machine.cloud.url, machine.userData)

async function choose(page: Page, field: string, option: string | RegExp) {
  await page.getByRole('combobox', { name: field }).click()
  await page.getByRole('option', { name: option }).click()
}

async function pickFromMenu(page: Page, place: Locator, menu: string, entry: string) {
  await press(place, menu)
  await page.getByRole('menuitem', { name: entry }).click()
}

chatJourney('hires one complete partner, however often the hire breaks off', async (page, machine) => {
  const desk = deskOf(page, machine)
  const { switches } = machine.cloud
  await visit(page, '能力中心')
  await press(card(page, '电商运营助理'), '召唤')
  const hire = dialog(page, '召唤数字伙伴')
  const breaksOff = async (label = '重新召唤') => {
    // The press has begun the try, and the button reads so again only when that has failed.
    await press(hire, label)
    await hire.getByRole('button', { name: '重新召唤', disabled: false }).waitFor()
  }
  // The first pattern covers what the page logs about the failed hire, the second the network
  // errors for the two groups of paths that are broken off below.
  machine.allowErrors(/^召唤数字伙伴失败.*(暂时不能下载|无法连接服务)/, /net::\w+ .*\/(wkp|dh\/instance)\//)
  switches.setFault('/dh/store/download', { refuse: '暂时不能下载', times: 1 })
  await breaksOff('开始召唤')
  // One path after the other fails, so each try gets past the step that stopped the one before it
  // and breaks at the next. The faults are cleared only once breaksOff has seen the failure, as a
  // fault set without "times" stays in force.
  for (const path of ['/wkp/add', '/wkp/batchAddAppToWkp', '/dh/instance/create']) {
    switches.setFault(path, { breakAfter: true })
    await breaksOff()
    switches.clearFaults()
  }
  // Closing the dialog must not forget the broken hire: opened again, it offers to go on rather
  // than to start.
  await press(hire, '取消')
  await press(card(page, '电商运营助理'), '召唤')
  await press(hire, '重新召唤')
  await page.waitForURL(/\/manage/)
  // The template's own ID belongs to somebody else, and the store would refuse it.
  await button(page, '发布到市场').click()
  await button(page, '上传并发布').click()
  await page.getByText('数字人模板已上传并提交发布').waitFor()

  const listed = await desk.askCloud<{ data: { wkpCode: string; wkpName: string }[] }>('/dh/instance/list', {
    pageNo: 1,
    pageSize: 9,
  })
  // Exactly two partners may exist after four broken tries, and the page size of 9 leaves room for
  // a duplicate to show. Sorting makes the order of the reply irrelevant: 我 (U+6211) comes before
  // 电 (U+7535).
  expect(listed.data.map(({ wkpName }) => wkpName).sort()).toEqual(['我的数字伙伴', '电商运营助理'])
  const { wkpCode } = listed.data.find(({ wkpName }) => wkpName === '电商运营助理') ?? expect.fail()
  const { assets }: DigitalHumanBuilderSnapshot = await desk.invoke('digital-human-template:builder-snapshot', wkpCode)
  // toMatchObject compares the length of arrays too, so one skill and one agent are demanded, and
  // a second copy left by a repeated step would fail here.
  expect(assets).toMatchObject({ skills: [expect.anything()], agentSlugs: [expect.any(String)], knowledgeCount: 1 })
  expect((await desk.invoke('scheduled-task:list', { wkpCode })).data).toHaveLength(1)
  await visit(page, '我的应用')
  await card(page, '商品价格采集').getByText('1 个').waitFor()
  // Only the part after # changes, so the page moves to the new partner's chat without loading its
  // document anew.
  await page.goto(page.url().replace(/#.*/, `#/ai-workspaces/${wkpCode}/chat`))
  await say(page, '你是谁')
  await answered(page, '我的角色设定是这样开头的')
})

chatJourney('gets an app, schedules it, and finds its run in the log', async (page, machine) => {
  const desk = deskOf(page, machine)
  const tasks = async (): Promise<ScheduledTask[]> => (await desk.invoke('scheduled-task:list')).data
  await visit(page, '能力中心')
  await page.getByRole('tab', { name: '应用商店' }).click()
  await press(card(page, '商品价格采集'), '商品价格采集')
  await press(dialog(page, '应用详情'), '获取')
  await press(dialog(page, '应用详情'), 'Close')
  await card(page, '商品价格采集').getByText('已获取').waitFor()

  await visit(page, '我的应用')
  await press(card(page, '商品价格采集'), '赋能')
  await button(page, '确定添加').click()
  await card(page, '商品价格采集').getByText('1 个').waitFor()

  await visit(page, '定时任务')
  await button(page, '创建定时任务').click()
  await page.getByRole('textbox', { name: '任务名称' }).fill('查价格')
  await choose(page, '执行数字伙伴', '我的数字伙伴')
  await page.getByText('应用调用绑定的自动化应用').click()
  await choose(page, '选择应用', '商品价格采集')
  await button(page, '配置参数').click()
  // The address is made from the cloud's current URL and looked for again in the stored parameters
  // after the restart.
  const address = `${machine.cloud.url}/practice/shop?mine`
  await page.getByRole('textbox', { name: '商品列表网址' }).fill(address)
  await button(page, '保存参数').click()
  await page.getByRole('tab', { name: '高级' }).click()
  await page.getByRole('textbox', { name: 'Cron 表达式' }).fill('* * * * *')
  await button(page, '保存任务').click()
  await page.getByText('已保存，尚未启用').waitFor()
  await card(page, '查价格').waitFor()

  // The task is opened and saved while the cloud is away, so the parameter form has to work
  // without it. The check after the restart shows that this save has not dropped the address
  // entered earlier.
  await machine.restartCloud(async () => {
    await press(card(page, '查价格'), '查价格')
    await button(page, '修改参数').click()
    await button(page, '保存参数').click()
    await button(page, '保存任务').click()
    await page.getByText('已更新').waitFor()
  })
  expect((await tasks())[0]?.paramsJson).toContain(address)

  // The switch is named after what a click would do, so finding "启用任务" also proves that the task
  // was still off.
  await card(page, '查价格').getByRole('switch', { name: '启用任务' }).click()
  await visit(page, '运行日志')
  // The schedule fires every minute, so this wait can last until the next full minute.
  const run = page.getByRole('row').filter({ hasText: '定时触发' }).last()
  await run.getByText('成功').waitFor()
  await visit(page, '定时任务')
  // Turned off before the details are opened, since a further run would add a row and `run`, being
  // the last match, would then point to that one.
  await card(page, '查价格').getByRole('switch', { name: '禁用任务' }).click()
  await card(page, '查价格').getByText('下次运行：未设置').waitFor()
  await visit(page, '运行日志')
  await press(run, '查看日志详情')
  await dialog(page, /日志详情/)
    .getByText('共 6 行数据')
    .waitFor()
  await press(dialog(page, /日志详情/), 'Close')
  const { data: runs } = await desk.invoke('runlog-operation', { type: 'list' })
  // Without the force option rmSync throws for a missing path, so this also proves that the log
  // was on disk before the page has to cope with its absence.
  rmSync(runs.at(-1).path)
  await press(run, '查看日志详情')
  await page.getByText('日志文件不存在').waitFor()
  await press(dialog(page, /日志详情/), 'Close')

  // Midnight on January 1 keeps this copy from firing during the journey, yet it is enabled,
  // unlike the task it was copied from. The warning on deletion has to name it.
  const yearly = { ...(await tasks())[0], taskName: '年度查价', cronExpr: '0 0 1 1 *', enabled: 1 }
  await desk.invoke('scheduled-task:create', yearly)
  await visit(page, '我的应用')
  await pickFromMenu(page, card(page, '商品价格采集'), '应用设置', '删除应用')
  await page.getByRole('alertdialog').getByText('定时任务「年度查价」正在使用它').waitFor()
  await press(page.getByRole('alertdialog'), '删除')
  await page.getByText('暂无应用').waitFor()
  // Deleting the app keeps both tasks and turns them off: the yearly one goes from 1 to 0, the
  // other was 0 already.
  await expect.poll(async () => (await tasks()).map(({ enabled }) => enabled)).toEqual([0, 0])
  const schema = () => desk.invoke('app-schema-operation', { type: 'get', data: { appCode: 'shop-prices' } })
  await expect.poll(schema).toMatchObject({ success: false })
  await visit(page, '定时任务')
  await press(card(page, '查价格'), '查价格')
  await page.getByText('原应用已被移除').waitFor()
})

chatJourney('saves a schedule unchanged, and switches one on the last page in place', async (page, machine) => {
  const desk = deskOf(page, machine)
  const [{ wkpCode } = expect.fail()] = await desk.partners()
  // A step of 60 over the minutes 0 to 59 hits only minute 0, so this means once an hour. A form
  // that rewrote it as "0 * * * *" would keep the times but fail the comparison after the save.
  const cronExpr = '*/60 * * * *'
  const task = { wkpCode, cronExpr, targetType: 'prompt', enabled: 0, paramsJson: '{"prompt":"报时"}' }
  const ids: string[] = []
  for (let number = 1; number <= 130; number++) {
    ids.push((await desk.invoke('scheduled-task:create', { ...task, taskName: `任务 ${number}` })).data.id)
  }
  await page.setViewportSize({ width: 2560, height: 1440 })
  await visit(page, '定时任务')
  // Each poll scrolls to the last card there is, which makes the list load more, until all 130 are
  // on the page.
  await expect
    .poll(async () => {
      await page.getByRole('article').last().scrollIntoViewIfNeeded()
      return page.getByRole('article').count()
    })
    .toBe(130)
  const last = page.getByRole('article').last()
  await last.scrollIntoViewIfNeeded()
  const place = await last.boundingBox()
  // Both changes happen at once, one from the page and one from outside it, to the last task and
  // to number 61 (index 60). The equal bounding box afterwards shows that the list neither jumped
  // nor shrank.
  await Promise.all([
    last.getByRole('switch').click(),
    desk.invoke('scheduled-task:update', { id: ids[60], taskName: '改过的' }),
  ])
  await last.getByRole('switch', { name: '禁用任务' }).waitFor()
  await card(page, '改过的').waitFor()
  expect(await last.boundingBox()).toEqual(place)

  await press(card(page, '改过的'), '改过的')
  await button(page, '保存任务').click()
  await page.getByText('已更新').waitFor()
  expect((await desk.invoke('scheduled-task:get', { id: ids[60] })).data).toMatchObject({ ...task, taskName: '改过的' })
  await page.getByRole('radio', { name: '表格视图' }).click()
  await button(page, '每 60 分钟').first().click()
  const times = page.getByRole('dialog').getByRole('listitem')
  await times.first().waitFor()
  const shown = (await times.allTextContents()).map(text => new Date(text).getTime())
  // The parser returns only times after its start. If the first one shown is 10:00:00, starting at
  // 09:59:59 makes it the parser's first as well. With five taken, the dialog must list exactly
  // five.
  const before = new Date((shown[0] ?? 0) - 1000)
  expect(
    CronExpressionParser.parse(cronExpr, { currentDate: before })
      .take(5)
      .map(time => time.getTime()),
  ).toEqual(shown)

  // Their partner is deleted on another computer.
  const partners = await desk.askCloud<{ data: { code: string }[] }>('/dh/instance/list', { pageNo: 1, pageSize: 9 })
  await desk.askCloud(`/dh/instance/delete?code=${partners.data[0]?.code}`)
  // Loads the page anew, so that it learns of the deletion before the task is edited.
  await page.reload()
  await visit(page, '定时任务')
  await button(page, '编辑').first().click()
  await button(page, '保存任务').click()
  // Beside the empty field's own text.
  await dialog(page, '编辑定时任务').getByText('请选择数字伙伴').nth(1).waitFor()
})

chatJourney(
  'installs skills of any name, refuses a changed one, and never calls a failed list empty',
  async (page, machine) => {
    const pack = (name: string) => packTexts({ 'SKILL.md': `---\nname: ${name}\ndescription: 练习\n---\n\n照着做。\n` })
    const skill = (name: string) => ({ name, archive: pack(name).toString('base64') })
    machine.allowErrors('SHA-256 不匹配')
    // The skill "changed" carries the hash of an archive for "chanted". The names are equally
    // long, so only the content tells the two apart. With 50 fillers before them, the three skills
    // of interest stand at the end of the list.
    machine.cloud.switches.addSkills([
      ...Array.from({ length: 50 }, (_, number) => skill(`filler-${number}`)),
      skill('My Skill'),
      skill('表格合并'),
      { ...skill('changed'), sha256: sha256(pack('chanted')) },
    ])
    const openMarket = async (name: string) => {
      await visit(page, '能力中心')
      await page.getByRole('tab', { name }).click()
    }
    const scrollToEnd = async () => {
      // Nothing scrolls further than this card, so reaching it has to be enough to bring in the
      // rest.
      await card(page, 'filler-38').scrollIntoViewIfNeeded()
      await card(page, 'changed').waitFor()
    }
    await openMarket('技能市场')
    await scrollToEnd()
    for (const name of ['My Skill', '表格合并', 'changed']) await press(card(page, name), '安装到数字伙伴')
    await page.getByText('SHA-256 不匹配').waitFor()
    // Waits for the installs to end, as the buttons are pressed without waiting in between.
    await expect.poll(() => button(page, '正在安装…').count()).toBe(0)
    // Leaving the tab and coming back makes the buttons show what was really installed. The
    // refused skill must still offer a first install.
    await openMarket('应用商店')
    await openMarket('技能市场')
    await scrollToEnd()
    for (const name of ['My Skill', '表格合并'])
      await card(page, name).getByRole('button', { name: '重新安装' }).waitFor()
    await card(page, 'changed').getByRole('button', { name: '安装到数字伙伴' }).waitFor()

    for (const open of [() => openMarket('伙伴市场'), () => openMarket('应用商店'), () => openMarket('技能市场')]) {
      // Leaves the market first, so that each tab is opened afresh while the cloud is away.
      await visit(page, '运行日志')
      await machine.restartCloud(async () => {
        await open()
        await button(page, '重试').waitFor()
        // count() doesn't wait, so it is asked only after the retry button has shown that the load
        // failed.
        expect(await page.getByText(/^暂无/).count()).toBe(0)
      })
      await button(page, '重试').click()
      await page.getByRole('article').first().waitFor()
    }

    // Partners that could not be read since the start are not "no partners".
    machine.allowErrors('服务繁忙')
    machine.cloud.switches.setFault('/dh/instance/list', { refuse: '服务繁忙' })
    await page.reload()
    await page.getByText('服务繁忙').first().waitFor()
    await openMarket('技能市场')
    await page.getByText('获取数字伙伴列表失败').waitFor()
    machine.cloud.switches.clearFaults()
    await button(page, '重试').click()
    await page.getByRole('button', { name: '安装到数字伙伴', disabled: false }).first().waitFor()
  },
)

chatJourney('makes an agent, runs it in a second partner, edits and deletes it', async (page, machine) => {
  const agent = card(page, '练习短文助手')
  const openLibrary = async () => {
    await visit(page, '能力中心')
    await button(page, '智能体库').click()
  }
  await visit(page, '数字伙伴')
  // The journey needs a second partner that doesn't have the agent yet. It is added in the cloud,
  // so the page must be loaded again to list it.
  machine.cloud.switches.addPartners(PHONE, 1)
  await page.reload()
  await button(page, '开始任务').nth(1).waitFor()
  await openLibrary()
  await button(page, '创建智能体').click()
  await page
    .getByRole('article')
    .filter({ hasText: '我的数字伙伴' })
    .getByRole('button', { name: /创建|开始任务/ })
    .click()
  await answered(page, '创建好了')

  await openLibrary()
  await press(agent, '运行 练习短文助手')
  // Pressed with the topic still empty, to see that the run is held back until it is filled in.
  await button(page, '运行').click()
  await page.getByText('请填写主题').waitFor()
  await page.getByRole('textbox', { name: '主题' }).fill('秋天')
  await choose(page, '数字伙伴', '测试伙伴 001')
  // The agent was made in the first partner's chat, so running it in the second one must ask
  // before it is added there.
  await button(page, '运行').click()
  await page.getByText('该智能体尚未赋能给「测试伙伴 001」，是否赋能并运行？').waitFor()
  await button(page, '赋能并运行').click()
  await answered(page, '关于这个智能体的请求')
  await conversation(page)
    .getByRole('button', { name: /练习短文助手.*已完成/ })
    .click()
  await dialog(page, /运行详情/)
    .getByText('秋天')
    .first()
    .waitFor()
  await page.keyboard.press('Escape')

  await openLibrary()
  await pickFromMenu(page, agent, '练习短文助手 更多操作', '在聊天中编辑')
  await conversation(page).getByText('请帮我修改这个智能体。').waitFor()
  await answered(page, '关于这个智能体的请求')
  await openLibrary()
  await pickFromMenu(page, agent, '练习短文助手 更多操作', '删除智能体')
  await press(page.getByRole('alertdialog'), '删除智能体')
  await page.getByText('暂无智能体').waitFor()
})
