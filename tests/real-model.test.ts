/*
 * Holds conversations with a scripted model server in place of the cloud's model: one answer
 * first, then refusals with the statuses 402 and 401, which must reach the reader as advice. The
 * messages have to be said in the order of the script.
 */
import { expect } from 'vitest'
import {
  type ScriptedRequest,
  startScriptedMessagesServer,
} from '../platform/agent-program/testing/scripted-messages-server'
import { answered, button, chatJourney, conversation, newConversation, openPartner, say } from './chat'
import { connectOwnModel } from './own-model'

chatJourney('talks with a model of the user’s own, and says what to do when it refuses', async (page, machine) => {
  // Beside the conversations the model is asked for titles and memories, without tools.
  const when = ({ toolNames }: ScriptedRequest) => toolNames.length > 0
  const model = await startScriptedMessagesServer(
    { when, text: '您好，我是您自己的模型。' },
    { when, status: 402, error: 'Insufficient balance' },
    ...Array.from({ length: 2 }, () => ({ when, status: 401, error: 'invalid x-api-key' })),
  )
  try {
    await connectOwnModel(machine, model.url)
    await page.reload()
    await openPartner(page)
    await button(page, '当前模型: own-model').waitFor()

    await say(page, '你好')
    await answered(page, '我是您自己的模型')
    // `when` leaves out the requests for titles and memories, so this is the first one of the
    // conversation.
    expect(model.requests.find(when)).toMatchObject({
      body: { model: 'own-model' },
      headers: { 'x-api-key': 'own-key' },
    })

    // The first round meets the 402, the second the 401.
    for (const advice of ['请充值', '请检查 settings.json 里的密钥']) {
      await newConversation(page).click()
      await say(page, '你好')
      await answered(page, advice)
    }
    // It is told again when the conversation is opened again.
    await page.reload()
    await openPartner(page)
    await conversation(page).getByText('请检查 settings.json 里的密钥').waitFor()
  } finally {
    // The server does not belong to the machine, so it is closed here, also after a failed step.
    await model.close()
  }
})
