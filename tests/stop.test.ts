import { expect } from 'vitest'
import {
  answered,
  beginEndlessAnswer,
  button,
  chatJourney,
  composer,
  conversation,
  newConversation,
  openList,
  say,
} from './chat'

chatJourney('stops an answer, keeps what was said and goes on', async (page, machine) => {
  await beginEndlessAnswer(page, machine)
  await button(page, '停止生成').click()
  await button(page, '发送').waitFor()
  const answer = conversation(page).getByText('从前有一座山')
  // The stop may fall between the marks of a bold word, which then stand there as written.
  const readAnswer = async () => (await answer.innerText()).replaceAll('*', '')
  const said = await readAnswer()

  // The stored conversation tells it again.
  await newConversation(page).click()
  await say(page, '你好')
  await answered(page, '任何兼容 Anthropic Messages API 的服务都可以。')
  await (await openList(page)).getByRole('button', { name: /^一直说/ }).click()
  // What had arrived but was not drawn yet stands there too.
  await expect.poll(readAnswer).toContain(said)

  // A question ends with its turn. Enter may be meant for the question, so it stops nothing.
  await newConversation(page).click()
  await say(page, '运行一条命令')
  await button(page, '允许本次').waitFor()
  await composer(page).pressSequentially('嗯\n')
  await button(page, '允许本次').waitFor()
  await button(page, '停止生成').click()
  await button(page, '允许本次').waitFor({ state: 'detached' })
  await button(page, '发送').waitFor()
})
