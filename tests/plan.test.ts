/*
 * A plan stays open to acceptance until its work has gone through: a stop in between brings the
 * accept button back.
 */
import { expect } from 'vitest'
import { answered, button, chatJourney, conversation, holdModel, say } from './chat'

chatJourney('carries out a plan only when the user accepts it, also after a stop', async (page, machine) => {
  await say(page, '做一个计划')
  await answered(page, '练习计划')
  // Nothing else is said until the user has read it.
  expect(await conversation(page).innerText()).not.toContain('请您过目')
  const accept = async () => {
    await button(page, '接受计划').click()
    await page.getByRole('menuitem', { name: /^接受/ }).first().click()
  }
  // Held back so that the stop falls into running work; the answer is released only once the
  // button has returned.
  const answer = holdModel(machine)
  await accept()
  await button(page, '停止生成').click()
  await button(page, '接受计划').waitFor()
  answer()
  await accept()
  await answered(page, '清单上的三步都完成了。')
  await expect.poll(() => button(page, '接受计划').count()).toBe(0)
})
