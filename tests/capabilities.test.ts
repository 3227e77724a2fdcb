/*
 * Walks through the cards beside the chat as a user would: apps, skills, connectors and schedules
 * are added, used, switched off or removed. Each journey drives the page for what a user can
 * click, and goes through the desk or the page's own API for what has to be prepared or read
 * behind it. Outcomes are checked where they arrive, such as in the receipt of a run or the
 * headers that a server got, and not just on the page.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { OptionType } from '../common/apps/task-document'
import { startRemoteServer } from '../main/sources/mcp/testing/remote-server'
import { extract, field, step } from '../platform/executor/testing/flow-runner'
import { startSmallSite } from '../platform/executor/testing/small-site'
import { AppDesk } from './app-desk'
import { answered, button, chatJourney, composer, openPartner, openPartnerCode, say } from './chat'

const card = (page: Page, name: string) =>
  page.getByRole('complementary', { name: '侧边栏' }).getByRole('region', { name, exact: true })
/**
 * The heading button is named by the card and a count, such as "技能 1". The digit in the pattern
 * keeps other buttons that merely start with the same word from matching.
 */
const unfold = (page: Page, name: string) =>
  card(page, name)
    .getByRole('button', { name: new RegExp(`^${name} \\d`) })
    .click()
const dialog = (page: Page, name: string | RegExp) => page.getByRole('dialog', { name })
const confirm = (page: Page, name: string) => page.getByRole('alertdialog').getByRole('button', { name }).click()

/**
 * The plus button opens a dialog of ways to add something, and the entry is looked for only inside
 * that dialog.
 */
async function add(page: Page, plus: string, entry: string) {
  await button(page, plus).click()
  await page.getByRole('dialog').getByRole('button', { name: entry }).click()
}

chatJourney('binds an app, runs it with own values and has them again without the cloud', async (page, machine) => {
  const desk = new AppDesk(page, machine.cloud.url, machine.userData)
  const { id } = await desk.invoke('auth:get-profile')
  await desk.askCloud(`/app/store/download?appCode=form-fill&userId=${id}&sign=korvane`)
  await button(page, '添加应用').click()
  const menu = dialog(page, '搜索应用')
  await menu.getByRole('searchbox').fill('表单')
  await menu.getByRole('button', { name: '表单填写练习' }).waitFor()
  await menu.getByRole('searchbox').press('ArrowDown')
  await page.keyboard.press('Enter')
  await unfold(page, '应用')
  await button(page, '运行表单填写练习').click()
  const name = dialog(page, '启动应用').getByRole('textbox', { name: '姓名' })
  // The name may come filled in, so it is emptied first to show that the run cannot start without
  // it.
  await name.fill('')
  expect(await button(page, '开始运行').isDisabled()).toBe(true)
  await name.fill('林晓雨')
  // The form page is held back before the run starts, so the run is surely still going when its
  // authorization is opened below. Without the hold it could end first, and the refusal would not
  // appear.
  const letRunEnd = machine.cloud.switches.hold('/practice/form')
  await button(page, '开始运行').click()
  await page.getByText('已加入运行队列: 表单填写练习').waitFor()
  // The id is taken from the queue while the run is held, because it is needed later to fetch the
  // receipt of this very run.
  const { queue } = await desk.invoke('run-queue:get', { wkpCode: openPartnerCode(page) })
  await button(page, '打开表单填写练习授权').click()
  await page.getByText('应用运行中，无法更新授权，请先停止运行中的应用').waitFor()
  letRunEnd()
  await card(page, '应用').getByRole('img', { name: '上次运行成功' }).waitFor()
  await page.getByText('「表单填写练习」运行完成').waitFor()
  await button(page, '查看文件').waitFor()
  expect(JSON.stringify(await desk.ended(queue[0].id))).toContain('谢谢您，林晓雨！')

  await machine.restartCloud(async () => {
    await button(page, '运行表单填写练习').click()
    await page.getByText('获取应用信息失败').waitFor()
    // The locator is resolved anew at each use, so it now finds the field of the second dialog.
    // The name typed for the first run has to be there although the app's details could not be
    // fetched.
    await expect.poll(() => name.inputValue()).toBe('林晓雨')
    await button(page, '取消').click()
  })
  await button(page, '移除表单填写练习').click()
  await confirm(page, '移除')
  await page.getByText('把已有应用交给数字伙伴调用').waitFor()
})

