import type { DigitalHumanPublishPayload, StoreTemplateRow } from '../../../common/cloud/role-templates'
import { Refusal } from '../refusal'
import type { Downloads, Store } from '../store'
import type { Account } from './accounts'

interface PublishedTemplate {
  listing: DigitalHumanPublishPayload
  /** Nobody's for those that come with the store. */
  accountId: number
  createdAt: number
}

/** The role templates of the partner market, every version of them. */
export class RoleTemplates {
  constructor(
    private readonly store: Store,
    private readonly seeds: readonly DigitalHumanPublishPayload[],
    private readonly downloads: Downloads,
  ) {}

  /** The latest version of each, the newest template first. */
  list(): StoreTemplateRow[] {
    const latest = new Map(this.all().map(template => [template.listing.id, template]))
    return [...latest.values()].sort((one, other) => other.createdAt - one.createdAt).map(this.toRow)
  }

  /** Oldest version first. */
  versions(id: string): StoreTemplateRow[] {
    const versions = this.all().filter(({ listing }) => listing.id === id)
    if (versions.length === 0) throw new Refusal('没有找到这个职业模板，它可能已下架。')
    return versions.map(this.toRow)
  }

  /** The latest version unless one is named. */
  get(id: string, version?: string): StoreTemplateRow {
    const versions = this.versions(id)
    const found = version ? versions.find(row => row.version === version) : versions.at(-1)
    if (!found) throw new Refusal(`这个职业模板没有版本 ${version}。`)
    return found
  }

  /** An id belongs to its first publisher. */
  isOpenTo(account: Account, id: string): boolean {
    return this.all().every(({ listing, accountId }) => listing.id !== id || accountId === account.id)
  }

  /** The same version again replaces the publisher's own, who may never have heard that the first try arrived. */
  publish(account: Account, listing: DigitalHumanPublishPayload): StoreTemplateRow {
    if (!this.isOpenTo(account, listing.id)) throw new Refusal('这个模板 ID 已被其他发布者使用，请换一个。')
    this.store
      .prepare('INSERT INTO templates VALUES (?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET listing = excluded.listing')
      .run(listing.id, listing.version, account.id, JSON.stringify(listing), Date.now())
    return this.get(listing.id, listing.version)
  }

  private all(): PublishedTemplate[] {
    const published = this.store
      .prepare<unknown[], { listing: string; accountId: number; createdAt: number }>(
        'SELECT listing, account_id AS accountId, created_at AS createdAt FROM templates ORDER BY created_at, rowid',
      )
      .all()
    return [
      ...this.seeds.map((listing, index) => ({ listing, accountId: 0, createdAt: -index })),
      ...published.map(template => ({
        ...template,
        listing: JSON.parse(template.listing) as DigitalHumanPublishPayload,
      })),
    ]
  }

  private readonly toRow = ({ listing, createdAt }: PublishedTemplate): StoreTemplateRow => {
    const time = new Date(Math.max(createdAt, SEEDS_PUBLISHED_AT)).toISOString()
    return {
      ...listing,
      downloadCount: this.downloads.count('template', listing.id),
      createTime: time,
      updateTime: time,
    }
  }
}

const SEEDS_PUBLISHED_AT = Date.UTC(2026, 0, 5)
