/*
 * Checks how the catalog and router read prompts and manifests: which addresses a text holds, how
 * apps rank for a goal, what a listing shows after the queue or the manifests change, and which
 * route a prompt gets. The catalog comes from openPartners, and hinted builds manifests that
 * differ in their trigger hints.
 */
import { expect, it } from 'vitest'
import type { AppManifestV2 } from '../../../common/workflows/app-manifest'
import { manifestWith, openPartners, queueItem } from '../testing'
import { NativeAppRouterService } from './app-router'
import { extractUrls } from './urls-in-text'

const hinted = (hints: Partial<AppManifestV2['triggerHints']>, more: Partial<AppManifestV2> = {}) =>
  manifestWith({ required: ['shareUrl'] }, { triggerHints: { examples: ['举例'], ...hints }, ...more })

it.each([
  ['看 http://shop.example:8080/item?id=1，谢谢', ['http://shop.example:8080/item?id=1']],
  [
    'http://127.0.0.1:7310/practice/shop、http://localhost',
    ['http://127.0.0.1:7310/practice/shop', 'http://localhost'],
  ],
  ['www.a.com的价格和https://b.cn的, and www.a.com.', ['https://www.a.com', 'https://b.cn']],
  ['version 1.2 and/or seehttps://c.org/x, right?', ['https://c.org/x']],
])('finds the addresses in "%s"', (text, urls) => {
  expect(extractUrls(text)).toEqual(urls)
})

it('ranks the valid apps for a goal, whatever their patterns do', async () => {
  // careless has a pattern that can backtrack for very long on many a's followed by another
  // character, and '(' is no valid expression. Neither may stop the search.
  const { catalog } = await openPartners({
    domain: hinted({ domains: ['https://www.shop.example/'] }),
    pattern: hinted({ urlPatterns: ['/ITEM/\\d', '('] }),
    words: hinted({ keywords: ['今天各家店里卖得最好的茶叶的价格'] }),
    careless: hinted({ urlPatterns: ['(a+)+$'], domains: ['hop.example'] }, { summary: '无关' }),
    broken: { summary: '价格' },
  })
  const search = (text: string) => catalog.search('W1', text).map(({ appCode }) => appCode)
  expect(search('价格')).toEqual(['words'])
  expect(search('请看今天各家店里卖得最好的茶叶的价格吧')).toEqual(['words'])
  // A pattern is worth 10 points and a domain 8. hop.example is merely the tail of shop.example,
  // not a parent domain, so careless stays behind domain.
  expect(search(`价格 m.shop.example/item/7 ${'a'.repeat(60)}!`)).toEqual(['pattern', 'domain', 'careless', 'words'])
  // One character gives no terms, so the callable apps all come back by level and name.
  expect(search('x')).toEqual(['careless', 'domain', 'pattern', 'words'])
})

it('shows what an app is doing and what it has become, and has the revision that the sync announces', async () => {
  const older = { ...manifestWith(), whenToUse: [], routing: { select_when: '要用时' } }
  const { catalog, world, setApps } = await openPartners({ shop: older })
  expect(catalog.getEntry('W1', 'shop')).toMatchObject({ level: 2, app: { executionState: 'idle' } })
  // The queue changes without any manifest changing, so a cached entry has to show the new state.
  world.queue = [queueItem('t1', 'shop')]
  expect(catalog.getEntry('W1', 'shop')?.app.executionState).toBe('running')

  const batch = manifestWith({ optional: ['urls'] }, { batch: { supported: true, itemsParam: 'urls' } })
  const { W1 } = await setApps({ shop: batch, older, odd: [] })
  const levels = Object.fromEntries(catalog.listEntries('W1').map(({ appCode, level }) => [appCode, level]))
  expect(levels).toEqual({ shop: 3, older: 2, odd: 0 })
  expect(catalog.getWorkspaceRevision('W1')).toBe(W1?.newRevision)
})

// 抓取 is a keyword of tea, yet does not make it a candidate alone; 下单 stands in its whenNotToUse
// and rules it out although the alias fits.
it.each([
  [' ', { reason: 'empty_prompt' }],
  ['你有哪些应用', { reason: 'inventory_question' }],
  ['不要用应用看 shop.example', { reason: 'user_opted_out_of_workspace_apps' }],
  ['抓取一下', { reason: 'no_workspace_app_candidate' }],
  ['茶铺 下单', { reason: 'no_workspace_app_candidate' }],
  ['去茶铺', { decision: 'match', confidence: 'medium', policy: 'candidate_only', candidate: { score: 49 } }],
  [
    '茶铺和书铺',
    { decision: 'ambiguous', confidence: 'low', clarificationQuestion: expect.stringContaining('books、tea<') },
  ],
  [
    '帮我抓取 m.shop.example/1 的 乌龙',
    {
      mode: 'hard',
      policy: 'workflow_plan_first',
      candidate: { score: 129, extractedParams: { shareurl: 'm.shop.example/1', keyword: '乌龙' } },
    },
  ],
])('routes "%s"', async (prompt, decision) => {
  const tea = hinted({ aliases: ['茶铺'], keywords: ['抓取'], domains: ['*.shop.example'] }, { whenNotToUse: ['下单'] })
  const router = new NativeAppRouterService(
    (await openPartners({ 'tea<': tea, books: hinted({ aliases: ['书铺'] }) })).catalog,
  )
  expect(router.route({ prompt, wkpCode: 'W1' })).toMatchObject(decision)
  expect(router.buildTurnContext({ prompt, wkpCode: 'W1' }).startsWith('<native_app_route')).toBe(
    !('reason' in decision),
  )
  // An empty list allows no app, so even the prompts that match above give none.
  expect(router.route({ prompt, wkpCode: 'W1', allowedAppCodes: [] }).decision).toBe('none')
})
