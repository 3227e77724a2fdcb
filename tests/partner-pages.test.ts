/*
 * Works on a partner's manage page: writing a knowledge document, importing files, and setting up,
 * publishing and importing the partner. openManagePage prepares each test with its own machine,
 * signs in and returns helpers bound to that page. Files go in through `put` and `choose`: the
 * first writes them into the machine's folder, the second notes which paths the next file chooser
 * will answer with, so it must be called before the button that opens one. Changes from elsewhere,
 * and checks of what is stored, go through the `partners` API instead of the page.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import type { WorkspaceSessionApi } from '../common/ipc/window'
import { pdfOf } from '../main/knowledge/extraction/testing'
import { LocalDingTalk } from '../platform/dingtalk/testing/local-dingtalk'
import { build } from '../scripts/build.mjs'
import { apiOf } from './bridge'
import { answered, button, say, signIn } from './chat'
import { Machine } from './program'

/** A newcomer on the manage page of the first partner. A script takes the place of the file chooser. */
async function openManagePage(environment: Record<string, string> = {}) {
  await build()
  const machine = await Machine.create()
  // Returns the full path, so that a call can be passed straight to `choose`.
  const put = (name: string, content: string | Uint8Array, mode = 0o644) => {
    const path = join(machine.folder, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, content, { mode })
    return path
  }
  // The script reads the file "choice" each time it runs, so the last choice stays valid until
  // another replaces it. Its folder comes first in PATH and wins over an installed zenity, and the
  // environment has to be set before signIn.
  const chooser = put('bin/zenity', `#!/bin/sh\ncat '${join(machine.folder, 'choice')}'\n`, 0o755)
  machine.environment = { ...environment, PATH: dirname(chooser) + delimiter + process.env.PATH, DISPLAY: ':77' }
  const page = await signIn(machine)
  await page.getByRole('button', { name: '的更多操作' }).click()
  await page.getByRole('menuitem', { name: '管理' }).click()
  await page.getByRole('heading', { name: '角色说明' }).waitFor()
  return {
    machine,
    page,
    put,
    // Several paths are joined by the control character U+001F, and the script prints them just as
    // they are. A single path gets no separator.
    choose: (...paths: string[]) => put('choice', paths.join('\u001f')),
    partners: apiOf<WorkspaceSessionApi>(page, 'workspaceSessionApi'),
    wkpCode: codeOf(page),
    sees: (text: string | RegExp) => page.getByText(text).first().waitFor(),
  }
}

/**
 * Gives an empty string when the address is not that of a manage page, so it may be called only
 * once that page is open.
 */
const codeOf = (page: Page) => /ai-workspaces\/([^/]+)\/manage/.exec(page.url())?.[1] ?? ''

