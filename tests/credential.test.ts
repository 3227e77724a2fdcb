/*
 * Registers a bearer-authenticated API source for the open partner, scripts the model to prompt
 * for its key, and fills in the dialog as a user would. The turn must then go on to the second
 * scripted reply without the key showing in the conversation.
 */
import { expect } from 'vitest'
import { answered, button, chatJourney, conversation, say } from './chat'

chatJourney('asks for a key that the partner needs, and goes on with it', async (page, machine) => {
  const code = page.url().match(/ai-workspaces\/([^/]+)\/chat/)?.[1] ?? expect.fail('No partner is open.')
  const tickets = {
    name: '工单系统',
    provider: 'tickets',
    type: 'api',
    api: { baseUrl: machine.cloud.url, authType: 'bearer' },
  }
  // The slug comes back from the created source, because the scripted tool call has to name it.
  const slug = await page.evaluate(
    async ([wkpCode, source]) => {
      await window.workspaceSessionApi.ensureSessionWorkspace(wkpCode)
      return (await window.aiApi.createSource(wkpCode, source)).config.slug
    },
    [code, tickets] as const,
  )
  machine.cloud.switches.playModel('查一下工单', [
    {
      text: '我需要工单系统的密钥。',
      tools: [{ name: 'mcp__session__source_credential_prompt', input: { sourceSlug: slug, mode: 'bearer' } }],
    },
    { text: '现在可以查工单了。' },
  ])
  await say(page, '查一下工单')
  const dialog = page.getByRole('dialog', { name: '连接 工单系统' })
  await dialog.getByRole('textbox', { name: '访问令牌或密钥' }).fill('geheim-4711')
  await page.keyboard.press('Enter')
  await dialog.waitFor({ state: 'detached' })
  await answered(page, '现在可以查工单了。')
  expect(await conversation(page).getByText('geheim-4711').count()).toBe(0)
  await button(page, '发送').waitFor()
})
