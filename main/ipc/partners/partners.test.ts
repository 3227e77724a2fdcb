/*
 * Tests the partner channels from the page's side, with real services behind an in-memory shell.
 * Each test gets newly opened partners and a new shell, and the partners are removed afterwards.
 * The first test follows secrets out to the page and back into storage. The second follows agent
 * changes to the pushes that windows receive.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { runnableAgent, workspaceSession } from '../../../common/ipc/channels/partners'
import { pushes } from '../../../common/ipc/channels/pushes'
import { STORED_SECRET_PLACEHOLDER } from '../../../common/partners/stored-secret'
import { createInMemoryShell, type InMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { sessionGuard } from '../../desktop/handle-family'
import { createRunnableAgentService } from '../../partners/agents/create-runnable-agent-service'
import { openPartners } from '../../partners/testing'
import { pageApi } from '../testing'
import { registerRunnableAgentIpc } from './runnable-agent-ipc'
import { registerWorkspaceSessionIpc } from './workspace-session-ipc'

let partners: Awaited<ReturnType<typeof openPartners>>
let shell: InMemoryShell
beforeEach(async () => {
  partners = await openPartners()
  shell = createInMemoryShell({ userData: partners.folder })
  installDesktopShell(shell)
})
afterEach(() => partners.remove())

it('lets a page save a partner as it got it, without ever telling its secrets', async () => {
  const { service } = partners
  registerWorkspaceSessionIpc(service)
  const page = pageApi(shell.page, workspaceSession)
  const config = { clientId: 'id', clientSecret: 'top-secret' }
  const cloudParsing = { enabled: true, provider: 'mineru', endpoint: '', accessToken: 'token' } as const
  // Gathers the replies of two saves and of the list, so that one search over their JSON covers
  // several ways in which a secret could leak.
  const replies = [
    await page.upsertChannelConfig('W1', { channelType: 'dingtalk', enabled: true, config }),
    await page.setKnowledgeSettings('W1', { cloudParsing }),
    ...(await page.list()),
  ]
  expect(JSON.stringify(replies)).not.toMatch(/top-secret|"token"/)

  const { channelConfigs, knowledgeSettings } = await page.get('W1')
  expect(channelConfigs).toMatchObject([{ hasClientSecret: true, config: { clientSecret: STORED_SECRET_PLACEHOLDER } }])
  // The page sends back exactly what it got, placeholder included. The two checks below read the
  // service directly and must find 'top-secret' and 'token' again, so the placeholder was never
  // stored as a secret.
  for (const channel of channelConfigs) await page.upsertChannelConfig('W1', channel)
  await page.setKnowledgeSettings('W1', knowledgeSettings)
  expect(service.getDingTalkConfigs()).toMatchObject([{ config: { config } }])
  expect(service.get('W1').knowledgeSettings).toEqual({ cloudParsing })

  // Clearing differs from sending the placeholder: an emptied secret replaces the stored one, and
  // hasClientSecret turns false.
  const emptied = { ...config, clientSecret: '' }
  const { channelConfigs: rest } = await page.upsertChannelConfig('W1', {
    channelType: 'dingtalk',
    enabled: false,
    config: emptied,
  })
  expect(rest).toMatchObject([{ hasClientSecret: false, config: emptied }])
})

it('tells every window which agent changed, and keeps quiet when none did', async () => {
  const { database, files, workspaces, service } = partners
  const root = workspaces.getWorkspaceLocalPath('W1') ?? ''
  const sessions = { getStoredSession: vi.fn(), getSessionSources: vi.fn(), setSessionSources: vi.fn() }
  // Only the root of W1 maps to a partner code, so '/elsewhere' stands for a folder without a
  // partner. The session functions are bare mocks, since no agent is run here.
  const agents = createRunnableAgentService({
    database,
    files,
    sessions: { ...sessions, sendMessage: vi.fn() },
    profile: () => null,
    partners: () => service,
    findPartnerCode: folder => (folder === root ? 'W1' : null),
  })
  // The partner service looks agents up through this spy, so it sees the ones created below. The
  // lookup gives null for a missing agent, which becomes undefined here.
  vi.spyOn(partners.agents, 'get').mockImplementation(slug => agents.getAgent(slug) ?? undefined)
  sessionGuard.install(() => {})
  registerRunnableAgentIpc(agents)
  const page = pageApi(shell.page, runnableAgent)
  const manifest = {
    schemaVersion: 1,
    slug: 'report',
    name: 'Report',
    description: 'Writes.',
    runtime: { type: 'llm', entrypoint: 'SKILL.md' },
    inputSchema: { type: 'object' },
  }
  const agent = { manifest, skill: '---\nname: x\ndescription: y\n---\nDo it.' }
  await page.createAgent(root, agent)
  await expect(page.createAgent(root, agent)).rejects.toThrow('Runnable agent already exists: report')
  // The agent exists, but not under this root, so the answer is null. The empty root in the next
  // call takes the lookup without a workspace and finds it.
  expect(await page.getAgent('report', '/elsewhere')).toBeNull()
  expect(await page.getAgent('report', '')).toMatchObject({ slug: 'report' })
  expect(await page.deleteAgent('report', '/elsewhere')).toBe(false)
  expect(await page.deleteAgent('report', root)).toBe(true)
  // Of the six calls above, only the first create and the last delete changed something. The
  // refused duplicate, the two reads and the delete under the wrong root must leave no push.
  expect(shell.page.receivedOn(pushes.runnableAgentChanged.channel)).toEqual([
    [{ action: 'create', slug: 'report', workspaceRootPath: root }],
    [{ action: 'delete', slug: 'report', workspaceRootPath: root }],
  ])
})
