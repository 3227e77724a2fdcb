import { type CloudPage, get, post } from './endpoint'

export interface RoleSnapshot {
  title: string
  goal: string
  positioning: string
  duties: string[]
}

export interface CapabilitySummary {
  appCount: number
  agentCount: number
  scheduleCount: number
  hasKnowledgePack: boolean
}

/** Ties a workspace to the role that works in it. */
export interface DigitalHumanInstancePayload {
  wkpCode: string
  /** Nothing in both for a partner that comes from no store template. */
  templateId?: string | null
  templateVersion?: string | null
  /** 1 for a store template. */
  source: number
  displayName: string
  description: string | null
  avatar: string | null
  roleSnapshot: RoleSnapshot | null
  capabilitySummary: CapabilitySummary | null
}

/** A partner as the cloud lists it. A workspace whose instance was never made is listed too. */
export interface PartnerRow extends Omit<DigitalHumanInstancePayload, 'displayName' | 'description' | 'avatar'> {
  /** For changing and deleting the partner. */
  code: string
  wkpName: string
  wkpIcon: string
  /** The partner's folder: a name below the workspace root, or an absolute path. */
  ownerDir: string
  remark: string
  userId: number
  version: number
  startTime: string
  endTime: string
  status: number
  createTime: string
  updateTime: string
  appInstanceList: PartnerAppRow[]
}

export interface PartnerAppRow {
  appCode: string
  appName: string
  appIcon: string
  appVersion: string
  wkpCode: string
}

export interface PartnerListRequest {
  pageNo: number
  pageSize: number
  search?: string
  status?: number
}

export interface NewWorkspace {
  name: string
  /** The address of a picture. */
  icon: string
  remark?: string
  /** Comes back as `ownerDir`. */
  path: string
}

export interface PartnerChanges {
  code: string
  name: string
  description: string | null
  avatar: string
}

export interface AppMove {
  appCode: string
  sourceWkpCode: string
  /** Empty: the app only leaves its partner. */
  targetWkpCode: string
}

export const partnerList = post<PartnerListRequest, CloudPage<PartnerRow>>('/dh/instance/list')
export const createInstance = post<DigitalHumanInstancePayload, PartnerRow>('/dh/instance/create')
export const updateInstance = post<PartnerChanges, null>('/dh/instance/update')
export const deleteInstance = get<{ code: string }, null>('/dh/instance/delete')

export const addWorkspace = post<NewWorkspace, { wkpCode: string }>('/wkp/add')
export const addAppToWorkspace = get<{ appCode: string; wkpCode: string }, null>('/wkp/addAppToWkp')
/** Store apps that the account lacks become its own first. Codes that were bound already come back. */
export const batchAddAppToWorkspace = post<{ wkpCode: string; appCodeList: string[] }, { skippedAppCodes: string[] }>(
  '/wkp/batchAddAppToWkp',
)
export const moveWorkspaceApp = get<AppMove, null>('/wkp/moveApp')
