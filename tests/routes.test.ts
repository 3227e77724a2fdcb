/*
 * Visits the addresses in `PAGES` one after another and waits for the sign that belongs to each.
 * Before that it reads the route sources as text and checks that no path declared there is absent
 * from the table. A new route therefore fails this test until it gets an entry with a sign of its
 * own.
 */
import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { button, chatJourney, composer, openPartnerCode } from './chat'
import { visit } from './visit'

const heading = (name: string) => (page: Page) => page.getByRole('heading', { name, exact: true })
const text = (part: string) => (page: Page) => page.getByText(part)

/** Each address with something that its page shows and the page before it doesn't. */
const PAGES = {
  '/ai-workspaces': heading('数字伙伴'),
  '/ai-workspaces/:wkpCode/manage': text('角色与人设'),
  '/ai-workspaces/:wkpCode/chat': composer,
  '/ai-agents': heading('智能体库'),
  '/discover': text('探索专业数字伙伴'),
  '/discover/apps': text('探索和使用更多专业应用'),
  '/discover/partners': text('探索专业数字伙伴'),
  '/discover/skills': text('探索可复用的专业技能'),
  '/appManage': heading('我的应用'),
  '/ai': heading('数字伙伴'),
  '/ai-settings': text('主题、字体、工具图标'),
  '/scheduledTask': heading('定时任务'),
  '/init': heading('数字伙伴'),
  '/runLog': heading('运行日志'),
  '/': heading('数字伙伴'),
  '/person': heading('账号信息'),
  '/*': heading('数字伙伴'),
  '/taskFlowChart': (page: Page) => button(page, '插入流程节点'),
  '/login': heading('登录'),
  '/register': heading('注册'),
  '/test?only=layers': (page: Page) => button(page, '会失败的删除'),
}

/** As the two files write them: those of children are only the end of their address. */
const declaredPaths = ['routes.tsx', 'left-menu.tsx'].flatMap(file => {
  const source = readFileSync(new URL(`../renderer/app/${file}`, import.meta.url), 'utf8')
  // Takes what stands in single quotes after `path: `, so a path written in another way is not
  // found. `match` gives null when there is no hit, hence the empty list.
  return source.match(/(?<=path: ')[^']+/g) ?? []
})

chatJourney('draws a page at every address', async page => {
  // The query is cut off for the comparison: '/test?only=layers' counts as '/test'.
  const opened = Object.keys(PAGES).map(address => address.replace(/\?.*/, ''))
  // Guards the next check, which would pass on an empty list if the pattern no longer found
  // anything.
  expect(declaredPaths).toContain('/person')
  // Compares ends, since a child declared as 'chat' would be covered by
  // '/ai-workspaces/:wkpCode/chat'.
  expect(declaredPaths.filter(path => !opened.some(address => address.endsWith(path)))).toEqual([])

  const wkpCode = openPartnerCode(page)
  // The order of the entries matters: '/discover' and '/discover/partners' share a sign, and
  // '/discover/apps' between them makes it go away.
  for (const [address, sign] of Object.entries(PAGES)) {
    await visit(page, address.replace(':wkpCode', wkpCode))
    await sign(page).first().waitFor()
  }
})
