/*
 * Compares the parameters given for an app with the inputs its manifest declares, and reports
 * whether the run can start or what to ask the user. Inputs are brought into one form first, then
 * the names with a usable value are collected, and what is required but not covered becomes the
 * missing list. That list drives the readiness, the reason and the questions. Nothing is run or
 * changed here.
 */
import type { AppInputParameter, AppRunParams, AppRunPreparation } from '../../../common/apps/app-runs'
import type { AppManifestDetail } from '../../../common/apps/workspace-apps'
import { isRecord } from '../../../common/is-record'
import { textOrNull } from '../../store/stored-values'
import { parseRunParamsObject } from './run-params-template'

const SPEAKS_OF_ADDRESSES = /url|link|链接|网址/i

/** Holds the given values against the inputs that the app's manifest requires. */
export function prepareAppRun(app: AppManifestDetail, runParams: AppRunParams | undefined): AppRunPreparation {
  const { wkpCode, wkpName, appCode, appName, appVersion, manifest } = app
  const contract = isRecord(manifest.inputContract) ? manifest.inputContract : {}
  const requiredParams = normalizeInputParameters(contract.required)
  // Only top-level names count, and text that is no JSON object throws here instead of being
  // reported as missing.
  const providedParams = Object.entries(parseRunParamsObject(runParams))
    .filter(([, value]) => isProvidedRunParamValue(value))
    .map(([name]) => name)
  const items = readBatchItemsParam(manifest.batch)
  // A required input is covered by its own name or by the app's list parameter, if that was given
  // and fits the input.
  const missing = requiredParams.filter(
    input =>
      !providedParams.includes(input.name) &&
      !(items && providedParams.includes(items) && batchItemsParamSatisfiesInput(items, input)),
  )
  const ready = missing.length === 0
  return {
    ready,
    nextAction: ready ? 'run_app' : 'ask_user',
    reason: ready ? '参数完整，可以执行当前业务 APP' : `缺少必填参数：${missing.map(({ name }) => name).join('、')}`,
    wkpCode,
    wkpName,
    appCode,
    appName,
    appVersion,
    manifestSummary: [manifest.summary, manifest.description].find(text => typeof text === 'string') ?? null,
    requiredParams,
    optionalParams: normalizeInputParameters(contract.optional),
    missingRequiredParams: missing,
    providedParams,
    example: contract.example ?? null,
    suggestedQuestions: missing.map(
      ({ name, description }) => `请提供参数“${name}”${description && `，${description}`}`,
    ),
  }
}

/**
 * Entries that are no record or have no name are dropped without an error, so they can't be
 * reported as missing. A missing type becomes "string", a missing description an empty text.
 */
function normalizeInputParameters(inputs: unknown): AppInputParameter[] {
  return (Array.isArray(inputs) ? inputs : []).filter(isRecord).flatMap(input => {
    const name = textOrNull(input.name)
    const type = textOrNull(input.type) ?? 'string'
    return name ? { name, type, description: textOrNull(input.description) ?? '' } : []
  })
}

/**
 * False and 0 are real values and count. Blank text, NaN, infinities, [] and {} don't.
 */
export function isProvidedRunParamValue(value: unknown): boolean {
  if (value === null || value === undefined) return false
  if (typeof value === 'string') return value.trim() !== ''
  if (typeof value === 'number') return Number.isFinite(value)
  return typeof value !== 'object' || Object.keys(value).length > 0
}

/** The input that takes a whole list in one run, if the app has one. */
const readBatchItemsParam = (batch: unknown): string | null =>
  isRecord(batch) && batch.supported === true ? textOrNull(batch.itemsParam) : null

/** "urls" stands in for a required "url". */
function batchItemsParamSatisfiesInput(items: string, { name, type, description }: AppInputParameter): boolean {
  // Drops one final "s" on both sides, so "URLs" and "url" both become "url", and a name like
  // "class" still equals itself.
  const singular = (text: string) => text.toLowerCase().replace(/s$/, '')
  if (singular(items) === singular(name)) return true
  // Otherwise both sides must mention addresses: "links" covers an input "page" of type "url", but
  // not one that mentions no address at all.
  return SPEAKS_OF_ADDRESSES.test(items) && SPEAKS_OF_ADDRESSES.test(`${name} ${type} ${description}`)
}
