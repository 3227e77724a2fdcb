/*
 * Serves the skill market from a fixed list of skills: a searchable, paged list and a download.
 * The two routes meet in the `downloads` counter, as each download raises the `installCount` that
 * the next list shows.
 */
import { z } from 'zod'
import { type MarketSkillRow, skillDownload, skillList } from '../../../common/cloud/skills'
import { Refusal } from '../refusal'
import { pageFields, pageOf, type Route, route } from '../route'
import type { MarketSkill } from '../seeds/skills'
import type { Downloads } from '../store'

const optionalText = z.string().optional()

const ListRequest = z.object({
  ...pageFields,
  categoryCode: optionalText,
  keyword: optionalText,
  recommended: z.coerce.number().optional(),
})

const holds = ({ name, nameCn, description, descriptionCn, tags }: MarketSkillRow, keyword: string): boolean =>
  [name, nameCn, description, descriptionCn, ...tags].some(text => text.toLowerCase().includes(keyword))

export const skillRoutes = (skills: readonly MarketSkill[], downloads: Downloads): Route[] => [
  route(skillList, ListRequest, ({ pageNo, pageSize, categoryCode, keyword = '', recommended }) => {
    const wanted = keyword.trim().toLowerCase()
    // Each row is copied to take its current count, so the given skills stay unchanged. Leaving
    // out `recommended` keeps both kinds, 1 keeps the recommended ones, and another number such as
    // 0 keeps the rest.
    const rows = skills
      .map(({ row }) => ({ ...row, installCount: downloads.count('skill', row.id) }))
      .filter(row => holds(row, wanted) && (!categoryCode || row.categoryCode === categoryCode))
      .filter(row => recommended === undefined || row.recommended === (recommended === 1))
    const page = pageOf(rows, pageNo, pageSize)
    // With 25 matches and pages of 10, page 2 has a next one (20 < 25) and page 3 has none (30 <
    // 25).
    return { ...page, pageNo, pageSize, hasNextPage: pageNo * pageSize < page.totalCount }
  }),
  route(skillDownload, z.object({ id: z.coerce.number(), version: optionalText }), ({ id, version }) => {
    const skill = skills.find(({ row }) => row.id === id)
    if (!skill) throw new Refusal('没有找到这个技能，它可能已下架。')
    const { row, archive } = skill
    // A skill has just its current version; a missing or empty version means that one.
    if (version && version !== row.version) throw new Refusal(`这个技能没有版本 ${version}。`)
    downloads.add('skill', id)
    return {
      skillId: id,
      version: row.version,
      downloadUrl: row.downloadUrl,
      sha256: row.sha256,
      size: archive.length,
      issuedAt: new Date().toISOString(),
    }
  }),
]
