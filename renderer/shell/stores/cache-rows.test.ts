/*
 * Feeds raw partner and app records through the normalizers and into buildCacheRows, so the cases
 * cover the whole way from a cloud record to a cache row. One case mixes good and bad entries, the
 * other has no app that names a partner.
 */
import { expect, it } from 'vitest'
import type { CloudAppRow } from '../../../common/cloud/apps'
import { attachApps, listAppInstances, normalizeWorkspaceItem } from '../cloud/partner-records'
import { buildCacheRows } from './cache-rows'

const app = (fields: Partial<CloudAppRow>) => ({ code: 'A1', name: 'Prices', ...fields }) as CloudAppRow
const bound = (...codes: string[]) => codes.map(wkpCode => ({ wkpCode, wkpName: '' }))

it('hands over only what the main process takes', () => {
  // 'same-folder' loses because its path also ends in 'one', which W1 took first; order decides.
  const partners = [
    { wkpCode: 'W1', wkpName: 'One', ownerDir: 'one' },
    { code: ' W2 ', ownerDir: 'C:\\partners\\two\\' },
    { wkpCode: 'no-folder' },
    { wkpCode: 'same-folder', ownerDir: '/elsewhere/one' },
    { wkpCode: 'bad-folder', ownerDir: 'a?' },
  ].map(normalizeWorkspaceItem)
  // W1 is bound twice to A1 and yields one row. A blank name becomes the code, and a broken
  // manifest null.
  const apps = [
    app({ manifest: ' {"a":1} ', relationWkpList: bound('W1', 'W2', 'W1', 'deleted', 'no-folder') }),
    app({ code: 'A2', name: ' ', manifest: '{broken', relationWkpList: bound('W1') }),
    app({ code: 'unbound', relationWkpList: undefined }),
  ]
  const { workspaces, appInstances, leftOut } = buildCacheRows(partners, listAppInstances(apps))
  expect(workspaces.map(({ wkpCode, wkpName }) => [wkpCode, wkpName])).toEqual([
    ['W1', 'One'],
    ['W2', 'W2'],
  ])
  expect(appInstances.map(({ wkpCode, appName, manifest }) => [wkpCode, appName, manifest])).toEqual([
    ['W1', 'Prices', '{"a":1}'],
    ['W2', 'Prices', '{"a":1}'],
    ['W1', 'A2', null],
  ])
  // Partners come first, then the pairs, each in input order.
  expect(leftOut).toEqual(['no-folder', 'same-folder', 'bad-folder', 'deleted|A1', 'no-folder|A1'])
})

it('reads the partners’ own lists when no app names a partner', () => {
  const partner = normalizeWorkspaceItem({
    code: 'W1',
    ownerDir: 'one',
    appInstanceList: [{ code: 'A1' }, { name: 'x' }],
  })
  expect(buildCacheRows([partner], []).appInstances).toMatchObject([{ appCode: 'A1', wkpCode: 'W1', appName: 'A1' }])
  // attachApps, by contrast, replaces the partner's own list even when no app is given.
  expect(attachApps([partner], [])[0]?.appInstanceList).toEqual([])
})
