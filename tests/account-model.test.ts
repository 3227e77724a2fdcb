/*
 * Runs two chat journeys in which the account cannot serve a message at first. One lacks the
 * model's setup, the other an unexpired login. Both check that the user's words are neither lost
 * nor doubled.
 */
import { expect } from 'vitest'
import { answered, chatJourney, composer, conversation, openPartner, say, signIn } from './chat'

chatJourney("gets the account's model with the first message when the cloud had none before", async (page, machine) => {
  const { switches } = machine.cloud
  await machine.quit()
  machine.allowErrors('managed LLM setup', '模型服务正在准备')
  switches.setFault('/llm/bootstrap', { refuse: '模型服务正在准备' })
  // A new data folder holds no earlier model setup, so the sign-in must ask the cloud, which now
  // refuses.
  machine.userData += '-new'
  page = await signIn(machine)
  await openPartner(page)
  await say(page, '你好')
  await answered(page, '账户自带的模型还没有取到')
  expect(await composer(page).innerText()).toBe('你好')

  // The unsent words are still in the composer, so Enter alone tries again.
  switches.clearFaults()
  await page.keyboard.press('Enter')
  await answered(page, '练习模型')
})

chatJourney('goes on with a message after the new sign-in when the login has expired', async (page, machine) => {
  await say(page, '你好')
  await answered(page, '练习模型')
  machine.expireLogins()
  // Listens before the message is sent, as the window may close before a later listener is set.
  const closed = page.waitForEvent('close')
  await say(page, '给我一个 Markdown 示例')
  await page.getByRole('dialog', { name: '登录已过期' }).waitFor()
  await closed
  await machine.quit()

  page = await signIn(machine)
  await openPartner(page)
  await conversation(page).getByRole('table').first().waitFor()
  expect(await conversation(page).getByText('给我一个 Markdown 示例', { exact: true }).count()).toBe(1)
  expect((await composer(page).innerText()).trim()).toBe('')
})
