import { type CloudPage, get } from './endpoint'

export interface MarketSkillRow {
  id: number
  name: string
  nameCn: string
  description: string
  descriptionCn: string
  version: string
  iconUrl: string
  installCount: number
  tags: string[]
  updatedAt: string
  author: string
  /** The skill's folder in a partner. */
  folderName: string
  categoryCode: string
  recommended: boolean
  originType: string
  license: string
  sourceUrl: string
  sha256: string
  downloadUrl: string
}

export interface SkillListRequest {
  pageNo: number
  pageSize: number
  categoryCode?: string
  keyword?: string
  /** 1 for recommended ones only, 0 for the others. */
  recommended?: number
}

export interface SkillPage extends CloudPage<MarketSkillRow> {
  pageNo: number
  pageSize: number
  hasNextPage: boolean
}

/** What an installation needs, and checks the downloaded archive against. */
export interface SkillDownload {
  skillId: number
  version: string
  downloadUrl: string
  /** 64 hexadecimal digits. */
  sha256: string
  /** In bytes. */
  size: number
  issuedAt: string
}

export const skillList = get<SkillListRequest, SkillPage>('/api/skill-market/skills')
export const skillDownload = get<{ id: number; version?: string }, SkillDownload>(
  '/api/skill-market/skills/:id/download',
)
