/*
 * Answers requests about an account's own collection of apps and about the store that everybody
 * sees. The collection is read and changed through `Apps`, while the store's pages come straight
 * from the fixed list, with the download counts added. Taking an app from the store joins the two:
 * it enters the collection and may raise the count.
 */
import { z } from 'zod'
import {
  appInfo,
  appList,
  deleteApp,
  downloadStoreApp,
  releaseApp,
  type StoreAppSummary,
  storeAppInfo,
  storeAppList,
  storeTagList,
} from '../../../common/cloud/apps'
import type { Apps } from '../records/apps'
import { Refusal } from '../refusal'
import { code, noFields, pageFields, pageOf, type Route, route } from '../route'
import type { StoreApp } from '../seeds/apps'
import type { Downloads } from '../store'

/**
 * A missing text becomes an empty one, so the stored app has all its fields.
 */
const text = z.string().default('')

/**
 * A missing or blank `appCode` becomes empty, which `release` takes as a new app. Name, version
 * and schema path must hold more than spaces.
 */
const Info = z.object({
  appCode: z.string().trim().default(''),
  name: z.string().trim().min(1),
  icon: text,
  version: z.string().trim().min(1),
  versionDesc: text,
  description: text,
  introduction: text,
  manifest: text,
  schemaPath: z.string().trim().min(1),
  runParams: text,
})

export const appRoutes = (apps: Apps, storeApps: readonly StoreApp[], downloads: Downloads): Route[] => [
  route(appList, z.object({ ...pageFields, search: z.string().optional() }), ({ pageNo, pageSize, search }, account) =>
    pageOf(apps.list(account, search), pageNo, pageSize),
  ),
  route(appInfo, z.object({ appCode: code }), ({ appCode }, account) => apps.info(account, appCode)),
  route(releaseApp, Info, (info, account) => apps.release(account, info)),
  route(deleteApp, z.object({ appCode: code }), ({ appCode }, account) => {
    apps.delete(account, appCode)
    return null
  }),

  route(storeTagList, noFields, () => [...new Set(storeApps.flatMap(({ tags }) => tags))]),
  route(storeAppList, z.object({ ...pageFields, tag: z.string().optional() }), ({ pageNo, pageSize, tag }) => {
    // Filtered before paging, so the total counts the apps with the tag. No tag or an empty one
    // lets all through.
    const rows = storeApps
      .filter(({ tags }) => !tag || tags.includes(tag))
      .map(
        ({ info, creater, createTime }): StoreAppSummary => ({
          appCode: info.appCode,
          name: info.name,
          icon: info.icon,
          description: info.description,
          creater,
          downloadCount: downloads.count('app', info.appCode),
          createTime,
        }),
      )
    return pageOf(rows, pageNo, pageSize)
  }),
  route(storeAppInfo, z.object({ appCode: code }), ({ appCode }) => {
    const app = storeApps.find(({ info }) => info.appCode === appCode)
    if (!app) throw new Refusal('应用商店中没有这个应用。')
    const { info, creater, createTime, tags } = app
    const { name, icon, description, introduction, version } = info
    return { name, icon, description, introduction, creater, appVersion: version, tags, updateTime: createTime }
  }),
  route(
    downloadStoreApp,
    z.object({ appCode: code, userId: z.string().optional(), sign: z.string().min(1) }),
    ({ appCode }, account) => {
      // `acquire` is true only if the account lacked the app, so a repeated request does not count
      // as another download.
      if (apps.acquire(account, appCode)) downloads.add('app', appCode)
      return null
    },
  ),
]
