/*
 * Pure filters and orderings for the two app pages; they work on rows already loaded and leave
 * their input unchanged.
 */
import type { CloudAppRow, StoreAppSummary } from '../../../common/cloud/apps'

export const ALL = 'all'
const RECOMMENDED = '推荐'

/**
 * A Set keeps the first place of a repeated value, so the tag put in front wins and its later copy
 * drops out.
 */
export const orderStoreTags = (tags: readonly string[]): string[] => [
  ...new Set(tags.includes(RECOMMENDED) ? [RECOMMENDED, ...tags] : tags),
]

export function searchStoreApps(apps: readonly StoreAppSummary[], text: string): StoreAppSummary[] {
  // Blank text gives an empty key, which every string includes, so each app with a name or
  // description stays.
  const key = text.trim().toLowerCase()
  return apps.filter(({ name, description }) => [name, description].some(field => field?.toLowerCase().includes(key)))
}

export const isEnabledIn = ({ relationWkpList }: CloudAppRow, wkpCode: string): boolean =>
  (relationWkpList ?? []).some(partner => partner.wkpCode === wkpCode)

/**
 * A missing source turns into "undefined" and so matches neither "0" nor "1"; such an app shows
 * only under ALL.
 */
export const filterManagedApps = (apps: readonly CloudAppRow[], wkpCode: string, source: string): CloudAppRow[] =>
  apps.filter(
    app => (wkpCode === ALL || isEnabledIn(app, wkpCode)) && (source === ALL || String(app.source) === source),
  )
