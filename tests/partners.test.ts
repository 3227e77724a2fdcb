/*
 * Takes one partner through creation, renaming and deletion in the running program. For each of
 * the three, the test cloud refuses once, and the page must show the refusal's words before a
 * second attempt goes through. The steps build on each other: after the creation the program is
 * restarted, and from there on `again` is the page to use, no longer `page`.
 */
import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { AppDesk } from './app-desk'
import { button, chatJourney, holdModel, openPartnerCode, say } from './chat'

const card = (page: Page, name: string) => page.getByRole('heading', { name, exact: true, level: 3 })
const nameField = (page: Page) => page.getByRole('textbox', { name: '数字伙伴名称' })

/** As the system's chooser does it: playwright's own way gives a file without a path. */
async function chooseFile(page: Page, path: string) {
  // The file input is addressed by node id, so the document is fetched first: the search starts at
  // its root node and gives the first match.
  const devtools = await page.context().newCDPSession(page)
  const { root } = await devtools.send('DOM.getDocument')
  const { nodeId } = await devtools.send('DOM.querySelector', { nodeId: root.nodeId, selector: 'input[type=file]' })
  await devtools.send('DOM.setFileInputFiles', { nodeId, files: [path] })
}

chatJourney('makes, changes and deletes a partner, each after a refusal of the cloud', async (page, machine) => {
  const { switches } = machine.cloud
  machine.allowErrors('上传图标失败', '名额已满', '名称已被占用', '服务维护中', /net::\w+ .*\/dh\/instance\/delete/)
  const answer = holdModel(machine)
  const partner = openPartnerCode(page)
  await say(page, '你好')
  const desk = new AppDesk(page, machine.cloud.url, machine.userData)
  await expect.poll(() => desk.invoke('ai:get-sessions', partner)).toMatchObject([{ isProcessing: true }])
  await page.goBack()
  await page.getByText('1 进行中').waitFor()
  answer()
  await page.getByText('空闲').waitFor()

  // With `times: 1` the first Enter ends in '名额已满', and the second, on the same filled form,
  // creates the partner.
  switches.setFault('/dh/instance/create', { refuse: '名额已满', times: 1 })
  await button(page, '创建').click()
  await page.getByRole('radio', { name: '自定义上传' }).click()
  const picture = join(machine.folder, '坏.png')
  // The name says PNG but the content is text, so reading the picture has to fail. The form goes
  // on without it.
  await writeFile(picture, 'no picture')
  await chooseFile(page, picture)
  await page.getByText('无法读取这张图片').waitFor()
  await page.getByRole('radio', { name: '餐饮领域' }).click()
  await nameField(page).fill('门店助手')
  await nameField(page).press('Enter')
  await page.getByText('名额已满').waitFor()
  await nameField(page).press('Enter')
  await card(page, '门店助手').waitFor()

  await machine.quit()
  const again = await machine.open()
  await card(again, '门店助手').waitFor()
  await expect.poll(() => again.getByRole('heading', { level: 3 }).count()).toBe(2)

  switches.setFault('/dh/instance/update', { refuse: '名称已被占用', times: 1 })
  await button(again, '门店助手 的更多操作').click()
  await again.getByRole('menuitem', { name: '编辑' }).click()
  await nameField(again).fill('库存助手')
  await nameField(again).press('Enter')
  await again.getByText('名称已被占用').waitFor()
  await nameField(again).press('Enter')
  await card(again, '库存助手').waitFor()

  // A refused deletion must leave the disk as it was: still two folders.
  switches.setFault('/dh/instance/delete', { refuse: '服务维护中', times: 1 })
  await button(again, '库存助手 的更多操作').click()
  await again.getByRole('menuitem', { name: '删除' }).click()
  await button(again, '删除').click()
  await again.getByRole('alertdialog').getByText('服务维护中').waitFor()
  const folders = () => readdir(join(machine.userData, 'workspaces'))
  expect(await folders()).toHaveLength(2)
  // The cloud deletes it, but nobody hears of that.
  switches.setFault('/dh/instance/delete', { breakAfter: true })
  // The dialog is still open after the refusal, so its button is pressed again without the menu.
  await button(again, '删除').click()
  await card(again, '库存助手').waitFor({ state: 'detached' })
  await expect.poll(folders).toHaveLength(1)
  // What the partner delivered belongs to the user.
  expect(await readdir(join(machine.folder, 'home/Korvane'))).toHaveLength(2)
})
