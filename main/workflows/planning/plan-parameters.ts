import type { ManifestParameter } from '../../../common/apps/workspace-apps'
import type { WorkflowValues } from '../../../common/workflows/workflow-run'
import { isProvidedRunParamValue as hasValue } from '../../apps/bridge/run-preparation'
import { type AppCatalogEntry, inputsOf } from '../catalog/catalog-entry'
import { SPEAKS_OF_URLS } from '../catalog/urls-in-text'
import { ownMember } from '../runs/templates'

/** What is known of an app's inputs, and which of them the user has to be asked for. */
export interface StepParameters {
  runParams: WorkflowValues
  missing: ManifestParameter[]
}

export const findUrlInput = (entry: AppCatalogEntry): string | undefined =>
  inputsOf(entry).find(({ name, type, description }) => SPEAKS_OF_URLS.test(`${name} ${type} ${description}`))?.name

/** The input that takes many addresses in one run. */
export function findUrlBatchParam(entry: AppCatalogEntry): string | undefined {
  const { itemsParam, itemSchema = {} } = entry.batch
  if (!itemsParam) return undefined
  return findUrlInput(entry) || SPEAKS_OF_URLS.test(itemsParam + JSON.stringify(itemSchema)) ? itemsParam : undefined
}

/**
 * From answers and defaults. `goalUrls` are addresses of the goal that the step isn't given: no default may stand in
 * for them, or the app would report success on its example page.
 */
export function knownParameters(
  entry: AppCatalogEntry,
  answers: WorkflowValues,
  goalUrls: readonly string[] = [],
): StepParameters {
  const urlInput = goalUrls.length > 0 ? (findUrlInput(entry) ?? findUrlBatchParam(entry)) : undefined
  const known: [string, unknown][] = []
  const missing: ManifestParameter[] = []
  for (const input of inputsOf(entry)) {
    const { name } = input
    const answer = ownMember(answers, name) ?? ownMember(answers, `${entry.appCode}.${name}`)
    const isOtherPage = name === urlInput && !goalUrls.every(url => [input.default].flat().includes(url))
    const value = hasValue(answer) || isOtherPage ? answer : input.default
    if (hasValue(value)) known.push([name, value])
    else if (isOtherPage || entry.inputRequired.includes(input)) missing.push(input)
  }
  return { runParams: Object.fromEntries(known), missing }
}

/** Without the inputs that get their values elsewhere. */
export const withoutBound = (
  { runParams, missing }: StepParameters,
  ...bound: (string | undefined)[]
): StepParameters => ({
  runParams: Object.fromEntries(Object.entries(runParams).filter(([name]) => !bound.includes(name))),
  missing: missing.filter(({ name }) => !bound.includes(name)),
})
