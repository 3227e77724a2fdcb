import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import {
  answered,
  button,
  chatJourney,
  composer,
  conversation,
  drop,
  holdModel,
  newConversation,
  openList,
  openPartner,
  waiting,
} from './chat'

/** In one moment, as out of habit. One after the other would take too long on a busy machine. */
const pressEnterTwice = (page: Page) =>
  Promise.all([1, 2].map(() => composer(page).dispatchEvent('keydown', { key: 'Enter' })))

chatJourney('gives an impatient person back what was not sent, with its files', async (page, machine) => {
  machine.cloud.switches.playModel('看看这份便条', [{ text: '已经看过。' }, { text: '已经看过。' }])
  const note = join(machine.folder, '便条.txt')
  writeFileSync(note, '明天开会')
  const isBack = async () => {
    await expect.poll(() => composer(page).innerText()).toBe('看看这份便条')
    await expect.poll(() => waiting(page).count()).toBe(1)
  }
  await drop(page, [note])
  await composer(page).fill('看看这份便条')
  await composer(page).press('Enter')
  await button(page, '停止生成').click()
  await isBack()
  await (await openList(page)).getByText('还没有任务').waitFor()

  await page.reload()
  await openPartner(page)
  await isBack()

  // The next task begins while this one is still on its way.
  await pressEnterTwice(page)
  await page.keyboard.press('Control+n')
  await conversation(page).waitFor({ state: 'detached' })
  const answer = holdModel(machine)
  await composer(page).fill('你好')
  await composer(page).press('Enter')
  await expect.poll(() => conversation(page).innerText()).not.toContain('看看这份便条')
  answer()
  await answered(page, '任何兼容 Anthropic Messages API 的服务都可以。')
  await (await openList(page)).getByText('看看这份便条').click()
  await answered(page, '已经看过。')
  await conversation(page).getByRole('list', { name: '消息附件' }).waitFor()

  // Nobody has written the first words of this conversation.
  await newConversation(page).click()
  await page.goto(`${page.url()}?createAgent=1`)
  await button(page, '停止生成').click()
  await page.getByText('Hola').waitFor()
  expect((await composer(page).innerText()).trim()).toBe('')
})