chatJourney(
  'uploads the file that the user picks in the run form, and none that is only named',
  async (page, machine) => {
    const site = await startSmallSite()
    const contract = join(machine.userData, 'contract.txt')
    writeFileSync(contract, '合同内容')
    const desk = new AppDesk(page, machine.cloud.url, machine.userData)
    const variable = { id: 'f', name: '合同', dataType: 'text', varType: 'input', value: '', defaultValue: '' }
    const steps = [
      step(OptionType.OPEN_PAGE, { links: `${site.url}/slow` }),
      step(OptionType.INPUT_TEXT, { xpath: '//label', value: 'Field["合同"]' }),
      extract(field('收到', '//*[@id="said"]')),
    ]
    // The same variable that the step reads as Field["合同"] becomes a file field in the run form
    // through its control type.
    const globalParams = [{ ...variable, inputConfig: { controlType: 'file', required: true } }]
    const appCode = await desk.publish('交合同', steps, { globalParams })
    const wkpCode = openPartnerCode(page)
    const partner = (await desk.partners()).find(partner => partner.wkpCode === wkpCode) ?? expect.fail()
    await desk.bind(partner, [appCode])
    // Here the path arrives as a plain run parameter, without the form. It names an existing file,
    // yet the run has to fail instead of handing that file to the page.
    const named = await desk.ended(
      await desk.start(partner, appCode, { runParams: JSON.stringify({ 合同: contract }) }),
    )
    expect(named?.receipt?.summary.error).toContain('没有把文件交给网页')

    await openPartner(page)
    await unfold(page, '应用')
    await button(page, '运行交合同').click()
    await dialog(page, '启动应用').getByRole('textbox', { name: '合同' }).fill(contract)
    await button(page, '开始运行').click()
    await page.getByText('已加入运行队列: 交合同').waitFor()
    const { queue } = await desk.invoke('run-queue:get', { wkpCode })
    // The page reports what it received, so the text of the file, and not its path, proves the
    // upload.
    expect((await desk.ended(queue[0].id))?.receipt?.outputs.items).toEqual([{ 收到: '合同内容' }])
    site.close()
  },
)

