import { truncate } from 'node:fs/promises'
import { join } from 'node:path'
import { expect } from 'vitest'
import {
  answered,
  beginEndlessAnswer,
  button,
  chatJourney,
  conversation,
  newConversation,
  openList,
  openPartner,
  readWithoutTimes,
  say,
} from './chat'

const ANSWER = '任何兼容 Anthropic Messages API 的服务都可以。'

chatJourney('loses nothing when it is killed in the middle or its database is damaged', async (page, machine) => {
  await say(page, '你好')
  await answered(page, ANSWER)
  const done = await readWithoutTimes(page)
  await newConversation(page).click()
  await beginEndlessAnswer(page, machine)
  await newConversation(page).click()
  await say(page, '运行一条命令')
  await button(page, '允许本次').waitFor()
  await machine.quit('SIGKILL')

  const again = await machine.open()
  await openPartner(again)
  await conversation(again).getByText('已中断').waitFor()
  await (await openList(again)).getByRole('button', { name: /^一直说/ }).click()
  await conversation(again).getByText('一直说').waitFor()
  await conversation(again).getByText('已中断').waitFor()
  await say(again, '谢谢')
  await answered(again, '我收到了：“谢谢”')

  await machine.quit()
  await truncate(join(machine.userData, 'database/korvane.db'), 8_192)
  const rescued = await machine.open()
  await openPartner(rescued)
  await expect.poll(() => machine.complaints).toContain('找回了 3 个对话')
  await (await openList(rescued)).getByRole('button', { name: /^你好/ }).click()
  await conversation(rescued).getByText(ANSWER).waitFor()
  await expect.poll(() => readWithoutTimes(rescued)).toBe(done)
})
