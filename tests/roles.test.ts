/*
 * Walks a digital partner through hiring, role changes and interrupted installs, partly by
 * clicking in the window and partly by calls through a `RoleDesk`. A call changes or reads the
 * stored state, and the chat or the page then has to show the same thing. Each journey gets its
 * own callback with a page and a machine, and builds its desk from these two. The last one needs a
 * second desk-worthy window, because the program that began the hire is killed on the way.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import type { SkillDownload, SkillPage } from '../common/cloud/skills'
import { answered, button, chatJourney, composer, conversation, newConversation, say } from './chat'
import { RoleDesk } from './role-desk'

chatJourney('hires the partners of the store, with their roles, skills and knowledge', async (page, machine) => {
  const desk = new RoleDesk(page, machine)
  // The default is evaluated only when the list is empty, so a missing partner fails here with a
  // clear message and not later on `undefined`.
  const [partner = expect.fail('There is no partner.')] = await desk.apps.partners()
  const { wkpCode } = partner
  const { templateRef } = await desk.ask('getBuilderSnapshot', wkpCode)
  // A refused hire must leave nothing half done: the `templateRef` read before it is compared with
  // the one read after it.
  await expect(desk.hire(wkpCode, 'store-operator')).rejects.toThrow('未绑定/无权限：shop-prices')
  expect((await desk.ask('getBuilderSnapshot', wkpCode)).templateRef).toEqual(templateRef)

  // The hire refused above for want of shop-prices has to pass in the loop below, so the app is
  // fetched and bound first.
  await desk.apps.askCloud('/app/store/download?appCode=shop-prices&sign=any')
  await desk.apps.bind(partner, ['shop-prices'])
  for (const id of ['office-assistant', 'study-coach', 'store-operator']) await desk.hire(wkpCode, id)
  const { data: tasks } = await desk.apps.invoke('scheduled-task:list', { wkpCode })
  // Matching against an array also checks its length: after the three hires there are exactly
  // three tasks, and none of them is enabled.
  expect(tasks).toMatchObject([{ enabled: 0 }, { enabled: 0 }, { enabled: 0 }])
  await desk.openList()
  await page.getByRole('listitem', { name: '商品文案' }).first().waitFor()

  await desk.openChat(wkpCode)
  await say(page, '你是谁')
  await answered(page, '你是一家小网店的运营助理')
  await composer(page).pressSequentially('/')
  await page.getByRole('option', { name: /商品文案/ }).click()
  // Typed to whatever has the focus, so picking the skill must leave the cursor in the composer.
  await page.keyboard.type('写一个文件')
  await page.keyboard.press('Enter')
  await answered(page, '我加载了技能“商品文案”')
  await say(page, '查知识库：定价规则')
  await answered(page, '《定价规则》')

  const { data: skills } = await desk.apps.askCloud<SkillPage>('/api/skill-market/skills?pageNo=1&pageSize=20')
  for (const { id, folderName: slug } of skills) {
    const download = await desk.apps.askCloud<SkillDownload>(`/api/skill-market/skills/${id}/download`)
    await desk.ask('installMarketSkill', { wkpCode, slug, ...download })
  }
  // Counted after both the hires and the market installs, so a skill that is stored twice or left
  // disabled would change the six.
  expect((await desk.ask('getBuilderSnapshot', wkpCode)).assets.enabledSkillSlugs).toHaveLength(6)
})

chatJourney('follows its role from the next message on, and says when that is lost', async (page, machine) => {
  const desk = new RoleDesk(page, machine)
  const [{ wkpCode } = expect.fail('There is no partner.')] = await desk.apps.partners()
  // Asked before the import and again after it in the same conversation, so the second answer
  // shows that a running chat picks up the new skill.
  await say(page, '使用技能')
  await answered(page, '还没有技能')

  const sourcePath = join(machine.folder, 'PDF合并')
  mkdirSync(sourcePath)
  writeFileSync(join(sourcePath, 'SKILL.md'), '---\nname: PDF合并\ndescription: 合并\n---\n合并它们。')
  await desk.ask('importSkill', { wkpCode, sourcePath })
  const { snapshot } = await desk.ask('saveRolePrompt', { wkpCode, content: '你是图书管理员。' })
  await say(page, '使用技能')
  await answered(page, '我加载了技能“PDF合并”')
  await say(page, '你是谁')
  await answered(page, '你是图书管理员。')

  machine.allowErrors('role.md 已丢失或被改动')
  // Without a ref the path would be the content folder itself, which `rmSync` refuses to delete
  // without `recursive`, so the test would fail here.
  rmSync(join(machine.userData, 'content', snapshot.rolePrompt.ref ?? ''))
  await say(page, '你是谁')
  await conversation(page).getByText('数字伙伴的 role.md 已丢失或被改动').first().waitFor()
  await desk.ask('saveRolePrompt', { wkpCode, content: '' })
  await newConversation(page).click()
  await say(page, '你是谁')
  await answered(page, '我还没有角色设定')
})

chatJourney('goes on with a hire that a reload and then a crash have cut off', async (page, machine) => {
  await page.getByRole('navigation').first().getByRole('button', { name: '能力中心' }).click()
  await page.getByRole('article', { name: '电商运营助理', exact: true }).getByRole('button', { name: '召唤' }).click()
  // Creation stays held until `release` is called, which keeps both attempts unfinished while the
  // reload and the kill hit them.
  const release = machine.cloud.switches.hold('/dh/instance/create')
  await button(page, '开始召唤').click()
  await page.getByText('正在初始化资源...').waitFor()
  machine.allowErrors('召唤数字伙伴失败')
  await page.reload()
  await button(page, '继续安装').click()
  await button(page, '重新召唤').click()
  await page.getByText('正在初始化资源...').waitFor()
  await machine.quit('SIGKILL')
  // Let go only after the kill, so the program that asked is no longer there to take the answer.
  release()

  const again = await machine.open()
  await again.getByText('「电商运营助理」还没有安装完').waitFor()
  await button(again, '继续安装').click()
  await button(again, '重新召唤').click()
  await again.waitForURL(/\/manage/)
  await again.getByText('还没有安装完').waitFor({ state: 'detached' })
  const desk = new RoleDesk(again, machine)
  const partners = await desk.apps.partners()
  // Exactly two names: a cut-off attempt that had left a partner behind would show up as a third.
  // They are sorted because their order doesn't matter here.
  expect(partners.map(({ wkpName }) => wkpName).sort()).toEqual(['我的数字伙伴', '电商运营助理'])
  const { wkpCode = '' } = partners.find(({ wkpName }) => wkpName === '电商运营助理') ?? {}
  expect((await desk.ask('getBuilderSnapshot', wkpCode)).assets.skillSlugs).toHaveLength(1)
})
