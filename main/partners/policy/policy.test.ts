/*
 * Checks under which rules a partner's session starts: those of the profile while no role is
 * installed, those of the role afterwards. Further cases change the sources of a role, create the
 * agent workspace, render the context for the model and ask for the state of Python. Two tests
 * write straight to the database to get a damaged role and a partner without a folder.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { writeSkill } from '../../config/skills/testing'
import { openPartners } from '../testing'

let partners: Awaited<ReturnType<typeof openPartners>>
beforeEach(async () => {
  partners = await openPartners()
})
afterEach(() => partners.remove())

describe('the rules of a session', () => {
  it('come from the profile as long as the partner has no role', () => {
    const { service } = partners
    // Compares the full policy, so a systemPromptAppend with any text would fail here: there is
    // neither extra text nor context file content yet.
    expect(service.getRuntimePolicy('W1')).toEqual({
      systemPromptPreset: 'runtime',
      enabledSourceSlugs: [],
      allowedAgentSlugs: [],
      allowedSkillSlugs: [],
      appDependencyIds: ['A1', 'A2'],
      features: { materialLibrary: true },
      runtime: { source: 'runtime-bootstrap' },
    })
    service.profiles.writeContextFile('W1', 'House rules\n')
    const append = service.policy.getSystemPromptAppend('W1', ' For this chat ')
    // The anchors make sure that nothing stands before the trimmed extra text or after the closing
    // tag of the context file.
    expect(append).toMatch(/^For this chat\n\n## AGENTS\.md\n\n[\s\S]*\nHouse rules\n<\/workspace_context_file>$/)
  })

  it('come from its role, of which only skills that the partner has count', () => {
    const { service, install, skillsDir } = partners
    writeSkill(skillsDir, 'writing')
    // Three of the lists hold something that must fall out: the agent isn't bound to the partner,
    // the two spellings of crm count as one source, and there is no skill called gone. The apps
    // entry doesn't narrow anything, as both A1 and A2 are expected below.
    const toolScope = { apps: ['A1'], agents: ['unbound'], sources: [' crm ', 'crm'], skills: ['gone', 'writing'] }
    install('W1', { toolScope, capabilities: { materialLibrary: false } })
    const policy = service.getRuntimePolicy('W1', 'For this chat')
    expect(policy).toMatchObject({
      enabledSourceSlugs: ['crm'],
      allowedAgentSlugs: [],
      allowedSkillSlugs: ['writing'],
      appDependencyIds: ['A1', 'A2'],
      features: { materialLibrary: false },
      runtime: { source: 'runtime-policy', digitalHumanInstanceId: 'dh-W1' },
    })
    // The exact text pins the order of system prompt, role prompt and extra text, with one empty
    // line between sections.
    expect(policy.systemPromptAppend).toBe(
      [
        '<digital_human_system_policy source="runtime_asset">\nRules\n</digital_human_system_policy>',
        '<digital_human_role_prompt source="runtime_asset">\nA seller\n</digital_human_role_prompt>',
        'For this chat',
      ].join('\n\n'),
    )
    // The role was installed for W1 alone, so W2 still starts under its profile.
    expect(service.getRuntimePolicy('W2').runtime.source).toBe('runtime-bootstrap')
  })

  it('cannot be had when the role is damaged, rather than be free of its limits', () => {
    const { service, database, install } = partners
    install('W1', { toolScope: { sources: [] } })
    // An array is valid JSON but no policy, and it counts as corrupt all the same.
    database.transaction(connection => connection.exec("UPDATE digital_human_policies SET policy_json = '[]'"))
    expect(() => service.getRuntimePolicy('W1')).toThrow('Corrupt JSON in policy:')
    // The same damage doesn't throw here: the error is caught and the profile's own role is
    // returned, which is null for this partner.
    expect(service.policy.getRuntimeRoleProfile('W1')).toBeNull()
  })

  it('allow a role whose prompts are empty', () => {
    // Neither an empty prompt nor a blank one makes a section, and without sections the property
    // is left out rather than set to an empty string.
    partners.install('W1', {}, { system: '', role: ' ' })
    expect(partners.service.getRuntimePolicy('W1')).not.toHaveProperty('systemPromptAppend')
  })
})

it('changes the sources of the role, and gives a role to a partner without one', () => {
  const { service, install } = partners
  // W2 has no role, so one is made first. It brings workspace-knowledge along, and crm is added
  // behind it.
  service.addEnabledSource('W2', 'crm')
  expect(service.getRuntimePolicy('W2')).toMatchObject({
    enabledSourceSlugs: ['workspace-knowledge', 'crm'],
    runtime: { source: 'runtime-policy' },
  })
  install('W1', { toolScope: { sources: ['mail'], skills: ['writing'] } })
  service.addEnabledSource('W1', ' crm ')
  service.scopes.removeEnabledSource('W1', 'mail')
  expect(service.getRuntimePolicy('W1').enabledSourceSlugs).toEqual(['crm'])
  // The changes of the sources have left the skills in the same tool scope alone.
  expect(service.policy.getRuntimeRoleProfile('W1')?.toolScope?.skills).toEqual(['writing'])
})

describe('the agent workspace', () => {
  it('is made once, and again when the folder of the partner has moved', async () => {
    // Without any Python the partner works all the same.
    vi.stubEnv('PATH', '')
    const { service, agentWorkspaces, cache, workspaces } = partners
    expect(service.agentWorkspace.findSessionWorkspace('W1')).toBeNull()
    // The second call starts while the first creation is still under way, so it has to get that
    // one's result; toBe below asks for the very same object.
    const [first, second] = await Promise.all([
      service.ensureSessionWorkspace('W1'),
      service.ensureSessionWorkspace('W1'),
    ])
    expect(first).toMatchObject({ id: 'W1', name: 'One', rootPath: workspaces.getWorkspaceLocalPath('W1') })
    expect(second).toBe(first)
    expect(await service.ensureSessionWorkspace('W1')).toBe(first)
    // Moves the partner's folder, so the root of the known workspace no longer matches. The count
    // of two at the end stands for one creation per folder, with none from the parallel or
    // repeated calls.
    await cache.syncWorkspaces([{ wkpCode: 'W1', wkpName: 'One', ownerDir: 'elsewhere' }])
    expect((await service.ensureSessionWorkspace('W1')).rootPath).toMatch(/elsewhere$/)
    expect(agentWorkspaces).toHaveLength(2)
  })

  it('is refused to a partner without a folder, whose profile opens all the same', async () => {
    const { service, database } = partners
    // The missing folder only makes the policy fall back to the profile, but the agent workspace
    // cannot do without it.
    database.transaction(connection => connection.exec("UPDATE workspaces SET owner_dir = NULL WHERE id = 'W2'"))
    expect(service.get('W2')).toMatchObject({ wkpCode: 'W2' })
    expect(service.getRuntimePolicy('W2').runtime.source).toBe('runtime-bootstrap')
    await expect(service.ensureSessionWorkspace('W2')).rejects.toThrow('工作空间缺少本地目录，无法创建 AI 会话工作区')
  })
})

describe('the workspace context', () => {
  it('lists at most twelve apps for the model, in the order of their names', async () => {
    const { service, cache } = partners
    const manifest = JSON.stringify({ manifest: { summary: ' Sums up ' } })
    // Runs backwards from n (110) to a (97), so the apps arrive in the reverse of the order
    // expected in the text.
    const codes = Array.from({ length: 14 }, (_, index) => String.fromCharCode(110 - index))
    await cache.syncAppInstances(
      codes.map(code => ({ appCode: code, wkpCode: 'W1', appName: `App ${code}`, source: 0, manifest })),
    )
    const { workspace, promptContext } = service.context.getWorkspaceContext('W1')
    // The record keeps all 14 apps; only the text is cut to twelve.
    expect(workspace?.apps).toHaveLength(14)
    expect(workspace?.apps[0]).toMatchObject({ appDescription: 'Sums up', executionState: 'idle' })
    const lines = promptContext?.split('\n') ?? []
    expect(lines.slice(2, 7)).toEqual([
      '工作空间编码：W1',
      '工作空间名称：One',
      `工作空间目录：${workspace?.ownerDir}`,
      '可用应用概览：',
      '- [空闲] App a，appCode=a',
    ])
    // Six lines stand before the apps, from the opening tag to the heading of the list, and the
    // closing tag follows them.
    expect(lines).toHaveLength(6 + 12 + 1)
  })

  it('is empty for an unknown partner', () => {
    expect(partners.service.context.getWorkspaceContext('W9')).toMatchObject({ workspace: null, promptContext: null })
  })
})

it('says whether Python is there without making it', () => {
  const status = partners.service.python.getPythonRuntimeStatus('W1')
  expect(status).toMatchObject({ createAttempted: false, created: false, venvReady: false })
  expect(status.venvPath.startsWith(status.runtimeDir)).toBe(true)
})
