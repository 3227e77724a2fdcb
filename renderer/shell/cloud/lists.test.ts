import { afterEach, expect, it, vi } from 'vitest'
import { getAllAppList } from './apps'
import { getAllWorkspaceList } from './partners'

afterEach(() => vi.unstubAllGlobals())

it.each([
  [getAllAppList, { code: 'A1', relationWkpList: [null, { wkpCode: 'W1' }] }, { relationWkpList: [{ wkpCode: 'W1' }] }],
  [getAllWorkspaceList, { wkpCode: 'W1' }, { wkpName: 'W1' }],
])('%o reads a list in which some entries are empty', async (read, row, expected) => {
  vi.stubGlobal('fetch', async () => Response.json({ code: 'success', result: { data: [null, {}, row, 'text'] } }))
  await expect(read()).resolves.toMatchObject([expected])
})
