import { type CloudPage, get, type NoRequest, post } from './endpoint'

export interface AppInfo {
  /** Empty for an app that the cloud doesn't know yet. */
  appCode: string
  name: string
  icon: string
  version: string
  versionDesc: string
  description: string
  introduction: string
  /** JSON text, or empty. */
  manifest: string
  /** Where the enciphered flow document can be read. */
  schemaPath: string
  /** JSON text of `StructuredRunParams`. */
  runParams: string
}

/** An app of the account, with the partners that may use it. */
export interface CloudAppRow {
  code: string
  name: string
  icon: string
  description: string
  version: string
  schemaPath: string
  manifest: string
  /** 0 the account's own, 1 from the store. */
  source: number
  expirationTime: string
  createTime: string
  updateTime: string
  relationWkpList: { wkpCode: string; wkpName: string }[]
}

export interface StoreAppSummary {
  appCode: string
  name: string
  icon?: string
  description?: string
  creater?: string
  downloadCount?: number
  createTime?: string
}

export interface StoreAppDetail {
  name: string
  icon?: string
  description?: string
  /** Markdown. */
  introduction?: string
  creater?: string
  appVersion?: string
  tags?: string[]
  updateTime?: string
}

export interface AppListRequest {
  pageNo: number
  pageSize: number
  search?: string
}

export interface StoreAppDownload {
  appCode: string
  userId?: string | number
  /** The installation's `storeDownloadSign`. */
  sign: string
}

export const appList = post<AppListRequest, CloudPage<CloudAppRow>>('/app/list')
export const appInfo = get<{ appCode: string }, AppInfo>('/app/info')
export const releaseApp = post<AppInfo, CloudAppRow>('/app/release')
export const deleteApp = get<{ appCode: string }, null>('/app/delete')

export const storeTagList = get<NoRequest, string[]>('/app/store/tag/list')
export const storeAppList = post<{ pageNo: number; pageSize: number; tag?: string }, CloudPage<StoreAppSummary>>(
  '/app/store/list',
)
export const storeAppInfo = get<{ appCode: string }, StoreAppDetail>('/app/store/info')
/** Makes a store app one of the account's apps. */
export const downloadStoreApp = get<StoreAppDownload, null>('/app/store/download')
