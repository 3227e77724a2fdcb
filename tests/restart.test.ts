/*
 * Two journeys end the program and start it again, to see that conversations, unread results,
 * half-written answers and a message from just before a sign-out are still there. Where timing
 * matters, the model is held back or kept writing, so that the end falls into a running answer.
 */
import { expect } from 'vitest'
import {
  answered,
  beginEndlessAnswer,
  button,
  chatJourney,
  closeBy,
  conversation,
  holdModel,
  newConversation,
  openList,
  openPartner,
  readWithoutTimes,
  say,
  signIn,
} from './chat'

chatJourney('finds everything again after a restart', async (page, machine) => {
  // While the answer is held, the journey can move to a new conversation, and the result then
  // counts as new.
  const release = holdModel(machine)
  await say(page, '列一个待办清单')
  await button(page, '停止生成').waitFor()
  await newConversation(page).click()
  await page.getByRole('heading', { name: /^Hola/ }).waitFor()
  // It ends unseen.
  release()
  await button(page, '1 条新结果').waitFor()
  await say(page, '你好')
  await answered(page, '任何兼容 Anthropic Messages API 的服务都可以。')
  const said = await readWithoutTimes(page)

  await machine.quit()
  const again = await machine.open()
  await openPartner(again)
  await conversation(again).getByText('任何兼容 Anthropic').waitFor()
  await expect.poll(() => readWithoutTimes(again)).toBe(said)

  await button(again, '1 条新结果').click()
  await again
    .getByRole('dialog', { name: '任务列表' })
    .getByRole('button', { name: /^新结果 列一个待办清单/ })
    .click()
  await conversation(again).getByText('清单上的三步都完成了。').waitFor()
  await button(again, '1 条新结果').waitFor({ state: 'detached' })
  const list = await openList(again)
  // The held conversation and the one with the greeting: the restart has neither lost nor doubled
  // one.
  await expect.poll(() => list.getByRole('listitem').count()).toBe(2)

  await again.keyboard.press('Escape')
  let last = again
  // SIGKILL cannot be caught, so the program gets no chance to save at the end: what was written
  // so far must already be stored outside the process.
  for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
    await newConversation(last).click()
    await beginEndlessAnswer(last, machine)
    await machine.quit(signal)
    last = await machine.open()
    await openPartner(last)
    await conversation(last).getByText('从前有一座山').waitFor()
    await conversation(last).getByText('已中断').waitFor()
  }
})

chatJourney('keeps what was said just before signing out', async (page, machine) => {
  // The release is not kept, so the answer is still pending at the sign-out.
  holdModel(machine)
  await say(page, '列一个待办清单')
  await button(page, '停止生成').waitFor()
  await page.getByRole('button', { name: '账号与设置' }).click()
  await page.getByRole('menuitem', { name: '退出登录' }).click()
  await closeBy(page, () => button(page, '退出').click())
  await machine.quit()

  const again = await signIn(machine)
  await openPartner(again)
  await conversation(again).getByText('列一个待办清单').waitFor()
})