chatJourney('adds skills, a connector and a schedule beside the chat', async (_first, machine) => {
  const [bin, folder] = [join(machine.folder, 'bin'), join(machine.folder, 'greeting')]
  mkdirSync(bin)
  mkdirSync(folder)
  writeFileSync(
    join(folder, 'SKILL.md'),
    '---\nname: greeting\nname_zh: 问候语\ndescription: 写问候\n---\n\n先问好。\n',
  )
  // Stands in for the system's folder chooser: whatever it is asked, it prints the skill's folder
  // as the choice.
  writeFileSync(join(bin, 'zenity'), `#!/bin/sh\necho '${folder}'\n`, { mode: 0o755 })
  // A changed environment reaches only a newly started program. The first page goes with the old
  // one, so the journey continues on the page that open returns.
  await machine.quit()
  machine.environment = { PATH: bin + delimiter + process.env.PATH, DISPLAY: ':77' }
  const page = await machine.open()
  await openPartner(page)

  await add(page, '添加技能', '从技能市场添加')
  await button(page, '安装到当前数字伙伴').first().click()
  await button(page, '重新安装此技能').waitFor()
  await dialog(page, /^技能市场/)
    .getByRole('button', { name: '关闭', exact: true })
    .click()
  await add(page, '添加技能', '从本地文件夹导入')
  await unfold(page, '技能')
  await button(page, '删除问候语').waitFor()
  // Typed key by key, since the list of skills is to react to the slash and the letters. The first
  // Enter takes the offered skill into the message and the second sends it.
  await composer(page).pressSequentially('/问候')
  await page.getByRole('option', { name: /问候语/ }).waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await answered(page, '我加载了技能“问候语”')
  await button(page, '删除问候语').click()
  await confirm(page, '删除')
  await card(page, '技能').getByRole('img', { name: '问候语' }).waitFor({ state: 'detached' })

  // A draft is already there when the schedule's prompt is put in; the pattern below demands that
  // it stays, in front of the prompt.
  await composer(page).fill('还有一件事')
  await add(page, '选择定时任务创建方式', '对话创建')
  await expect.poll(() => composer(page).innerText()).toMatch(/^还有一件事\n+我想创建一个定时任务/)
  await page.keyboard.press('Enter')
  await answered(page, '要创建这个定时任务吗')
  await say(page, '确认')
  await unfold(page, '值守任务')
  await page.getByRole('switch', { name: '关闭每日提醒' }).click()
  await page.getByRole('switch', { name: '开启每日提醒' }).waitFor()
  await answered(page, '定好了')

  // A delivery takes the panel away, but not the editor.
  await button(page, '编辑每日提醒').click()
  const editor = dialog(page, '编辑定时任务')
  await editor.getByRole('textbox', { name: '任务名称' }).fill('喝水')
  expect(await editor.getByRole('combobox', { name: '执行数字伙伴' }).isDisabled()).toBe(true)
  // The message goes through the page's API because the open editor stands in front of the
  // composer. Its answer delivers a file while the schedule is still being edited.
  await page.evaluate(`aiApi.getSessions().then(([{ id }]) => aiApi.sendMessage(id, '写一个文件'))`)
  // Saving has to wait until the panel is really gone, or the editor would not be tested without
  // the card it was opened from.
  await page.getByText('值守任务').first().waitFor({ state: 'detached' })
  await button(page, '保存任务').click()
  await page.getByRole('tab', { name: '能力' }).click()
  await card(page, '值守任务').getByRole('img', { name: '喝水' }).waitFor()

  const stock = await startRemoteServer()
  try {
    const source = {
      name: 'Stock',
      provider: 'shop',
      type: 'mcp',
      enabled: true,
      mcp: { url: stock.url, authType: 'bearer' },
    }
    // The source is created behind the page's back, so the page is loaded again before the
    // connector is looked for.
    await page.evaluate(`aiApi.createSource('${openPartnerCode(page)}', ${JSON.stringify(source)})`)
    await page.reload()
    await openPartner(page)
    await page.getByRole('tab', { name: '能力' }).click()
    await button(page, '添加连接器').click()
    await page.getByRole('article', { name: 'Stock' }).getByRole('button', { name: '去授权' }).click()
    await dialog(page, '连接 Stock').getByRole('textbox').fill('key')
    await page.keyboard.press('Enter')
    // The catalogue, from which the dialog came, is gone.
    await button(page, '添加连接器').and(page.locator(':focus')).waitFor()
    await unfold(page, '连接器')
    // Asks in a new conversation, with the model scripted to call the tool, and returns the
    // authorization header that reached the server, or undefined if no such call came.
    const find = async (question: string) => {
      const tools = [{ name: 'mcp__stock__find', input: {} }]
      // The header outlasts a question. If it were not cleared, the second question would return
      // "Bearer key" from the first even with the connector switched off.
      stock.lastHeaders.authorization = undefined
      await button(page, '开始新任务').first().click()
      machine.cloud.switches.playModel(question, [{ tools }, { text: '查过了。' }])
      await say(page, question)
      await answered(page, '查过了。')
      return stock.lastHeaders.authorization
    }
    expect(await find('有多少库存')).toBe('Bearer key')
    await page.getByRole('switch', { name: '关闭Stock' }).click()
    await page.getByText('Stock已关闭').waitFor()
    // The model still tries the same tool, so a missing header shows that switching off holds the
    // call back, not that nobody asked for it.
    expect(await find('现在还有多少')).toBeUndefined()
  } finally {
    await stock.stop()
  }
})
