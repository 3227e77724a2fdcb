/*
 * Goes through the settings of a partner's workspace and checks that the next answer in the chat
 * obeys them. Three commands are approved for good, two of these approvals are taken back, a
 * folder is trusted and a server is added whose program doesn't exist. The scripted model then
 * asks for tools again, and which of them still need a click shows what was really stored.
 * Settings and chat are two addresses of one window, so the test keeps the address of the chat to
 * find its way back.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import type { WorkspaceSettingsView } from '../common/config/workspace-settings'
import { answered, button, chatJourney, composer, openList, openPartnerCode, say } from './chat'

const region = (page: Page, name: string) => page.getByRole('region', { name, exact: true })

const openSection = (page: Page, name: RegExp) =>
  page.getByRole('navigation', { name: '设置' }).getByRole('button', { name }).click()

async function openSettings(page: Page) {
  await page.evaluate(`location.hash = '#/person?active=settings'`)
  await button(page, '打开设置').click()
}

chatJourney(
  'takes approvals back, trusts a folder and tells of a server that can’t start, also with a conversation open',
  async (page, machine) => {
    const chat = new URL(page.url()).hash
    const code = openPartnerCode(page)
    const stored = () =>
      page.evaluate<WorkspaceSettingsView>(
        `workspaceSessionApi.ensureSessionWorkspace('${code}').then(({ id }) => aiApi.getWorkspaceSettings(id))`,
      )
    const touch = (name: string) => ({ name: 'Bash', input: { command: `touch ~/${name}.txt` } })
    const names = ['one', 'two', 'three']
    // All three commands come in one turn, so several cards can be open together; the file name in
    // the command tells them apart.
    machine.cloud.switches.playModel('三条命令', [{ tools: names.map(touch) }, { text: '三条都好了。' }])
    await say(page, '三条命令')
    for (const name of names) {
      const card = page.getByRole('region', { name: /命令|文件/ }).filter({ hasText: `touch ~/${name}.txt` })
      // The box has to be ticked before the button is clicked: it turns a single approval into one
      // of the rules that are listed later.
      await card.getByRole('checkbox').check()
      await card.getByRole('button', { name: '允许本次' }).click()
    }
    await answered(page, '三条都好了。')

    await openSettings(page)
    await openSection(page, /^权限/)
    await page.getByRole('table', { name: '默认权限' }).getByText('基础只读文件查看命令').waitFor()
    await page.getByRole('table', { name: '默认权限' }).getByText('MCP 只读查询类工具').waitFor()
    await page.getByRole('table', { name: 'Workspace 自定义' }).getByText('three').waitFor()

    await openSection(page, /^Workspace/)
    // Counting starts at zero, so this waits for the third approval in the audit.
    await region(page, '安全审计').getByText('已批准').nth(2).waitFor()
    const rules = region(page, '始终允许规则')
    // Both before any answer has come.
    await rules.getByRole('button', { name: '移除' }).evaluateAll(buttons => {
      // Both clicks happen in one go inside the page. If the second removal worked from the list
      // as it was before the first, a removed rule would come back. Of one, two and three, only
      // the last may stay.
      for (const remove of buttons.slice(0, 2)) remove.click()
    })
    await expect.poll(() => rules.getByRole('listitem').allTextContents()).toEqual([expect.stringContaining('three')])

    await page.getByRole('combobox', { name: '文件访问范围' }).click()
    await page.getByRole('option', { name: /全部权限/ }).click()
    // Full access is chosen but not confirmed, so the stored mode has to be 'default' still, as
    // checked below.
    await button(page, '取消').click()

    const source = region(page, '默认数据源').getByRole('switch').first()
    // Two quick clicks must cancel each other out, even if the second comes before the first is
    // stored.
    await source.click()
    await source.click()
    const folder = join(machine.folder, 'trusted')
    mkdirSync(folder)
    await page.getByRole('textbox', { name: '目录路径' }).fill(folder)
    await page.getByRole('combobox', { name: '访问权限', exact: true }).click()
    await page.getByRole('option', { name: /^读写/ }).click()
    await button(page, '添加信任目录').click()
    await button(page, '移除信任目录').waitFor()
    await expect.poll(stored).toMatchObject({
      filePermissionMode: 'default',
      enabledSourceSlugs: expect.arrayContaining(['workspace-knowledge']),
    })

    const servers = region(page, '本地 MCP 服务器')
    await servers.getByRole('textbox', { name: '名称' }).fill('文件')
    await servers.getByRole('textbox', { name: '命令' }).fill('no-such-program')
    await button(page, '添加本地 MCP').click()
    await servers.getByRole('switch', { name: '文件 默认启用', checked: true }).waitFor()

    await page.evaluate(`location.hash = '${chat}'`)
    await composer(page).waitFor()
    await (await openList(page)).getByRole('listitem').first().click()
    await answered(page, '三条都好了。')
    const file = join(folder, 'note.md')
    // One tool for each case: a write into the trusted folder, a command whose rule is left, and
    // one whose rule was removed.
    machine.cloud.switches.playModel('再来一次', [
      { tools: [{ name: 'Write', input: { file_path: file, content: 'x' } }, touch('three'), touch('one')] },
      { text: '又好了。' },
    ])
    await say(page, '再来一次')
    const asked = page.getByRole('region', { name: /命令|文件/ }).filter({ hasText: 'touch ~/one.txt' })
    // Only this one gets a click. If the write or the other command asked as well, nobody would
    // answer it and the closing text would not come.
    await asked.getByRole('button', { name: '拒绝' }).click()
    await answered(page, '又好了。')
    expect(existsSync(file)).toBe(true)

    await openSettings(page)
    await openSection(page, /^Workspace/)
    await servers.getByText('找不到程序“no-such-program”').waitFor()
  },
)
