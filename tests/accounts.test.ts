/*
 * Checks that two accounts on one computer stay apart. The first account makes an agent, a run,
 * rules, a task and a schedule; the second then tries to reach them by their real ids and paths.
 * The first signs in again at the end to show that its things are unchanged. Both use the same
 * machine, so what they share is its stored data.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import type { RunnableAgentApi, WorkspaceSessionApi, WorkspaceTaskTrackingApi } from '../common/ipc/window'
import { build } from '../scripts/build.mjs'
import { apiOf } from './bridge'
import { answered, closeBy, openPartner, openPartnerCode, say, signIn } from './chat'
import { Machine } from './program'

/**
 * The slug is fixed and the text varies, so both accounts can own an agent called 'weekly-report'
 * and the text tells whose it is.
 */
const agent = (text: string) => ({
  manifest: {
    schemaVersion: 1,
    slug: 'weekly-report',
    name: '周报助手',
    description: '汇总一周的工作',
    runtime: { type: 'llm', entrypoint: 'SKILL.md' },
    inputSchema: { type: 'object' },
  },
  skill: `---\nname: 周报\ndescription: 汇总一周的工作\n---\n${text}`,
})

const apisOf = (page: Page) => ({
  agents: apiOf<RunnableAgentApi>(page, 'runnableAgentApi'),
  partners: apiOf<WorkspaceSessionApi>(page, 'workspaceSessionApi'),
  tasks: apiOf<WorkspaceTaskTrackingApi>(page, 'workspaceTaskTrackingApi'),
  // The call is sent as source text, so the input must survive JSON. `invoke('x', { id: '7' })`
  // runs as `genericChannelBridge.invoke(...["x",{"id":"7"}])` in the page.
  invoke: <T>(channel: string, ...input: unknown[]) =>
    page.evaluate<T>(`genericChannelBridge.invoke(...${JSON.stringify([channel, ...input])})`),
})

/** The partner's list stands, so the account's partners are known. */
async function enter(page: Page) {
  await openPartner(page)
  const wkpCode = openPartnerCode(page)
  const apis = apisOf(page)
  return { ...apis, wkpCode, root: await apis.partners.getWorkspacePath(wkpCode) }
}

it('lets no account see, change or delete what another one has on the same computer', async () => {
  await build()
  const machine = await Machine.create()
  const leave = async (page: Page) => {
    // `void` keeps `evaluate` from waiting for a promise that the closing page might not settle.
    await closeBy(page, () => page.evaluate("void genericChannelBridge.invoke('auth:clear-profile')"))
    await machine.quit()
  }

  let page = await signIn(machine)
  const ann = await enter(page)
  const { wkpCode, root } = ann
  await ann.agents.createAgent(root, agent('安的做法'))
  await say(page, '你好')
  await answered(page, /Anthropic Messages API/)
  // The message above has created the conversation, whose id the run needs.
  const [session] = await page.evaluate<{ id: string }[]>('aiApi.getSessions()')
  const sessionId = session?.id ?? ''
  const run = await ann.agents.runInSession(sessionId, 'weekly-report', { task: '写周报' })
  // The run goes on after `runInSession` has returned, so its state is polled.
  await expect.poll(async () => (await ann.agents.getRun(run.id))?.status).toBe('completed')
  await ann.partners.writeContextFile(wkpCode, '安的规矩')
  const task = await ann.tasks.create(wkpCode, { title: '安的任务' })
  const schedule = { wkpCode, targetType: 'prompt', targetId: 'p', targetName: '安的日程', cronExpr: '0 9 * * *' }
  const { data: job } = await ann.invoke<{ data: { id: string } }>('scheduled-task:create', {
    ...schedule,
    paramsJson: JSON.stringify({ prompt: '写周报' }),
  })
  await leave(page)

  page = await signIn(machine, '13900139000')
  const bob = await enter(page)
  // Without different partners the refusals below would prove nothing.
  expect(bob.wkpCode).not.toBe(wkpCode)
  expect(await bob.agents.listAgents()).toEqual([])
  expect(await bob.agents.getAgent('weekly-report')).toBeNull()
  // Even the first account's own folder, given by its path, yields nothing.
  expect(await bob.agents.listAgents(root)).toEqual([])
  expect(await bob.agents.deleteAgent('weekly-report')).toBe(false)
  expect(await bob.partners.listAvailableAgents(bob.wkpCode)).toEqual([])
  // The second account makes and deletes an agent of the same slug. The first account's agent must
  // outlive this, which the last part checks.
  await bob.agents.createAgent(bob.root, agent('博的做法'))
  expect(await bob.agents.deleteAgent('weekly-report')).toBe(true)
  // These calls must reject. They carry the first account's codes and ids, so a refusal cannot
  // come from a thing that does not exist. Calls that answer with an empty value or `success:
  // false` are checked separately below.
  const attempts: [string, () => Promise<unknown>][] = [
    ['run', () => bob.agents.getRun(run.id)],
    ['runs', () => bob.agents.listRunsBySession(sessionId)],
    ['profile', () => bob.partners.get(wkpCode)],
    ['rules', () => bob.partners.readContextFile(wkpCode)],
    ['new rules', () => bob.partners.writeContextFile(wkpCode, '博的规矩')],
    ['robot', () => bob.partners.upsertChannelConfig(wkpCode, { channelType: 'dingtalk', enabled: false } as never)],
    ['source', () => bob.partners.addEnabledSource(wkpCode, 'crm')],
    ['knowledge', () => bob.partners.listKnowledgeLibrary(wkpCode)],
    ['materials', () => bob.partners.listMaterials(wkpCode)],
    ['pause', () => bob.tasks.pause(wkpCode, task.id)],
    ['archive', () => bob.tasks.archive(wkpCode, task.id)],
    ['role', () => bob.invoke('digital-human-template:builder-snapshot', wkpCode)],
    ['connectors', () => bob.invoke('ai:connectors:list', wkpCode)],
  ]
  const reached: string[] = []
  // Notes the names of the attempts that succeed and swallows the refusals. A failing test thus
  // lists each open way at once instead of stopping at the first.
  for (const [name, attempt] of attempts) {
    await attempt().then(
      () => reached.push(name),
      () => {},
    )
  }
  expect(reached).toEqual([])
  expect(await bob.tasks.list(wkpCode)).toEqual([])
  expect(await bob.tasks.get(wkpCode, task.id)).toBeNull()
  // These channels resolve with a result even when they refuse, so they would count as reached in
  // the list above.
  expect(await bob.invoke('scheduled-task:get', { id: job.id })).toMatchObject({ success: false })
  expect(await bob.invoke('scheduled-task:delete', { id: job.id })).toMatchObject({ success: false })
  await leave(page)

  page = await signIn(machine)
  const again = await enter(page)
  // Reads back what was tried from the other account: the agent has its old text, '博的规矩' has not
  // replaced the rules, and the schedule still exists after the deletion.
  expect((await again.agents.getAgent('weekly-report', root))?.skill).toContain('安的做法')
  expect(await again.partners.readContextFile(wkpCode)).toBe('安的规矩')
  expect((await again.tasks.get(wkpCode, task.id))?.title).toBe('安的任务')
  expect(await again.invoke('scheduled-task:get', { id: job.id })).toMatchObject({ success: true })
})
