import type { AppInfo } from '../../../common/cloud/apps'
import { isRecord } from '../../../common/is-record'
import {
  buildRunConfig,
  isPasswordParam,
  normalizeRunParamsData,
  type StoredRunParams,
  type StructuredRunParams,
} from '../../../common/run-params'
import { getAppInfo } from '../../shell/cloud/apps'
import { downloadAppSchema, getLocalSchemaContent, needsUpdate } from '../../shell/stores/app-schemas'

export interface RunTemplate {
  /** Nothing when neither the cloud nor this machine knows the app's inputs. */
  template: StructuredRunParams | undefined
  /** Why the cloud could not be asked. The template is then the local one, which may be older. */
  cloudFailure?: unknown
}

/** Nothing for a text that is no JSON object. */
export function parseRunParams(json: string | null | undefined): StoredRunParams | undefined {
  try {
    const record: unknown = JSON.parse(json ?? '')
    return isRecord(record) ? record : undefined
  } catch {
    // The parser's message would quote the text, and that may hold a password.
    return undefined
  }
}

/** The inputs of an app with its author's values. Brings the local flow up to date on the way, and never fails. */
export async function loadRunTemplate(appCode: string): Promise<RunTemplate> {
  let app: AppInfo | undefined
  let cloudFailure: unknown
  try {
    const { code, result } = await getAppInfo(appCode)
    if (code === 'success') app = result ?? undefined
  } catch (failure) {
    cloudFailure = failure
  }
  if (app) await updateLocalSchema(appCode, app).catch(error => console.warn('更新本地 schema 失败:', error))
  const template = parseRunParams(app?.runParams) ?? (await readLocalTemplate(appCode).catch(() => undefined))
  return { template: template && (await withOwnPasswords(appCode, readTemplate(template))), cloudFailure }
}

/** Which files the user has picked is nothing that an app's author can say. */
function readTemplate(record: StoredRunParams): StructuredRunParams {
  const template = normalizeRunParamsData(record)
  return { ...template, globalParams: template.globalParams.map(({ isPicked: _, ...param }) => param) }
}

/** The author's passwords stand in the flow alone. */
async function withOwnPasswords(appCode: string, template: StructuredRunParams): Promise<StructuredRunParams> {
  if (!template.globalParams.some(isPasswordParam)) return template
  const own = normalizeRunParamsData((await readLocalTemplate(appCode).catch(() => undefined)) ?? {}).globalParams
  const globalParams = template.globalParams.map(param => {
    const source = isPasswordParam(param) && !param.defaultValue && own.find(({ id }) => id === param.id)
    return source ? { ...param, value: source.value, defaultValue: source.defaultValue } : param
  })
  return { ...template, globalParams }
}

async function updateLocalSchema(appCode: string, { version, schemaPath, manifest }: AppInfo) {
  if (!version || !(schemaPath || manifest)) return
  const check = await needsUpdate(appCode, version)
  if (check.success && check.needsUpdate) await downloadAppSchema({ appCode, version, schemaUrl: schemaPath, manifest })
}

async function readLocalTemplate(appCode: string): Promise<StoredRunParams | undefined> {
  const reply = await getLocalSchemaContent(appCode)
  const schema = reply.success ? parseRunParams(reply.content) : undefined
  if (!schema) return undefined
  const { globalParams, appInputConfigs } = schema
  return { runConfig: buildRunConfig(schema), globalParams, appInputConfigs }
}
