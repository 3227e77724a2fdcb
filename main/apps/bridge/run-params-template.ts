/*
 * Turns the parameters a caller gives, as an object or as text, into the JSON text for a run. They
 * are parsed first, then the app's template is fetched from the cloud, and the shape of the given
 * values decides how the two are merged. A failed fetch doesn't stop the run: the given values
 * then go on without a template.
 */
import type { AppRunParams } from '../../../common/apps/app-runs'
import { appInfo } from '../../../common/cloud/apps'
import { placeRequest } from '../../../common/cloud/endpoint'
import { isRecord } from '../../../common/is-record'
import { normalizeBrowserEngine } from '../../../common/run-params'
import type { HttpRequestClient } from '../../cloud/cloud-http-client'
import { fillByName } from '../executor/fill-by-name'

type Params = Record<string, unknown>
export type TemplateSource = Pick<HttpRequestClient, 'request'>

/**
 * Undefined and blank text count as an empty object. Malformed JSON throws the parser's own error,
 * other values that are no record the one below.
 */
export function parseRunParamsObject(runParams: AppRunParams | undefined): Params {
  const parsed: unknown = typeof runParams === 'string' ? JSON.parse(runParams.trim() || '{}') : (runParams ?? {})
  if (!isRecord(parsed)) throw new Error('runParams 必须是 JSON 对象')
  return parsed
}

/** Only the user's own forms tell which files he has picked, and those don't come this way. */
const dropPicks = (key: string, value: unknown): unknown => (key === 'isPicked' ? undefined : value)

/** The caller's values inside the app's own parameters from the cloud, as JSON text. Unreadable text stays as it is. */
export async function normalizeRunParams(
  cloud: TemplateSource,
  appCode: string,
  runParams: AppRunParams | undefined,
): Promise<string> {
  // Nothing given means an empty object and no request to the cloud.
  if (typeof runParams === 'string' && !runParams.trim()) return '{}'
  let given: Params
  try {
    given = parseRunParamsObject(runParams)
  } catch (error) {
    if (typeof runParams === 'string') return runParams.trim()
    throw error
  }
  const template = await getAppRunParamsTemplate(cloud, appCode)
  // A list of variables or a run config marks the full document form. Something like {"city": "x"}
  // is flat, and its names are matched to the template's variables.
  if (Array.isArray(given.globalParams) || isRecord(given.runConfig)) {
    return JSON.stringify(mergeStructuredRunParamsIntoTemplate(template ?? {}, given), dropPicks)
  }
  // Without a template, the task file fills the values into the variables of the flow itself.
  return JSON.stringify(template ? mergeFlatRunParamsIntoTemplate(template, given) : given, dropPicks)
}

async function getAppRunParamsTemplate(cloud: TemplateSource, appCode: string): Promise<Params | undefined> {
  try {
    const { result } = await cloud.request(placeRequest(appInfo, { appCode }))
    // Without text to parse this is false, which the next line turns into undefined, just as the
    // catch does for broken JSON.
    const template: unknown = isRecord(result) && typeof result.runParams === 'string' && JSON.parse(result.runParams)
    return isRecord(template) ? template : undefined
  } catch {
    return undefined
  }
}

/**
 * Given keys win over the template's. The variables are replaced as a whole list, not one by one,
 * and a given value that is no list leaves the template's in place.
 */
function mergeStructuredRunParamsIntoTemplate(template: Params, given: Params): Params {
  return {
    ...template,
    ...given,
    runConfig: mergeRunConfigs(template, given),
    globalParams: Array.isArray(given.globalParams) ? given.globalParams : template.globalParams,
  }
}

function mergeFlatRunParamsIntoTemplate(template: Params, values: Params): Params {
  return {
    ...template,
    runConfig: mergeRunConfigs(template),
    ...(Array.isArray(template.globalParams) && { globalParams: fillByName(template.globalParams, values) }),
  }
}

/**
 * Later documents win key by key: {a: 1, b: 1} and then {b: 2} give {a: 1, b: 2}. The engine is
 * normalized after the merge, so it is set even when no document names one.
 */
function mergeRunConfigs(...documents: Params[]): Params {
  const merged: Params = Object.assign({}, ...documents.map(({ runConfig }) => runConfig).filter(isRecord))
  return { ...merged, browserEngine: normalizeBrowserEngine(merged.browserEngine) }
}
