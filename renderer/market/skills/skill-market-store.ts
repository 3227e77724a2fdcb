/*
 * Keeps the market's skill list beside one partner's installed slugs and the installations under
 * way. The list reads its pages through `readPage`, which gives each row the slug that is later
 * added to `installedSlugs`. An installation fetches a download grant, passes it over the bridge
 * and then records that slug. `showPartner` has to name the partner first, since `install` takes
 * the code from the state.
 */
import { skillSlugFromHash, toSkillSlug } from '../../../common/digital-humans/skill-slug'
import { digitalHumanTemplate } from '../../../common/ipc/channels/digital-human'
import { call } from '../../shell/bridge/call'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { PageStore } from '../../shell/stores/page-store'
import { type Page, PagedList } from '../lists/paged-list'
import { readResult } from '../lists/read-result'
import { ALL_CATEGORY } from './skill-categories'
import {
  getSkillMarketDownload,
  getSkillMarketList,
  SKILL_PAGE_SIZE,
  type SkillMarketItem,
} from './skill-market-client'

export interface MarketSkill extends SkillMarketItem {
  /** The folder that it has in a partner. */
  slug: string
}

export interface SkillQuery {
  category: string
  keyword: string
}

interface SkillMarketState {
  /** The partner that is installed into; empty for none. */
  wkpCode: string
  installedSlugs: ReadonlySet<string>
  /** Ids of the skills that are on their way. */
  installing: ReadonlySet<number>
}

const LIST_TEXTS = { failure: '获取 Skill 市场失败', noPage: 'Skill 市场返回数据为空' }

/** The market's skills, which of them one partner has, and their installation. */
export class SkillMarketStore extends PageStore<SkillMarketState> {
  readonly list: PagedList<MarketSkill, SkillQuery>

  constructor(private readonly texts = LIST_TEXTS) {
    super({ wkpCode: '', installedSlugs: new Set(), installing: new Set() })
    // The version is part of the key, so two versions of one id count as different rows.
    const key = ({ id, version }: MarketSkill) => `${id}:${version}`
    this.list = new PagedList((query, pageNo) => this.readPage(query, pageNo), key, SKILL_PAGE_SIZE, texts)
  }

  showPartner(wkpCode: string, installedSlugs: Iterable<string>) {
    // The set is replaced, not extended: a caller that wants to keep slugs has to pass them again.
    this.set(next => {
      next.wkpCode = wkpCode
      next.installedSlugs = new Set(installedSlugs)
    })
  }

  /** Installs into the shown partner, also a second time. A failure is told here, a success by the caller. */
  async install(skill: MarketSkill): Promise<boolean> {
    // The code is read before the first wait, so a switch of partner meanwhile doesn't redirect a
    // running installation.
    const { wkpCode, installing } = this.state
    // One installation for each skill id runs at a time, even across partners. A repeat answers
    // false without a message.
    if (installing.has(skill.id)) return false
    this.set(next => next.installing.add(skill.id))
    try {
      await installSkill(wkpCode, skill)
      // After a switch the set belongs to another partner, and adding the slug would mark the
      // skill as installed there.
      if (this.state.wkpCode === wkpCode) this.set(next => next.installedSlugs.add(skill.slug))
      return true
    } catch (error) {
      console.error('安装市场 Skill 失败:', error)
      appToast.error(failureText(error, '安装 Skill 失败'))
      return false
    } finally {
      // Runs after success and failure alike; an id left behind would block later tries of the
      // same skill.
      this.set(next => next.installing.delete(skill.id))
    }
  }

  private async readPage({ category, keyword }: SkillQuery, pageNo: number): Promise<Page<MarketSkill>> {
    // "All" is a choice on the page and not a category of the market, so it means no filter.
    const categoryCode = category === ALL_CATEGORY ? undefined : category
    const reply = await getSkillMarketList({ pageNo, pageSize: SKILL_PAGE_SIZE, categoryCode, keyword })
    // The text tells a successful reply without a page from a failed one.
    const page = readResult(reply, reply.code === 'success' ? this.texts.noPage : this.texts.failure)
    // A slug may need an asynchronous digest. `Promise.all` keeps the rows in the market's order.
    const rows = await Promise.all(page.data.map(async skill => ({ ...skill, slug: await installedSlugOf(skill) })))
    return { rows, total: page.totalCount, hasMore: page.hasNextPage }
  }
}

async function installedSlugOf({ folderName, name }: SkillMarketItem): Promise<string> {
  const asked = folderName || name
  const slug = toSkillSlug(asked)
  if (slug) return slug
  // When the name yields no slug, one is made from the SHA-256 digest of its UTF-8 bytes, so the
  // same name gets the same slug each time.
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', new TextEncoder().encode(asked)))
  // Each byte takes two hex digits, 10 giving '0a', which makes 64 characters. Without the
  // padding, different digests could give the same text.
  return skillSlugFromHash(Array.from(digest, byte => byte.toString(16).padStart(2, '0')).join(''))
}

async function installSkill(wkpCode: string, skill: SkillMarketItem) {
  const grant = readResult(await getSkillMarketDownload(skill.id, skill.version), '获取 Skill 下载地址失败')
  // `normalizeDownload` turns a missing address or hash into an empty string, so it takes this
  // check to stop an installation without them.
  if (!grant.downloadUrl || !grant.sha256) throw new Error('市场没有返回可验证的 Skill 下载信息')
  await call(digitalHumanTemplate.installMarketSkill, {
    wkpCode,
    skillId: skill.id,
    slug: skill.folderName || skill.name,
    version: grant.version || skill.version,
    name: skill.name,
    nameCn: skill.nameCn,
    description: skill.description,
    descriptionCn: skill.descriptionCn,
    iconUrl: skill.iconUrl ?? undefined,
    downloadUrl: grant.downloadUrl,
    sha256: grant.sha256,
    size: grant.size ?? undefined,
  })
}
