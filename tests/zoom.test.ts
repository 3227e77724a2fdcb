/*
 * Walks through a conversation in a small viewport and works the sidebar and the task list with
 * key presses. Keys go to whatever holds the focus, so the polls between steps hold back the next
 * key until the page has caught up.
 */
import { expect } from 'vitest'
import { answered, button, chatJourney, composer, newConversation, openList, say } from './chat'

chatJourney('is worked by keyboard in a window that is zoomed to 200 %', async page => {
  // At 200 % a window of 1200 by 800 has this many CSS pixels left.
  await page.setViewportSize({ width: 600, height: 400 })
  const isInSight = async (name: string) => {
    const { x, y, width, height } = (await button(page, name).boundingBox()) ?? expect.fail(`There is no ${name}.`)
    return x >= 0 && y >= 0 && x + width <= 600 && y + height <= 400
  }
  await say(page, '写一个文件')
  await answered(page, '文件写好了')
  expect([await isInSight('发送'), await isInSight('右侧栏')]).toEqual([true, true])

  // What was delivered has opened the sidebar, which lies over the conversation until somebody writes there.
  const sidebar = page.getByRole('complementary', { name: '侧边栏' })
  // The button is a toggle, so pressing it while the sidebar is open would close it.
  if ((await button(page, '右侧栏').getAttribute('aria-pressed')) !== 'true')
    await button(page, '右侧栏').press('Enter')
  await sidebar.getByRole('tab', { name: '产物' }).press('Enter')
  await sidebar.getByRole('button', { name: '引用 练习笔记.md 到对话' }).press('Enter')
  await expect.poll(() => composer(page).evaluate(element => element.matches(':focus'))).toBe(true)
  await page.keyboard.type('改短一点')
  await expect.poll(() => composer(page).innerText()).toMatch(/练习笔记\.md\s+改短一点/)
  await button(page, '右侧栏').and(page.locator('[aria-pressed="false"]')).waitFor()

  await newConversation(page).press('Enter')
  await composer(page).fill('')
  await say(page, '你好')
  await answered(page, '练习模型')
  await openList(page)
  for (const key of ['End', 'Delete', 'Delete']) await page.keyboard.press(key)
  const rows = page.getByRole('dialog', { name: '任务列表' }).getByRole('listitem')
  await expect.poll(() => rows.count()).toBe(1)
  await page.keyboard.press('Enter')
  // waitFor is strict and throws when several rows match, hence the wait for a count of one
  // before.
  await rows.waitFor({ state: 'detached' })
})
