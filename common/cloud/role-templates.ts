import { type CloudPage, get, post } from './endpoint'
import type { CapabilitySummary } from './partners'

export interface TemplateDependency {
  appCode: string
  name: string
  minVersion?: string
  required?: boolean
}

/** How a role template is announced in the store. */
export interface DigitalHumanPublishPayload {
  id: string
  name: string
  description: string
  version: string
  icon: string | null
  tags: string[]
  category?: string
  creator: { name: string; type: string }
  releaseNote?: string
  minClientVersion?: string
  schemaVersion: number
  /** The uploaded package. */
  bundleUrl: string
  capabilitySummary: CapabilitySummary
  rolePreview: { title: string; summary: string }
  dependencies: { apps: TemplateDependency[] }
  includedAgents: { code: string; name: string }[]
  includedSchedules: { code: string; name: string }[]
  knowledgeSummary: { count: number; description: string }
  status: 'published'
}

export interface StoreTemplateRow extends DigitalHumanPublishPayload {
  downloadCount: number
  createTime: string
  updateTime: string
}

export interface StoreTemplateInfo extends StoreTemplateRow {
  /** Whether the asking account may publish under this id. */
  isOwn?: boolean
}

export interface TemplateListRequest {
  pageNo: number
  pageSize: number
  keyword?: string
  category?: string
  tag?: string
}

export interface TemplateDownload {
  downloadUrl: string
  bundleUrl: string
  apps: { appCode: string }[]
}

export const templateList = post<TemplateListRequest, CloudPage<StoreTemplateRow>>('/dh/store/list')
export const templateInfo = get<{ id: string }, StoreTemplateInfo>('/dh/store/info')
export const templateVersions = get<{ id: string }, { version: string }[]>('/dh/store/versions')
/** The latest version unless one is named. */
export const templateDownload = get<{ id: string; version?: string }, TemplateDownload>('/dh/store/download')
export const publishTemplate = post<DigitalHumanPublishPayload, StoreTemplateRow>('/dh/store/publish')
