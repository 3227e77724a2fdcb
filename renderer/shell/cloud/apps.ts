import {
  type AppInfo,
  type AppListRequest,
  appInfo,
  appList,
  type CloudAppRow,
  deleteApp as deletion,
  releaseApp,
} from '../../../common/cloud/apps'
import {
  type AppMove,
  addAppToWorkspace as binding,
  batchAddAppToWorkspace as bindings,
  moveWorkspaceApp as move,
} from '../../../common/cloud/partners'
import { ask } from './http'
import { normalizeOptionalText, readRows } from './read-fields'
import { readWholeList } from './whole-list'

export const getAppList = (query: AppListRequest) => ask(appList, query)
export const getAppInfo = (appCode: string) => ask(appInfo, { appCode })
export const deleteApp = (appCode: string) => ask(deletion, { appCode })

/** A record without a code makes a new app. */
export const saveTaskService = (app: AppInfo) => ask(releaseApp, app, { efficient: true })

/** The apps in a reply's list. */
export const readAppRows = (rows: readonly CloudAppRow[] | null | undefined): CloudAppRow[] =>
  readRows(rows, 'code').map(app => ({
    ...app,
    name: normalizeOptionalText(app.name) ?? app.code,
    relationWkpList: readRows(app.relationWkpList, 'wkpCode'),
  }))

/** Every app of the account. */
export const getAllAppList = async (search?: string) =>
  readAppRows(await readWholeList(page => getAppList({ ...page, search }), '获取应用列表失败'))

export const addAppToWorkspace = (appCode: string, wkpCode: string) =>
  ask(binding, { appCode, wkpCode }, { efficient: true })

/** Store apps that the account lacks become its own first. */
export const batchAddAppToWorkspace = (wkpCode: string, appCodeList: string[]) =>
  ask(bindings, { wkpCode, appCodeList })

/** Without a target the app only leaves its partner. */
export const moveWorkspaceApp = (change: AppMove) => ask(move, change, { efficient: true })
