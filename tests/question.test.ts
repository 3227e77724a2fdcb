/*
 * One journey takes a partner's question through two outcomes, an answer whose first delivery
 * fails and a skip, and after both it waits until the question's card has gone.
 */
import { answered, button, chatJourney, say } from './chat'

chatJourney('answers a question of the partner', async page => {
  await say(page, '问我一个问题')
  const card = page.getByRole('region', { name: '等待补充信息' })
  await card.getByRole('button', { name: /^详细的/ }).click()
  // The main process refuses once.
  await page.evaluate(`{
    const { respondToUserInput } = aiApi
    aiApi.respondToUserInput = async () => {
      Object.assign(aiApi, { respondToUserInput })
      throw new Error('回答没有送到')
    }
  }`)
  await button(page, '提交').click()
  await page.getByText('回答没有送到').waitFor()
  // The choice from before the failure still stands, so pressing again is enough.
  await button(page, '提交').click()
  await answered(page, '您选了“详细的”')
  await card.waitFor({ state: 'detached' })

  await say(page, '再问我一个问题')
  await button(page, '跳过').click()
  await answered(page, '这个问题先跳过')
  await card.waitFor({ state: 'detached' })
})
