/*
 * Follows an agent from its making in a conversation to a second run. The scripted model calls the
 * tool that creates the agent, a new conversation offers it, and the first conversation runs it.
 * The run's details then start it again.
 */
import { answered, chatJourney, conversation, newConversation, openList, say } from './chat'

const manifest = {
  schemaVersion: 1,
  slug: 'weekly-report',
  name: '周报助手',
  description: '汇总一周的工作',
  runtime: { type: 'llm', entrypoint: 'SKILL.md' },
  inputSchema: { type: 'object' },
}
const skill = '---\nname: 周报\ndescription: 汇总一周的工作\n---\n把一周的工作写成周报。'

chatJourney('offers an agent that a conversation has just made, and runs it again', async (page, machine) => {
  const { switches } = machine.cloud
  // The replies are used in turn: the first calls the tool, the second speaks once the tool has
  // answered.
  switches.playModel('记住这个做法', [
    { tools: [{ name: 'mcp__session__runnable_agent_create', input: { manifest, skill } }] },
    { text: '记住了。' },
  ])
  await say(page, '记住这个做法')
  await answered(page, '记住了。')
  await newConversation(page).click()
  await page.getByRole('button', { name: /^周报助手/ }).waitFor()
  await (await openList(page)).getByRole('button', { name: /^记住这个做法/ }).click()

  // '第 39 周' occurs in the task given below, which ties this reply to the run.
  switches.playModel('第 39 周', [{ text: '周报写好了。' }])
  // The pages begin no first run yet.
  await page.evaluate(`aiApi.getSessions().then(([session]) =>
    runnableAgentApi.runInSession(session.id, 'weekly-report', { task: '写第 39 周的周报' }))`)
  await answered(page, '周报写好了。')
  const turns = conversation(page).getByRole('article')
  await turns
    .filter({ hasText: '周报写好了。' })
    .getByRole('button', { name: /^周报助手 已完成/ })
    .click()
  const details = page.getByRole('dialog', { name: /^运行详情/ })
  await details.getByText('周报写好了。').waitFor()
  await details.getByRole('button', { name: '重试' }).click()
  await page.keyboard.press('Escape')
  // `nth` counts from zero, so this is the third turn, the one that the retry adds.
  await turns
    .nth(2)
    .getByRole('button', { name: /^周报助手 已完成/ })
    .waitFor()
})
