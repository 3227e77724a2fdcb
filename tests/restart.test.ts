import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import {
  answered,
  button,
  chatJourney,
  conversation,
  newConversation,
  openList,
  openPartner,
  say,
  signIn,
} from './chat'

chatJourney('finds everything again after a restart', async (page, machine) => {
  await say(page, '列一个待办清单')
  await button(page, '停止生成').waitFor()
  await newConversation(page).click()
  // It ends unseen.
  await button(page, '1 条新结果').waitFor()
  await say(page, '你好')
  await answered(page, '任何兼容 Anthropic Messages API 的服务都可以。')
  // The time of an answer is its beginning while it is written, and its end later on.
  const read = async (shown: Page) => (await conversation(shown).innerText()).replace(/\d\d:\d\d/g, '')
  const said = await read(page)

  await machine.quit()
  const again = await machine.open()
  await openPartner(again)
  await conversation(again).getByText('任何兼容 Anthropic').waitFor()
  expect(await read(again)).toBe(said)

  await button(again, '1 条新结果').click()
  await again
    .getByRole('dialog', { name: '任务列表' })
    .getByRole('button', { name: /^新结果 列一个待办清单/ })
    .click()
  await conversation(again).getByText('清单上的三步都完成了。').waitFor()
  await button(again, '1 条新结果').waitFor({ state: 'detached' })
  const list = await openList(again)
  expect(await list.getByRole('listitem').count()).toBe(2)

  await again.keyboard.press('Escape')
  await newConversation(again).click()
  await say(again, '慢慢说')
  await conversation(again).getByText('从前有一座山').waitFor()
  await machine.quit()
  const last = await machine.open()
  await openPartner(last)
  await conversation(last).getByText('从前有一座山').waitFor()
  await conversation(last).getByText('已中断').waitFor()
})

chatJourney('keeps what was said just before signing out', async (page, machine) => {
  await say(page, '列一个待办清单')
  await button(page, '停止生成').waitFor()
  await page.getByRole('button', { name: '账号与设置' }).click()
  await page.getByRole('menuitem', { name: '退出登录' }).click()
  const ended = page.waitForEvent('close')
  await button(page, '退出').click()
  await ended
  await machine.quit()

  const again = await signIn(machine)
  await openPartner(again)
  await conversation(again).getByText('列一个待办清单').waitFor()
})
