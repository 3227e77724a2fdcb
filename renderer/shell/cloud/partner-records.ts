import type { CloudAppRow } from '../../../common/cloud/apps'
import type { CapabilitySummary, RoleSnapshot } from '../../../common/cloud/partners'
import { isRecord } from '../../../common/is-record'
import { firstNonEmptyString, normalizeOptionalText, readArray, readNumber, readString } from './read-fields'

/** An app that a partner may use. */
export interface WorkspaceAppInstance {
  code: string
  appCode: string
  wkpCode: string
  wkpName?: string
  name: string
  appName: string
  icon?: string
  appIcon?: string
  version?: string
  appVersion?: string
  schemaPath?: string
  /** Where the app's flow can be read. */
  schemaUrl?: string
  versionDesc?: string
  description?: string
  /** JSON text */
  manifest?: string
  expirationTime?: string
  createTime?: string
  updateTime?: string
  /** 1 for an app from the store. */
  source: number
}

/** A digital partner as the pages know it. */
export interface WorkspaceItem {
  wkpCode: string
  wkpName: string
  wkpIcon?: string
  /** For changing and deleting the partner. */
  code?: string
  userId?: number
  version: number
  startTime: string
  endTime: string
  /** The partner's folder: a name below the workspace root, or an absolute path. */
  ownerDir?: string
  remark: string
  owner?: number
  templateId?: string
  templateVersion?: string
  /** 1 for a partner hired from the store. */
  source?: number
  name?: string
  displayName?: string
  description?: string
  avatar?: string
  roleSnapshot?: RoleSnapshot | null
  capabilitySummary?: CapabilitySummary | null
  status?: number
  createTime?: string
  updateTime?: string
  appInstanceList: WorkspaceAppInstance[]
}

/** Fields that are not named here stay as the cloud sent them. */
export function normalizeWorkspaceItem(value: unknown): WorkspaceItem {
  const entry = isRecord(value) ? value : {}
  const wkpCode = firstNonEmptyString(entry.wkpCode, entry.code) ?? ''
  return {
    ...entry,
    wkpCode,
    wkpName: firstNonEmptyString(entry.wkpName, entry.displayName, entry.name) ?? wkpCode,
    wkpIcon: firstNonEmptyString(entry.wkpIcon, entry.avatar),
    code: readString(entry.code),
    userId: readNumber(entry.userId),
    version: readNumber(entry.version) ?? 0,
    startTime: firstNonEmptyString(entry.startTime, entry.createTime) ?? '',
    endTime: normalizeOptionalText(entry.endTime) ?? '',
    ownerDir: readString(entry.ownerDir),
    remark: readString(entry.remark) ?? readString(entry.description) ?? '',
    owner: readNumber(entry.owner) ?? readNumber(entry.userId),
    templateId: readString(entry.templateId),
    templateVersion: readString(entry.templateVersion),
    source: readNumber(entry.source),
    name: readString(entry.name),
    displayName: readString(entry.displayName),
    description: readString(entry.description),
    avatar: readString(entry.avatar),
    // Shown, never computed with.
    roleSnapshot: entry.roleSnapshot as WorkspaceItem['roleSnapshot'],
    capabilitySummary: entry.capabilitySummary as WorkspaceItem['capabilitySummary'],
    status: readNumber(entry.status),
    createTime: readString(entry.createTime),
    updateTime: readString(entry.updateTime),
    appInstanceList: readArray(entry.appInstanceList).flatMap(app => normalizeWorkspaceAppInstance(app, wkpCode) ?? []),
  }
}

/** An app from a partner's own list; nothing when it has no code. */
export function normalizeWorkspaceAppInstance(entry: unknown, partnerCode: string): WorkspaceAppInstance | undefined {
  if (!isRecord(entry)) return undefined
  const code = firstNonEmptyString(entry.appCode, entry.code)
  if (!code) return undefined
  const name = firstNonEmptyString(entry.appName, entry.name) ?? code
  const { relationWkpList: _bindings, ...rest } = entry
  return {
    ...rest,
    code,
    appCode: code,
    wkpCode: firstNonEmptyString(entry.wkpCode) ?? partnerCode,
    name,
    appName: name,
    icon: firstNonEmptyString(entry.icon, entry.appIcon),
    appIcon: firstNonEmptyString(entry.appIcon, entry.icon),
    version: firstNonEmptyString(entry.version, entry.appVersion),
    appVersion: firstNonEmptyString(entry.appVersion, entry.version),
    schemaPath: firstNonEmptyString(entry.schemaPath, entry.schemaUrl),
    schemaUrl: firstNonEmptyString(entry.schemaUrl, entry.schemaPath),
    versionDesc: readString(entry.versionDesc),
    description: readString(entry.description),
    manifest: readString(entry.manifest),
    expirationTime: readString(entry.expirationTime),
    createTime: readString(entry.createTime),
    updateTime: readString(entry.updateTime),
    source: readNumber(entry.source) ?? 0,
  }
}

/** One entry for each partner that an app is bound to. */
export function listAppInstances(apps: readonly CloudAppRow[]): WorkspaceAppInstance[] {
  return apps.flatMap(({ relationWkpList, ...app }) =>
    (relationWkpList ?? []).map(({ wkpCode, wkpName }) => ({
      ...app,
      appCode: app.code,
      appName: app.name,
      wkpCode,
      wkpName,
      appIcon: app.icon,
      appVersion: app.version ?? '',
      schemaUrl: app.schemaPath ?? '',
      source: app.source ?? 0,
    })),
  )
}

/** Gives each partner the apps bound to it, in place of those that its own record names. */
export function attachApps(
  partners: readonly WorkspaceItem[],
  instances: readonly WorkspaceAppInstance[],
): WorkspaceItem[] {
  const byPartner = new Map<string, WorkspaceAppInstance[]>(partners.map(({ wkpCode }) => [wkpCode, []]))
  for (const instance of instances) byPartner.get(instance.wkpCode)?.push(instance)
  return partners.map(partner => ({ ...partner, appInstanceList: byPartner.get(partner.wkpCode) ?? [] }))
}
