/*
 * One conversation is followed from its first message through a second one, a new conversation and
 * its deletion from the list. The model's answer is held back at the start, so the page can be
 * checked while it is still waiting.
 */
import { expect } from 'vitest'
import {
  answered,
  button,
  chatJourney,
  composer,
  conversation,
  holdModel,
  newConversation,
  openList,
  say,
} from './chat'
import { CONVERSATION_GONE } from './page-errors'

chatJourney('talks with a partner for the first time', async (page, machine) => {
  await page.getByRole('heading', { name: 'Hola，有什么可以帮助您的吗?' }).waitFor()
  // Whoever opens a partner can write at once.
  const release = holdModel(machine)
  await page.keyboard.type('看看排版')
  await page.keyboard.press('Enter')
  await conversation(page).getByText('看看排版', { exact: true }).waitFor()
  // This is typed while the first answer is pending. It has to stay in the composer as a draft
  // until that answer is complete.
  await page.keyboard.type('再说一遍')
  await button(page, '停止生成').waitFor()
  release()
  await answered(page, '这是一份排版示例')
  await expect.poll(() => conversation(page).getByRole('table').count()).toBe(1)
  expect(await composer(page).textContent()).toBe('再说一遍')

  // The second click finds the button that stops.
  await button(page, '发送').dblclick({ delay: 100 })
  await answered(page, '我收到了：“再说一遍”')
  await newConversation(page).click()
  await say(page, '你好')
  await answered(page, '任何兼容 Anthropic Messages API 的服务都可以。')
  expect(await conversation(page).getByText('排版示例').count()).toBe(0)

  const list = await openList(page)
  await list.getByRole('button', { name: /^看看排版/ }).click()
  await conversation(page).getByText('我收到了：“再说一遍”').waitFor()
  await openList(page)
  // Deleting the conversation that is on show makes requests for it fail, so that error is allowed
  // beforehand.
  machine.allowErrors(CONVERSATION_GONE)
  await list.getByRole('button', { name: '删除 看看排版' }).click()
  await list.getByRole('button', { name: '确认删除' }).click()
  await page.keyboard.press('Escape')
  await page.getByRole('heading', { name: /^Hola/ }).waitFor()
})
