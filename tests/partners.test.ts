import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { button, chatJourney } from './chat'

const card = (page: Page, name: string) => page.getByRole('heading', { name, exact: true, level: 3 })
const nameField = (page: Page) => page.getByRole('textbox', { name: '数字伙伴名称' })

chatJourney('makes, changes and deletes a partner, each after a refusal of the cloud', async (page, machine) => {
  const { switches } = machine.cloud
  machine.allowErrors('名额已满', '名称已被占用', '服务维护中')
  await page.goBack()
  switches.setFault('/dh/instance/create', { refuse: '名额已满', times: 1 })
  await button(page, '创建').click()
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

  switches.setFault('/dh/instance/delete', { refuse: '服务维护中', times: 1 })
  await button(again, '库存助手 的更多操作').click()
  await again.getByRole('menuitem', { name: '删除' }).click()
  await button(again, '删除').click()
  await again.getByRole('alertdialog').getByText('服务维护中').waitFor()
  const folders = () => readdir(join(machine.userData, 'workspaces'))
  expect(await folders()).toHaveLength(2)
  await button(again, '删除').click()
  await card(again, '库存助手').waitFor({ state: 'detached' })
  await expect.poll(folders).toHaveLength(1)
  // What the partner delivered belongs to the user.
  expect(await readdir(join(machine.folder, 'home/Korvane'))).toHaveLength(2)
})
