import type { CloudPage, CloudResponse } from '../../../common/cloud/endpoint'

const PAGE_SIZE = 9999

/** Reads page after page until the list ends. Fails with the cloud's own words, else with the given ones. */
export async function readWholeList<T>(
  readPage: (page: { pageNo: number; pageSize: number }) => Promise<CloudResponse<CloudPage<T>>>,
  failure: string,
): Promise<T[]> {
  const rows: T[] = []
  for (let pageNo = 1; ; pageNo += 1) {
    const { code, msg, result } = await readPage({ pageNo, pageSize: PAGE_SIZE })
    if (code !== 'success' || !result) throw new Error(msg || failure)
    const page = result.data ?? []
    rows.push(...page)
    if (page.length < PAGE_SIZE || rows.length >= (result.totalCount ?? 0)) return rows
  }
}
