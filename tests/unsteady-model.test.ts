/*
 * Leads one conversation through a busy model, an answer without visible text, a broken stream and
 * a stop by the user. The scripted replies are used up in order, two for each message sent, so the
 * list and the messages have to stay in step. At the end the recorded requests are compared with
 * each other.
 */
import { expect } from 'vitest'
import {
  type ScriptedReply,
  type ScriptedRequest,
  startScriptedMessagesServer,
} from '../platform/agent-program/testing/scripted-messages-server'
import { answered, button, chatJourney, conversation, openPartner, say } from './chat'
import { connectOwnModel } from './own-model'

chatJourney('says what happens when the model is busy, breaks off or gives no answer', async (page, machine) => {
  // The promise below replaces this at once, while the list is built, so the later call really
  // lets the answer go.
  let release = () => {}
  const replies: Exclude<ScriptedReply, string>[] = [
    { status: 429, headers: { 'retry-after': '3' } },
    { text: '久等了。', after: new Promise<void>(resolve => (release = resolve)) },
    // Asked once more, it says no more.
    { text: '<think>想一想</think>' },
    { text: '<think>想一想</think>' },
    { text: '第一次写到一半', cut: true },
    // The page holds back a text of a few words.
    { text: [`第二次从头写。${'从前有一座山。'.repeat(30)}`, new Promise(() => {})] },
  ]
  // Beside the conversation the model is asked for memories, without tools.
  const isOfTurn = ({ toolNames }: ScriptedRequest) => toolNames.length > 0
  // Every reply is bound to requests with tools; a side request would otherwise use one up and
  // shift the rest.
  const model = await startScriptedMessagesServer(...replies.map(reply => ({ ...reply, when: isOfTurn })))
  try {
    await connectOwnModel(machine, model.url)
    await page.reload()
    await openPartner(page)
    // The first message must not be sent before the new model is the current one.
    await button(page, '当前模型: own-model').waitFor()

    await say(page, '你好')
    await conversation(page)
      .getByRole('button', { name: /3 秒后重试/ })
      .waitFor()
    // The answer is held back until the notice of the retry has been seen.
    release()
    await answered(page, '久等了。')
    await say(page, '再说一点')
    await answered(page, '模型没有给出回答')
    expect(await conversation(page).innerText()).not.toContain('<think>')

    await say(page, '写一段')
    await conversation(page).getByText('第二次从头写').waitFor()
    expect(await conversation(page).innerText()).not.toContain('第一次')
    // The second answer never ends by itself, so it has to be stopped. What was shown up to then
    // is kept, also after the reload.
    await button(page, '停止生成').click()
    await answered(page, '第二次从头写')
    await page.reload()
    await openPartner(page)
    await conversation(page).getByText('第二次从头写').waitFor()
    expect(await conversation(page).innerText()).not.toContain('第一次')

    expect(model.refusals).toEqual([])
    const [first, last] = [model.requests.at(0)?.body, model.requests.findLast(isOfTurn)?.body]
    expect(first?.system).toMatchObject([{ cache_control: {} }, { text: expect.stringMatching(/^<business_context/) }])
    // Tools and first system block stay the same from the first turn to the last. A prompt cache
    // works on an unchanged beginning, so a difference here would lose it.
    expect([last?.tools, last?.system?.[0]]).toEqual([first?.tools, first?.system?.[0]])
  } finally {
    await model.close()
  }
})
