import type { TaskSchema } from '../../../common/apps/task-document'
import type { AppInfo } from '../../../common/cloud/apps'
import { schemaDocuments } from '../../../common/ipc/channels/apps'
import { isRecord } from '../../../common/is-record'
import { withoutPasswords } from '../../../common/run-params'
import { call } from '../../shell/bridge/call'
import { getAppInfo, saveTaskService } from '../../shell/cloud/apps'
import { reloadPartners } from '../../shell/partner-creation/prepare-partner'
import { downloadAppSchema, ensureAndGetLocalSchemaContent } from '../../shell/stores/app-schemas'
import type { StoredTask } from './build-document'

/** A record with every field, from one that may lack some. */
export const completeAppInfo = (given: Partial<AppInfo>): AppInfo => ({
  appCode: given.appCode || '',
  name: given.name || '',
  icon: given.icon || '',
  version: given.version || '',
  versionDesc: given.versionDesc || '',
  description: given.description || '',
  introduction: given.introduction || '',
  manifest: given.manifest || '',
  schemaPath: given.schemaPath || '',
  runParams: given.runParams || '',
})

const sourceOf = ({ appCode, version, schemaPath, manifest }: AppInfo) => ({
  appCode,
  version,
  schemaUrl: schemaPath,
  manifest,
})

/** Fails unless both are there: saving writes both back whole, and would wipe out what wasn't read. */
export async function fetchApp(appCode: string): Promise<{ appInfo: AppInfo; document: StoredTask }> {
  const { code, msg, result } = await getAppInfo(appCode)
  if (code !== 'success' || !result) throw new Error(msg || '未找到应用信息')
  const appInfo = completeAppInfo({ ...result, appCode, version: result.version || '1.0.0' })
  const local = await ensureAndGetLocalSchemaContent(sourceOf(appInfo))
  if (!local.success || !local.content) throw new Error((!local.success && local.error) || '未找到应用 schema')
  return { appInfo, document: parseDocument(local.content) }
}

export function parseDocument(text: string): StoredTask {
  try {
    const document: unknown = JSON.parse(text)
    if (isRecord(document)) return document
  } catch {
    // The parser's own words quote the text, which may hold passwords.
  }
  throw new Error('应用的流程文件已损坏')
}

/** Answers the app's record as it is to be released. */
export async function uploadDocument(document: TaskSchema, appInfo: AppInfo): Promise<AppInfo> {
  const { success, downloadUrl, error } = JSON.parse(await call(schemaDocuments.save, JSON.stringify(document)))
  if (success !== true) throw new Error(error || '上传 schema 失败')
  const { name, version, runConfig, globalParams } = document
  const runParams = JSON.stringify({ runConfig, globalParams: withoutPasswords(globalParams) })
  return { ...appInfo, name, version, schemaPath: downloadUrl, runParams }
}

/** The next run has the new flow, also under an unchanged version. */
export async function releaseApp(appInfo: AppInfo) {
  await saveTaskService(appInfo)
  if (appInfo.appCode) {
    // The app is saved whatever happens here. A flow that didn't arrive is fetched before it is next used.
    const download = await downloadAppSchema(sourceOf(appInfo)).catch(error => ({ success: false, error }))
    if (!download.success) console.error('Download saved schema error:', download.error)
  }
  reloadPartners().catch(error => console.error('Reload partners error:', error))
}
