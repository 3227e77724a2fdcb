import type { BusinessAppInstance, WorkspaceAppChange } from '../../../common/apps/workspace-apps'
import { sha256 } from '../../../platform/sha256'

/** What of an app counts when its partner's tools are compared. A new icon changes nothing for an agent. */
export interface RevisedApp extends Pick<BusinessAppInstance, 'appCode' | 'wkpCode'> {
  appName?: string | null
  appVersion?: string | null
  /** The document itself or its JSON text. */
  manifest?: unknown
}

/** JSON whose text depends on the content alone: sorted keys, no blanks, null for what is missing. */
export function stableStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(item => stableStringify(item)).join(',')}]`
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null'
  const record = value as Record<string, unknown>
  // Plain sorting compares code units. The order of a language would give other revisions on another machine.
  const members = Object.keys(record).sort()
  return `{${members.map(key => `${JSON.stringify(key)}:${stableStringify(record[key])}`).join(',')}}`
}

export const hashRevision = (payload: unknown): string => sha256(stableStringify(payload)).slice(0, 16)

export function normalizeManifest(value: unknown): unknown {
  if (typeof value !== 'string') return value ?? null
  const text = value.trim()
  if (!text) return null
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

const signedMembers = ({ appCode, wkpCode, appName, appVersion, manifest }: RevisedApp) => ({
  appCode,
  wkpCode,
  appName,
  appVersion,
  manifest: normalizeManifest(manifest),
})

export const appToolsetItemSignature = (app: RevisedApp): string => stableStringify(signedMembers(app))

/** Differs whenever the app itself changed: stored plans and tool lists carry it. */
export const appManifestSignature = (app: RevisedApp): string => hashRevision(signedMembers(app))

/** Differs whenever an app came, went or changed, in whatever order the apps are listed. */
export const appToolsetRevision = (apps: readonly RevisedApp[]): string =>
  hashRevision(apps.map(appToolsetItemSignature).sort())

/** How the apps of one partner changed. */
export function diffAppRevisions(before: readonly RevisedApp[], after: readonly RevisedApp[]): WorkspaceAppChange {
  const signatures = (apps: readonly RevisedApp[]) =>
    new Map(apps.map(app => [app.appCode, appToolsetItemSignature(app)] as const))
  const oldApps = signatures(before)
  const newApps = signatures(after)
  const kept = [...newApps.keys()].filter(code => oldApps.has(code))
  return {
    oldRevision: appToolsetRevision(before),
    newRevision: appToolsetRevision(after),
    addedAppCodes: inChineseOrder([...newApps.keys()].filter(code => !oldApps.has(code))),
    removedAppCodes: inChineseOrder([...oldApps.keys()].filter(code => !newApps.has(code))),
    updatedAppCodes: inChineseOrder(kept.filter(code => oldApps.get(code) !== newApps.get(code))),
  }
}

export const inChineseOrder = (texts: readonly string[]): string[] =>
  [...texts].sort((a, b) => a.localeCompare(b, 'zh-CN'))
