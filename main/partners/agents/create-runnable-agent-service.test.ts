/*
 * Follows one agent from creation through the tools' port to its removal from a partner, checking
 * after each step which agents the partner's role allows. It ends with the source scope of the
 * same folder.
 */
import { expect, it, vi } from 'vitest'
import { getRunnableAgentApplicationPort } from '../../tools/session-tools/runnable-agent-port'
import { createSourceScopeGateway } from '../facade/source-scope'
import { openPartners } from '../testing'
import { createRunnableAgentService } from './create-runnable-agent-service'

it('lets the role of a partner run what its chat made, and no longer what it gave up', async () => {
  const partners = await openPartners()
  try {
    const { database, files, workspaces, service, install } = partners
    const root = workspaces.getWorkspaceLocalPath('W1') ?? ''
    install('W1', { toolScope: { agents: [], sources: ['crm'] } })
    const findPartnerCode = (folder: string) => (folder === root ? 'W1' : null)
    const sessions = { getStoredSession: vi.fn(), getSessionSources: vi.fn(), setSessionSources: vi.fn() }
    const agents = createRunnableAgentService({
      database,
      files,
      findPartnerCode,
      profile: () => null,
      sessions: { ...sessions, sendMessage: vi.fn() },
      partners: () => service,
    })
    // Sends the lookups of the test partners to the service under test, so they find the agent
    // created below; a null becomes undefined.
    vi.spyOn(partners.agents, 'get').mockImplementation(slug => agents.getAgent(slug) ?? undefined)
    const manifest = {
      schemaVersion: 1,
      slug: 'report',
      name: 'Report',
      description: 'Writes.',
      runtime: { type: 'llm', entrypoint: 'SKILL.md' },
      inputSchema: { type: 'object' },
    }
    const skill = '---\nname: x\ndescription: y\n---\nDo it.'
    // The port works only because building the service above configured it.
    await getRunnableAgentApplicationPort().create(root, { manifest, skill })
    expect(service.getRuntimePolicy('W1').allowedAgentSlugs).toEqual(['report'])
    expect(service.policy.getRuntimeRoleProfile('W1')?.toolScope?.agents).toEqual(['report'])
    expect(agents.deleteAgentForWorkspace(root, 'report')).toBe(true)
    // Unbinding alone empties the role's list.
    expect(service.policy.getRuntimeRoleProfile('W1')?.toolScope?.agents).toEqual([])

    const scope = createSourceScopeGateway(findPartnerCode, service)
    // The role was installed with 'crm', yet the scope set here is what is read back.
    scope.set(root, ['mail'])
    expect(scope.get(root)).toEqual(['mail'])
    // This folder has no partner code, so reading throws instead of giving an empty list.
    expect(() => scope.get('/elsewhere')).toThrow('数字伙伴工作空间不存在')
  } finally {
    partners.remove()
  }
})
