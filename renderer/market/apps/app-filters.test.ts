/*
 * Pins down how the app lists are filtered, searched and ordered, with rows that lack optional
 * fields.
 */
import { expect, it } from 'vitest'
import type { CloudAppRow } from '../../../common/cloud/apps'
import { filterManagedApps, orderStoreTags, searchStoreApps } from './app-filters'

// The cloud may leave out what it has nothing for.
const apps = [
  { code: 'own', source: 0, relationWkpList: [{ wkpCode: 'A', wkpName: '' }] },
  { code: 'bought', source: 1, relationWkpList: [] },
  { code: 'bare' },
] as CloudAppRow[]

// Both filters must hold: "own" has partner A but source 0, "bought" has source 1 but no partner,
// so A with 1 finds nothing. "bare" passes only when neither filter is set.
it.each([
  ['all', 'all', ['own', 'bought', 'bare']],
  ['A', 'all', ['own']],
  ['all', '0', ['own']],
  ['A', '1', []],
])('filters by partner %s and source %s', (wkpCode, source, codes) => {
  expect(filterManagedApps(apps, wkpCode, source).map(({ code }) => code)).toEqual(codes)
})

// The third app has no description, which must count as no match instead of throwing.
it('puts the recommended tag first, and searches names and descriptions in any case', () => {
  expect(orderStoreTags(['电商', '推荐', '办公'])).toEqual(['推荐', '电商', '办公'])
  const goods = [
    { appCode: '1', name: 'Excel 导出' },
    { appCode: '2', name: '巡检', description: '写入 EXCEL' },
    { appCode: '3', name: '其他' },
  ]
  expect(searchStoreApps(goods, ' exCel ')).toEqual(goods.slice(0, 2))
})
