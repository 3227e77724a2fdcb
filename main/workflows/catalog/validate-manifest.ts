/*
 * Checks a manifest of unknown shape and reports each problem as a readable message instead of
 * throwing at the first. Each part of the manifest has a generator that yields its errors, and
 * validateManifestV2 spreads them one after another into a single list. Lists go through
 * checkItems, which puts the path and index before whatever the check of one item reports.
 * Warnings are kept apart and don't make the manifest invalid.
 */
import { isRecord } from '../../../common/is-record'
import type { ManifestValidation } from '../../../common/workflows/app-manifest'
import { BINDING_MODES } from '../../../common/workflows/workflow-run'
import { fieldsOf, inputNamesOf, isFilledText, itemsOf, textsOf } from './manifest-fields'

type Fields = Record<string, unknown>
type Errors = Generator<string>

/** All that is wrong with a manifest, in the order of its members. */
export function validateManifestV2(app: { appCode: string }, manifest: unknown): ManifestValidation {
  // The checks below read members directly, so anything but a record has to stop here.
  if (!isRecord(manifest)) return { valid: false, errors: ['manifest is required'], warnings: [] }
  const errors = [
    ...checkDescription(manifest),
    ...checkInputs(manifest),
    ...checkMappings(manifest),
    ...checkOutputs(manifest),
  ]
  // A missing or blank appCode gives no warning; only a filled one that differs does.
  const namesAnotherApp = isFilledText(manifest.appCode) && manifest.appCode !== app.appCode
  const warnings = namesAnotherApp
    ? ['manifest.appCode differs from runtime appCode; runtime uses workspace appCode']
    : []
  return { valid: errors.length === 0, errors, warnings }
}

function* checkDescription(manifest: Fields): Errors {
  if (manifest.manifestVersion !== '2') yield 'manifestVersion must be "2"'
  for (const name of ['appName', 'summary']) if (!isFilledText(manifest[name])) yield `${name} is required`
  for (const name of ['whenToUse', 'whenNotToUse']) {
    if (textsOf(manifest[name]).length === 0) yield `${name} must contain at least one item`
  }
  const { triggerHints } = manifest
  if (!isRecord(triggerHints)) yield 'triggerHints is required'
  else if (textsOf(triggerHints.examples).length === 0) yield 'triggerHints.examples must contain at least one item'
}

function* checkInputs(manifest: Fields): Errors {
  const contract = manifest.inputContract
  // Yields the one message and ends this generator, because without a contract there is nothing
  // further to check. The other generators still run.
  if (!isRecord(contract)) return yield 'inputContract is required'
  const lists = ['required', 'optional']
  // A list that isn't an array is reported here once; checkItems then treats it as empty and adds
  // nothing.
  for (const list of lists) if (!Array.isArray(contract[list])) yield `inputContract.${list} must be an array`
  for (const list of lists) {
    yield* checkItems(`inputContract.${list}`, contract[list], requireTexts('name', 'type', 'description'))
  }
  const { supported, itemsParam } = fieldsOf(manifest.batch)
  // The batch rules apply only when supported is exactly true, so an itemsParam without it is left
  // unchecked.
  if (supported !== true) return
  if (!isFilledText(itemsParam)) yield 'batch.itemsParam is required when batch.supported is true'
  else if (!inputNamesOf(manifest).includes(itemsParam)) yield 'batch.itemsParam must reference an input parameter'
}

function* checkMappings(manifest: Fields): Errors {
  const { orchestration } = manifest
  if (!isRecord(orchestration)) return yield 'orchestration is required'
  if (!Array.isArray(orchestration.param_mapping)) return yield 'orchestration.param_mapping must be an array'
  // A mapping may feed a required or an optional input, so both kinds of names are allowed.
  const inputNames = new Set(inputNamesOf(manifest))
  yield* checkItems('orchestration.param_mapping', orchestration.param_mapping, function* (mapping) {
    if (!isFilledText(mapping.from)) yield 'from is required'
    // The second spelling counts only when the first is null or absent; a blank downstream_param
    // is still reported as missing.
    const param = mapping.downstream_param ?? mapping.downstreamParam
    if (!isFilledText(param)) yield 'downstream_param is required'
    else if (!inputNames.has(param)) yield 'downstream_param must reference an input parameter'
    // The mode may be left out, but once the key is present its value must be a known one, so even
    // null is an error.
    if ('mode' in mapping && !BINDING_MODES.some(mode => mode === mapping.mode)) {
      yield 'mode must be single, batch, or for_each'
    }
  })
}

function* checkOutputs({ resultContract }: Fields): Errors {
  if (!isRecord(resultContract)) return yield 'resultContract is required'
  const { outputs } = resultContract
  if (!Array.isArray(outputs)) yield 'resultContract.outputs must be an array'
  else if (outputs.length === 0) yield 'resultContract.outputs must contain at least one item'
  yield* checkItems('resultContract.outputs', outputs, requireTexts('name', 'type'))
}

/**
 * A message reads like "orchestration.param_mapping[0].from is required". Items that aren't
 * records are reported without running the check, which relies on getting a record.
 */
function* checkItems(path: string, list: unknown, check: (item: Fields) => Iterable<string>): Errors {
  for (const [index, item] of itemsOf(list).entries()) {
    if (!isRecord(item)) yield `${path}[${index}] must be an object`
    else for (const error of check(item)) yield `${path}[${index}].${error}`
  }
}

/**
 * Returns a check for checkItems, which takes a plain array as readily as a generator because it
 * only iterates.
 */
const requireTexts =
  (...names: string[]) =>
  (item: Fields): string[] =>
    names.filter(name => !isFilledText(item[name])).map(name => `${name} is required`)
