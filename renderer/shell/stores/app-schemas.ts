/*
 * Asks the main process to fetch, check, read and delete app flows, and builds two routes on these
 * calls: one brings many apps up to date, the other makes a single app ready. Both first normalize
 * the source, then ask which apps need an update, and download just those. Failed replies are
 * turned into result objects; a call that throws is not caught here.
 */
import type { AppSchemaRecord, AppSchemaSource } from '../../../common/apps/app-schema'
import type { CloudAppRow } from '../../../common/cloud/apps'
import { schemas } from '../../../common/ipc/channels/apps'
import { call } from '../bridge/call'
import { normalizeOptionalJson, normalizeOptionalText } from '../cloud/read-fields'

/** The flows of apps, as the main process keeps them on this machine. */
export const downloadAppSchema = (app: AppSchemaSource) =>
  call(schemas.download, { type: 'download', data: { ...app, manifest: normalizeOptionalJson(app.manifest) } })
/**
 * Sends manifests as they are, unlike the single download, so the caller normalizes them first.
 */
export const batchDownloadAppSchemas = (apps: AppSchemaSource[]) =>
  call(schemas['batch-download'], { type: 'batch-download', data: { apps } })
export const getLocalSchemaInfo = (appCode: string) => call(schemas.get, { type: 'get', data: { appCode } })
export const getLocalSchemaContent = (appCode: string) =>
  call(schemas['get-content'], { type: 'get-content', data: { appCode } })
export const checkAppsNeedingUpdate = (apps: AppSchemaSource[]) =>
  call(schemas['check-updates'], { type: 'check-updates', data: { apps } })
export const needsUpdate = (appCode: string, version: string) =>
  call(schemas['needs-update'], { type: 'needs-update', data: { appCode, version } })
export const deleteLocalSchema = (appCode: string) => call(schemas.delete, { type: 'delete', data: { appCode } })

/**
 * Success is true on each return of syncAppSchemas, even if downloads failed; look at `failed` and
 * `errors` for those.
 */
export interface SchemaSync {
  success: boolean
  downloaded: number
  failed: number
  errors: { appCode: string; error: string }[]
}

export interface SchemaState {
  success: boolean
  /** Whether it had to be fetched now. */
  downloaded: boolean
  /**
   * Absent for an app that is ready by its manifest alone.
   */
  localInfo?: AppSchemaRecord
  error?: string
}

/**
 * Either one will do as a source to fetch from.
 */
const hasContent = ({ schemaUrl, manifest }: AppSchemaSource) => Boolean(schemaUrl || manifest)

/** Fetches what is missing or out of date. */
export async function syncAppSchemas(apps: readonly CloudAppRow[]): Promise<SchemaSync> {
  const nothing: SchemaSync = { success: true, downloaded: 0, failed: 0, errors: [] }
  const candidates = apps
    .map(({ code, version, schemaPath, manifest }) =>
      normalizeSource({ appCode: code, version, schemaUrl: schemaPath, manifest }),
    )
    .filter(hasContent)
  if (candidates.length === 0) return nothing
  const check = await checkAppsNeedingUpdate(candidates)
  // The reply's entries, not the candidates, are what gets downloaded, so they are tested for
  // content again.
  const missing = check.success ? check.data.filter(hasContent) : []
  if (missing.length === 0) return nothing

  const download = await batchDownloadAppSchemas(missing)
  // When the batch fails as a whole, each app gets its error, so the counts below still add up.
  const results = download.success
    ? download.results
    : missing.map(({ appCode }) => ({ appCode, success: false, error: download.error }))
  const errors = results
    .filter(({ success }) => !success)
    .map(({ appCode, error }) => ({ appCode, error: error || '未知错误' }))
  // With three results and one error: downloaded 2, failed 1.
  return { success: true, downloaded: results.length - errors.length, failed: errors.length, errors }
}

/** Makes sure that the app's flow is here in its version. An app with a manifest alone has no flow, and is ready. */
export async function ensureAppSchema(app: AppSchemaSource): Promise<SchemaState> {
  if (!app.appCode || !app.version) return { success: false, downloaded: false, error: '缺少 appCode 或 version' }
  const source = normalizeSource(app)
  const check = await checkAppsNeedingUpdate([source])
  if (!check.success) return { success: false, downloaded: false, error: '检查 schema 更新失败' }

  // Being named in the reply means that the app needs an update.
  const downloaded = check.data.some(({ appCode }) => appCode === app.appCode)
  if (downloaded) {
    // Tested only now, because an app whose local copy is current needs no source.
    if (!hasContent(source)) return { success: false, downloaded: false, error: '缺少 schemaUrl 或 manifest' }
    const download = await downloadAppSchema(source)
    if (!download.success) return { success: false, downloaded: false, error: download.error || '下载 schema 失败' }
  }
  // Read after the download, so that the record describes the new copy.
  const local = await getLocalSchemaInfo(app.appCode)
  if (local.success) return { success: true, downloaded, localInfo: local.data }
  // Reached when no local record is found; with a schemaUrl as well, that is a failure.
  if (source.manifest && !source.schemaUrl) return { success: true, downloaded }
  return { success: false, downloaded, error: local.error || '未找到本地 schema' }
}

/** The app's flow itself, fetched first when it is missing. */
export async function ensureAndGetLocalSchemaContent(app: AppSchemaSource) {
  const { success, downloaded, error } = await ensureAppSchema(app)
  if (!success) return { success: false as const, downloaded, error: error ?? '' }
  // Here `success` is that of the read, which can fail although the app is ready, as with a
  // manifest alone. `downloaded` comes last and so overrides a field of that name in the reply.
  return { ...(await getLocalSchemaContent(app.appCode)), downloaded }
}

/**
 * Copies these four fields alone, so whatever else a caller's object carries is not sent on.
 */
const normalizeSource = ({ appCode, version, schemaUrl, manifest }: AppSchemaSource): AppSchemaSource => ({
  appCode,
  version,
  schemaUrl: normalizeOptionalText(schemaUrl),
  manifest: normalizeOptionalJson(manifest),
})