it('writes a document that the partner finds, and loses no word of it', async () => {
  const { page, partners, wkpCode, sees } = await openManagePage()
  const { keyboard } = page
  const text = page.getByRole('textbox', { name: '文档正文' })
  // Reads the first document of the library, which is enough as the test keeps only one at a time.
  const stored = async () => {
    const { documents } = await partners.listKnowledgeLibrary(wkpCode)
    return partners.getKnowledgeDocument(wkpCode, documents[0]?.id ?? '')
  }
  const reopen = async () => {
    await button(page, '价目表').click()
    // The keyboard types into whatever has the focus, so keys sent before the text has it would be
    // lost.
    await expect.poll(() => text.evaluate(node => node.matches(':focus'))).toBe(true)
  }
  await page.getByRole('tab', { name: '工作区资产' }).click()
  await sees('暂无自建文档')
  await button(page, '新建文件').first().click()
  await keyboard.type('价目表\n')
  // The very first key belongs to the text, not to the title.
  await page.getByLabel('文档标题').waitFor()

  await keyboard.type('/')
  await page.getByRole('listbox', { name: '常用块' }).waitFor()
  // Escape closes the list but leaves the typed slash in the text, which is why Backspace follows.
  await keyboard.press('Escape')
  await page.getByRole('listbox').waitFor({ state: 'detached' })
  await keyboard.press('Backspace')
  // The block is searched by the pinyin of 标题, and choosing 标题 2 gives the "## " expected below.
  await keyboard.type('/biaoti')
  await page.getByRole('option', { name: '标题 2' }).click()
  // Tab belongs to the text, and leads at no place into the title.
  await keyboard.type('五金\nmax_tokens 归 R&D 管')
  await keyboard.press('Tab')
  await keyboard.type('\n/todo\n盘点\n')
  // Tab nests a task under the one before it, which shows in the Markdown as two spaces before "-
  // [ ] 货架".
  await keyboard.press('Tab')
  await keyboard.type('货架\n')
  await keyboard.press('Shift+Tab')
  await keyboard.press('Enter')
  // The event is made by hand and carries its own data, so the system's clipboard plays no part.
  // The cell "18|20" holds the character that separates columns in Markdown.
  await page.evaluate(`{
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/html', '<table><tr><td>扳手</td><td>18|20</td></tr><tr><td>钳子</td><td>4</td></tr></table>')
    document.activeElement.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  }`)
  await button(page, '沉浸模式').click()
  await button(page, '同步知识库').click()
  await sees('已同步到知识库')
  const { contentMarkdown } = await stored()
  // The underscore and the ampersand must come through unescaped, while the next check wants the
  // pipe within a cell written as \\|, or that row would gain a column.
  expect(contentMarkdown).toMatch(/^## 五金\n\nmax_tokens 归 R&D 管\n\n- \[ \] 盘点\n {2}- \[ \] 货架\n/)
  expect(contentMarkdown).toMatch(/\| 扳手 +\| 18\\\|20 \|\n\| 钳子 +\| 4 +\|/)
  // Neither the other size nor the save has built the editor anew.
  expect(await button(page, '撤销').isEnabled()).toBe(true)

  // The Back key in the middle of a word.
  await text.getByText('五金').click()
  // Puts the cursor behind 五金, so the unfinished word must later be found as "五金half".
  await keyboard.press('End')
  await keyboard.type('half')
  // Goes back right after the last key, without a wait or a save, so the editor has to keep the
  // text by itself.
  await page.goBack()
  await button(page, '开始任务').click()
  await say(page, '查知识库：max_tokens')
  await answered(page, /归 R&D 管/)
  await button(page, '数字伙伴管理').click()
  await page.getByRole('tab', { name: '工作区资产' }).click()
  await sees('有未同步修改')
  await reopen()
  expect(await text.innerText()).toContain('五金half')

  // Changed elsewhere, then deleted elsewhere.
  const { id } = await stored()
  // Changes the stored document while the editor still holds the older text. Leaving the editor
  // must then ask first, and until the answer the stored text stays 别处.
  await partners.saveKnowledgeDocument(wkpCode, id, { contentMarkdown: '别处' })
  await keyboard.type('mine')
  await keyboard.press('Escape')
  await button(page, '覆盖').waitFor()
  expect((await stored()).contentMarkdown).toBe('别处')
  await button(page, '覆盖').click()
  await text.waitFor({ state: 'detached' })
  expect((await stored()).contentMarkdown).toContain('mine')
  await reopen()
  await partners.deleteKnowledgeDocument(wkpCode, id)
  await keyboard.type('lost')
  await keyboard.press('Escape')
  await button(page, '放弃修改').click()
  await sees('暂无自建文档')
})

it('imports files and materials, and says why one is of no use', async () => {
  const { page, put, choose, sees } = await openManagePage()
  const document = (name: string) => join(import.meta.dirname, 'documents', name)
  await page.getByRole('tab', { name: '工作区资产' }).click()
  // One readable PDF, one made from an empty text and one old Word file. Only one of them may be
  // reported as failed, with a hint at the token.
  choose(document('chromium.pdf'), put('扫描.pdf', pdfOf([''])), put('旧.doc', 'old'))
  await button(page, '导入知识文件').click()
  await page.getByRole('combobox', { name: '资料标签' }).click()
  await page.keyboard.type('合同\n')
  await page.keyboard.press('Escape')
  await button(page, '选择文件').click()
  await sees(/^1 个文件导入失败：.*令牌/)

  // The polls leave an open dialog alone.
  await button(page, '解析设置').click()
  await page.getByRole('switch', { name: '云解析' }).click()
  await page.getByLabel('访问令牌').fill('token')
  // Both patterns are anchored, because 可查询 is also a part of 不可查询 and would be found there.
  await sees(/^可查询$/)
  await sees(/^不可查询$/)
  expect(await page.getByLabel('访问令牌').inputValue()).toBe('token')
  await button(page, '取消').click()

  await button(page, '导入知识文件').click()
  // The same PDF is imported a second time, now without choosing a tag. It must still count as one
  // document, and the tag 合同 from the first import must still be on it.
  choose(document('chromium.pdf'))
  await button(page, '选择文件').click()
  await sees('1 个可查询')
  await page.getByRole('listitem').filter({ hasText: 'chromium' }).getByRole('button', { name: '编辑标签' }).click()
  await page.getByRole('dialog').getByText('合同').waitFor()
  await page.keyboard.press('Escape')

  // An empty file, JSON that breaks off and a text of three million characters. The preview has to
  // say something fitting for each: a note that it is empty, the raw text, or advice to open it
  // locally.
  choose(put('空.md', ''), put('坏.json', '{"a":'), put('长.txt', 'x'.repeat(3_000_000)), document('chromium.pdf'))
  await button(page, '添加素材').click()
  await sees(/^4 个素材/)
  const materials = page.getByRole('region', { name: '素材库' })
  for (const [name, shown] of Object.entries({
    '空.md': '空文件',
    '坏.json': '{"a":',
    '长.txt': '该素材可在本地打开查看',
  })) {
    await materials.getByRole('button', { name }).click()
    await page.getByRole('dialog').getByText(shown).waitFor()
    await page.keyboard.press('Escape')
  }
  await materials.getByRole('searchbox').pressSequentially('坏.json')
  await sees(/^1 个素材/)
  await button(page, '移出素材库').click()
  await button(page, '移出').click()
  // The search still holds 坏.json, and the other three materials remain, so the page must speak of
  // no match and not of an empty library.
  await sees('没有匹配的素材')
})

it('gives a partner a role and a robot, publishes it and imports it again', async () => {
  const dingTalk = await LocalDingTalk.start()
  onTestFinished(() => dingTalk.close())
  const { machine, page, put, choose, partners, sees } = await openManagePage({ KORVANE_DINGTALK_URL: dingTalk.url })
  const { switches } = machine.cloud

  // Another change leaves a half-written role alone, and so does a look at another tab.
  const role = page.getByRole('region', { name: '角色说明', exact: true })
  // The text is typed but not saved until both skills have been added and another tab was visited.
  await role.getByRole('button', { name: '编辑' }).click()
  await role.getByRole('textbox').fill('你是五金店的掌柜')
  for (const name of ['PDF合并', 'PDF转图片']) {
    choose(put(`${name}/SKILL.md`, `---\nname: ${name}\ndescription: 处理 PDF\n---\n照做。`))
    await button(page, '添加技能文件').click()
    await button(page, `删除${name}`).waitFor()
  }
  await page.getByRole('tab', { name: '工作区资产' }).click()
  await page.getByRole('tab', { name: '角色与人设' }).click()
  await role.getByRole('button', { name: '保存' }).click()
  await sees('角色说明已保存')
  await button(page, '开始任务').click()
  await say(page, '你是谁')
  await answered(page, '你是五金店的掌柜')
  await page.goBack()
  await role.getByText('你是五金店的掌柜').waitFor()

  const robot = dingTalk.addRobot()
  const saveSecret = async (secret: string) => {
    await page.getByLabel('Client Secret').fill(secret)
    await button(page, '保存配置').click()
  }
  await button(page, 'IM配置').click()
  await page.getByRole('switch', { name: '启用钉钉机器人' }).click()
  await page.getByLabel('Client ID').fill(robot.clientId)
  // With a wrong secret the status has to name the field at fault, before the right one is tried.
  await saveSecret('wrong')
  await page.getByRole('status').getByText('Client Secret').waitFor()
  await saveSecret(robot.clientSecret)
  await sees(/^已连接$/)
  // A save connects anew, and the old connection would answer nothing any more.
  const { openings } = dingTalk
  await saveSecret('')
  // Compares with the count read before the save. The field was left empty for that save, and
  // askForCode then waits until the robot is connected again, so the stored secret must still be
  // in use.
  await expect.poll(() => dingTalk.openings).toBeGreaterThan(openings)
  const askForCode = async () => {
    // Remembers how many replies there are, so that only a new one is read: after two replies, the
    // next is at index 2.
    const before = robot.replies.length
    // The robot must be connected before it is spoken to, as a save may just have replaced its
    // connection.
    await expect.poll(() => robot.isConnected).toBe(true)
    robot.say('小王', '在吗')
    await expect.poll(() => robot.replies[before]).toContain('授权码')
    return /\d{6}/.exec(robot.replies[before] ?? '')?.[0] ?? ''
  }
  await page.getByLabel('授权码').fill(await askForCode())
  await page.keyboard.press('Enter')
  await button(page, '移除使用者：小王').waitFor()
  await button(page, '移除使用者：小王').click()
  await sees('不会回答任何人')
  // Once removed, the same user must be asked for a code again instead of getting an answer.
  await askForCode()
  await page.keyboard.press('Escape')

  machine.allowErrors('发布数字人模板失败')
  switches.setFault('/dh/store/publish', { refuse: '商店维护中' })
  await button(page, '发布到市场').click()
  await page.getByLabel('模板 ID').fill('hardware')
  expect(await page.getByLabel('模板名称').inputValue()).toBe('我的数字伙伴')
  await page.getByLabel('模板名称').fill('五金掌柜')
  await button(page, '上传并发布').click()
  await sees('商店维护中')
  switches.clearFaults()
  // Starts listening before the click, or the request could pass unseen, and after the refused
  // try, whose request would match as well. It is awaited only when the bundle's address is
  // needed.
  const announced = page.waitForRequest(
    request => request.method() === 'POST' && request.url().endsWith('/dh/store/publish'),
  )
  // Pressed again without filling in anything, so the dialog must have kept its ID and name
  // through the refusal.
  await button(page, '上传并发布').click()
  await sees('数字人模板已上传并提交发布')
  const bundle = await fetch((await announced).postDataJSON().bundleUrl)
  const archive = put('五金.zip', new Uint8Array(await bundle.arrayBuffer()))

  // An import that breaks goes on, and makes one partner.
  await button(page, '返回').click()
  await page.getByRole('listitem', { name: 'PDF转图片' }).waitFor()
  await sees(/^钉钉$/)
  choose(archive)
  await button(page, '添加').click()
  await page.getByRole('menuitem', { name: '从 ZIP 导入' }).click()
  await sees('0 个 APP 依赖')
  machine.allowErrors('导入数字伙伴失败')
  // Refuses the creation until the faults are cleared. The same button then has to carry the
  // import on.
  switches.setFault('/dh/instance/create', { refuse: '稍后再来' })
  await button(page, '新建并导入').click()
  await sees('已中断')
  switches.clearFaults()
  await button(page, '新建并导入').click()
  await page.getByRole('heading', { name: '五金掌柜' }).waitFor()
  await role.getByText('你是五金店的掌柜').waitFor()
  await button(page, '删除PDF合并').waitFor()
  // The first partner and the imported one: a third would mean that the broken try had left one
  // behind.
  expect(await partners.list()).toHaveLength(2)
})
