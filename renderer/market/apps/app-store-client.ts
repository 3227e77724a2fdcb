/*
 * The requests to the app store: its tags, its apps by tag, one app's details, and the acquisition
 * of an app.
 */
import { downloadStoreApp as download, storeAppInfo, storeAppList, storeTagList } from '../../../common/cloud/apps'
import { authStore } from '../../shell/account/auth-store'
import { installationSettings } from '../../shell/bridge/bridge'
import { ask } from '../../shell/cloud/http'

export const getStoreTagList = () => ask(storeTagList, {})
export const getStoreAppList = (query: { pageNo: number; pageSize: number; tag: string }) => ask(storeAppList, query)
export const getStoreAppInfo = (appCode: string) => ask(storeAppInfo, { appCode })

/**
 * Account and installation settings are read at each call, so a change of user counts from the
 * next download on. Without a signed-in user, userId is undefined.
 */
export const downloadStoreApp = (appCode: string) =>
  ask(download, {
    appCode,
    userId: authStore.state.currentUserInfo?.id,
    sign: installationSettings().storeDownloadSign,
  })
