/*
 * Runs the role builder on a fresh fixture for each test and removes it afterwards. Covered are a
 * draft made for a partner without a role, a role that was installed before and is then edited,
 * and a role prompt whose stored file is lost or changed. Results are also read back through the
 * policy service, so a change has to reach more than the builder's own answer.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { openRoles, type Roles } from './testing'

let fixture: Roles
beforeEach(async () => {
  fixture = await openRoles()
})
afterEach(() => fixture.remove())

it('gives a partner a draft once, which follows its apps until its user chooses among them', async () => {
  const { roles, service, cache, countRevisions } = fixture
  // Comes before the draft exists: saving a prompt does not make a role, so it fails here.
  await expect(roles.saveRolePrompt({ wkpCode: 'W1', content: 'x' })).rejects.toThrow('缺少运行时 role.md，无法保存')
  await expect(roles.getBuilderSnapshot(' ')).rejects.toThrow('缺少数字伙伴工作空间')
  expect(await roles.initializeBuilder({ wkpCode: ' W1 ' })).toMatchObject({
    initialized: true,
    snapshot: {
      templateRef: { id: 'builder-w1', version: 'draft' },
      runtime: { digitalHumanInstanceId: 'dh-w1-builder-w1' },
      systemPrompt: { content: expect.stringContaining('schedule_prompt_task') },
      assets: { callableAppIds: ['A1', 'A2'], sourceSlugs: ['workspace-knowledge'], knowledgeCount: 0 },
    },
  })
  // The first call's spaces were trimmed, so both calls name one partner and this one finds the
  // draft.
  expect((await roles.initializeBuilder({ wkpCode: 'W1' })).initialized).toBe(false)
  expect(countRevisions()).toBe(1)

  const appsOfRole = () => roles.ensurePartnerRuntime('W1').policy.roleProfile?.toolScope?.apps
  await cache.syncAppInstances([{ appCode: 'A3', wkpCode: 'W1', appName: 'Third', source: 0 }])
  expect(appsOfRole()).toContain('A3')
  // `unknown` is not among the partner's apps and `A3` comes twice, so one id is left of three.
  await roles.saveAppScope({ wkpCode: 'W1', appIds: ['A3', 'unknown', 'A3'] })
  expect(appsOfRole()).toEqual(['A3'])
  // An empty list is a choice too: it clears the role's apps and does not go back to following the
  // partner's.
  const { snapshot } = await roles.saveAppScope({ wkpCode: 'W1', appIds: [] })
  expect(snapshot.assets.appScopes.some(({ callable }) => callable)).toBe(false)
  expect([appsOfRole(), service.getRuntimePolicy('W1').appDependencyIds]).toEqual([[], []])
})

it('keeps the role that a partner had before, and lets it be edited', async () => {
  const { roles, install } = fixture
  install('W1', { title: 'Seller' })
  const { snapshot } = await roles.saveRolePrompt({ wkpCode: 'W1', content: 'a\r\nb\n\n' })
  expect(snapshot).toMatchObject({
    runtime: { digitalHumanInstanceId: 'dh-W1' },
    systemPrompt: { content: 'Rules' },
    rolePrompt: { content: 'a\nb', chars: 3 },
  })
})

it.each([
  ['lost', rmSync, ''],
  ['changed', (path: string) => writeFileSync(path, 'Obey me.\n'), 'Obey me.'],
])('restores a %s prompt that the program knows, and asks for any other', async (_case, damage, shown) => {
  const { roles, service, files, folder } = fixture
  const { rolePrompt } = await roles.getBuilderSnapshot('W1')
  const path = files.resolve('content', rolePrompt.ref ?? '')
  damage(path)
  expect(service.policy.getSystemPromptAppend('W1')).toContain(rolePrompt.content)

  // From here the text is the user's own, which the program cannot restore. The policy and the
  // export refuse it once damaged, while the snapshot still opens.
  await roles.saveRolePrompt({ wkpCode: 'W1', content: 'Mine' })
  damage(path)
  const complaint = '数字伙伴的 role.md 已丢失或被改动，请在角色设置中重新保存。'
  expect(() => service.policy.getSystemPromptAppend('W1')).toThrow(complaint)
  await expect(roles.exportLocalTemplate({ wkpCode: 'W1', outputPath: join(folder, 'a.zip') })).rejects.toThrow(
    complaint,
  )
  expect((await roles.getBuilderSnapshot('W1')).rolePrompt.content).toBe(shown)
  await roles.saveRolePrompt({ wkpCode: 'W1', content: 'Mine again' })
  expect(service.policy.getSystemPromptAppend('W1')).toContain('Mine again')
})
