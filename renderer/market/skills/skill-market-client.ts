/*
 * Asks the cloud for skill lists and download grants and turns the loosely shaped answers into
 * fixed shapes. The two requests go through `ask`, then hand what they got to `normalizePage` or
 * `normalizeDownload`, and a page runs its rows through `normalizeSkill`. These read each field by
 * a list of alternative spellings and fill gaps with defaults. The exported types are inferred
 * from them, so a changed fallback can change what callers are allowed to assume.
 */
import type { CloudResponse } from '../../../common/cloud/endpoint'
import { skillDownload, skillList } from '../../../common/cloud/skills'
import { isRecord } from '../../../common/is-record'
import { uniqueStrings } from '../../../common/unique-strings'
import { ask, getResponsePayload } from '../../shell/cloud/http'
import { readArray, readNumber } from '../../shell/cloud/read-fields'

/**
 * The store passes this size with its requests; a query without a size asks for 50 instead.
 */
export const SKILL_PAGE_SIZE = 48

export type SkillMarketItem = NonNullable<ReturnType<typeof normalizeSkill>>
export type SkillMarketPage = ReturnType<typeof normalizePage>
export type SkillMarketDownload = ReturnType<typeof normalizeDownload>

export interface SkillMarketQuery {
  pageNo?: number
  pageSize?: number
  categoryCode?: string
  keyword?: string
  recommended?: boolean
}

export async function getSkillMarketList(query: SkillMarketQuery = {}): Promise<CloudResponse<SkillMarketPage>> {
  // An empty category and a blank keyword become undefined, whereas `recommended: false` becomes
  // 0, so that false and unset stay distinct.
  const reply = await ask(skillList, {
    pageNo: query.pageNo ?? 1,
    pageSize: query.pageSize ?? 50,
    categoryCode: query.categoryCode || undefined,
    keyword: query.keyword?.trim() || undefined,
    recommended: query.recommended === undefined ? undefined : Number(query.recommended),
  })
  const payload = getResponsePayload(reply)
  // The reply's other fields, such as `code`, stay for the caller to judge. A missing payload
  // isn't normalized, so it can't pass for an empty page.
  return { ...reply, data: undefined, result: payload && normalizePage(payload) }
}

export async function getSkillMarketDownload(
  id: number,
  version?: string,
): Promise<CloudResponse<SkillMarketDownload>> {
  const reply = await ask(skillDownload, { id, version: version || undefined })
  // Unlike the list, a missing result is normalized too. It then has an empty address and hash,
  // which callers must check for.
  return { ...reply, data: undefined, result: normalizeDownload(reply.result) }
}

/** The market gathers skills from several sources, which spell their fields differently. The first that is there counts. */
function fieldsOf(raw: unknown) {
  const record = isRecord(raw) ? raw : {}
  // The order of the keys is their rank. An empty string counts as there: with `name: ''` and
  // `title: 'A'`, `field('name', 'title')` gives ''.
  return (...keys: string[]): unknown =>
    keys.map(key => record[key]).find(value => value !== undefined && value !== null)
}

/**
 * The fallback stands in only for values that aren't strings; a blank string is trimmed to '' and
 * stays that.
 */
const text = (value: unknown, fallback = ''): string => (typeof value === 'string' ? value.trim() : fallback)

/**
 * A string such as ' 12 ' is converted to 12. A blank one is passed on as it is, because
 * `Number('')` would make it 0.
 */
const numberValue = (value: unknown): number | undefined =>
  readNumber(typeof value === 'string' && value.trim() ? Number(value) : value)

const boolValue = (value: unknown): boolean => value === true || value === 1 || value === '1' || value === 'true'

/** Nothing for an entry without a number as its id. */
export function normalizeSkill(raw: unknown) {
  const field = fieldsOf(raw)
  // Here a blank string counts as missing too, unlike in `text`.
  const textOrNull = (...keys: string[]) => text(field(...keys)) || null
  const id = numberValue(field('id', 'skillId'))
  if (id === undefined) return undefined
  const name = text(field('name', 'title'), String(id))
  const description = text(field('description', 'desc'))
  const descriptionCn = text(field('descriptionCn', 'description_cn', 'descriptionZh'))
  // Some fields lean on others: with only `desc: 'A'` given, `descriptionCn` is '' while
  // `descriptionZh` falls through to 'A'.
  return {
    id,
    name,
    nameCn: text(field('nameCn', 'name_cn', 'nameZh'), name),
    description,
    descriptionCn,
    descriptionZh: text(field('descriptionZh', 'description_zh'), descriptionCn || description),
    version: text(field('version', 'latestVersion'), 'latest'),
    upstreamVersion: textOrNull('upstreamVersion', 'upstream_version'),
    iconUrl: textOrNull('iconUrl', 'icon_url', 'icon'),
    installCount: numberValue(field('installCount', 'downloadCount')) ?? 0,
    tags: uniqueStrings(readArray(field('tags')).filter(tag => typeof tag === 'string')),
    updatedAt: textOrNull('updatedAt', 'updateTime'),
    contentUpdatedAt: textOrNull('contentUpdatedAt'),
    author: textOrNull('author', 'creater'),
    folderName: text(field('folderName', 'folder_name', 'slug'), name),
    categoryCode: textOrNull('categoryCode', 'category_code', 'category'),
    recommended: boolValue(field('recommended', 'isRecommended')),
    isRecommended: boolValue(field('isRecommended', 'recommended')),
    originType: textOrNull('originType', 'origin_type'),
    license: textOrNull('license'),
    sourceUrl: textOrNull('sourceUrl', 'source_url'),
    sha256: text(field('sha256', 'artifactSha256')),
    downloadUrl: textOrNull('downloadUrl', 'download_url'),
  }
}

export function normalizePage(payload: unknown) {
  const field = fieldsOf(payload)
  // The rows may sit under `data` or `items`, or the payload may itself be the array; the first
  // array wins.
  const rows = readArray([field('data'), field('items'), payload].find(Array.isArray))
  // `flatMap` swallows the empty array, so rows without a usable id vanish and `data` can be
  // shorter than what was sent.
  const data = rows.flatMap(row => normalizeSkill(row) ?? [])
  const pageNo = numberValue(field('pageNo', 'page_no')) ?? 1
  // `||` rather than `??`, since an empty page would otherwise give a page size of 0.
  const pageSize = numberValue(field('pageSize', 'page_size')) ?? (data.length || 20)
  const totalCount = numberValue(field('totalCount', 'total_count')) ?? data.length
  const said = [field('hasNextPage'), field('has_next_page')].find(value => typeof value === 'boolean')
  // A boolean from the market wins, even false. Otherwise it is worked out: page 2 of 48 with 100
  // in total gives 96 < 100, so there is more.
  return { data, pageNo, pageSize, totalCount, hasNextPage: said ?? pageNo * pageSize < totalCount }
}

export function normalizeDownload(raw: unknown) {
  const field = fieldsOf(raw)
  const size = field('size', 'artifactSize')
  // `size` is null when it is absent or blank, which keeps an unknown size apart from a number.
  // The hash comes out in lower case however it was sent.
  return {
    skillId: numberValue(field('skillId', 'skill_id')) ?? 0,
    version: text(field('version'), 'latest'),
    downloadUrl: text(field('downloadUrl', 'download_url')),
    sha256: text(field('sha256', 'artifactSha256')).toLowerCase(),
    size: typeof size === 'number' || text(size) ? (numberValue(size) ?? 0) : null,
    issuedAt: text(field('issuedAt', 'issued_at')) || null,
  }
}
