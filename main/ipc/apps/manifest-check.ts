/*
 * Checks manifest text typed by an author and answers with one result shape, whether the text is
 * good or not. Text that doesn't parse, or parses to something other than an object, is refused at
 * once. Anything else goes through the validator, and the catalog's own field readers then report
 * inputs, outputs, batch and mappings. Warnings about members without effect are added to the
 * validator's and leave `valid` alone.
 */
import { errorText } from '../../../common/error-text'
import { manifests } from '../../../common/ipc/channels/apps'
import { isRecord } from '../../../common/is-record'
import type { ManifestV2CheckResult } from '../../../common/workflows/app-manifest'
import { handleFamily } from '../../desktop/handle-family'
import { textOrNull } from '../../store/stored-values'
import {
  fieldsOf,
  inputNamesOf,
  mappingsOf,
  namesOf,
  outputsOf,
  readBatch,
  readMapping,
} from '../../workflows/catalog/manifest-fields'
import { validateManifestV2 } from '../../workflows/catalog/validate-manifest'
import { logFailure } from '../outcome'

/**
 * Fills `file` in accepted and refused results alike, since the text arrives as a string without a
 * path.
 */
const FILE = '测试页输入'

/** Members of a mapping that authors write and that nothing reads, with their other spellings. */
const IGNORED_MEMBERS: readonly [names: string[], warning: string][] = [
  [
    ['target_app', 'targetApp'],
    'target_app is ignored by current runtime; put from_app on the downstream APP manifest',
  ],
  [['target_param', 'targetParam'], 'target_param is ignored by current runtime; use downstream_param'],
  [['expression'], 'expression is not evaluated by current workflow planner'],
  [['condition'], 'condition is not evaluated by current workflow planner'],
  [['when'], 'when is not evaluated by current workflow planner'],
]

export function registerManifestCheckIpc(): void {
  handleFamily(manifests, {
    validate: (_context, check) => {
      try {
        // A missing text becomes an empty one, which the parser refuses, so the page gets a parse
        // error in the usual result.
        return checkManifestV2Text(check?.manifestText ?? '', check?.appCode)
      } catch (error) {
        // Parse errors are answered inside the check. This covers whatever else throws, and keeps
        // the reply in the same shape.
        return invalidResult(logFailure(manifests.validate, error, 'APP manifest 校验失败'))
      }
    },
  })
}

/** Tells an author what is wrong with a manifest, and what the program makes of it. */
export function checkManifestV2Text(text: string, appCode?: string): ManifestV2CheckResult {
  let manifest: unknown
  try {
    manifest = JSON.parse(text)
  } catch (error) {
    return invalidResult(`JSON parse error${locationOf(errorText(error), text)}: ${errorText(error)}`)
  }
  if (!isRecord(manifest)) return invalidResult('manifest must contain a JSON object')

  // The caller's code goes before the manifest's own, so the validator can warn when the two
  // differ, as with ` A1 ` against `A2`.
  const app = { appCode: textOrNull(appCode) ?? textOrNull(manifest.appCode) ?? '' }
  const { valid, errors, warnings } = validateManifestV2(app, manifest)
  // `capability` below looks at `supported` before `valid`, so it relies on this reader to take
  // the validity into account.
  const { supported, itemsParam, maxItems } = readBatch(manifest, valid)
  const { required, optional } = fieldsOf(manifest.inputContract)
  return {
    file: FILE,
    appCode: typeof manifest.appCode === 'string' ? manifest.appCode : null,
    appName: typeof manifest.appName === 'string' ? manifest.appName : null,
    valid,
    runtimeCallable: valid,
    capability: supported ? 'app_tool_batch' : valid ? 'app_tool' : 'invalid',
    errors,
    warnings: [...warnings, ...runtimeWarnings(manifest)],
    inputs: { required: namesOf(required), optional: namesOf(optional) },
    outputs: namesOf(outputsOf(manifest)),
    batch: { supported, itemsParam, maxItems: supported ? maxItems : null },
    mappings: mappingsOf(manifest).map(readMapping),
  }
}

function runtimeWarnings(manifest: object): string[] {
  const inputNames = new Set(inputNamesOf(manifest))
  return mappingsOf(manifest).flatMap((mapping, index) => {
    const { downstreamParam } = readMapping(mapping)
    // `in` finds a member even when its value is null. Two spellings of one member in the same
    // mapping still give a single warning.
    const warnings = IGNORED_MEMBERS.filter(([names]) => names.some(name => name in fieldsOf(mapping))).map(
      ([, text]) => text,
    )
    // A mapping that names no parameter is passed over here; only a name that isn't among the
    // inputs is warned of.
    if (downstreamParam && !inputNames.has(downstreamParam)) {
      warnings.push('downstream_param does not match a declared input parameter')
    }
    return warnings.map(warning => `orchestration.param_mapping[${index}].${warning}`)
  })
}

/** The parser names line and column, or an offset, or nothing. */
function locationOf(message: string, text: string): string {
  const [, line, column] = /line (\d+),? column (\d+)/i.exec(message) ?? []
  if (line) return ` at line ${line}, column ${column}`
  const offset = /position (\d+)/i.exec(message)?.[1]
  if (!offset) return ''
  const lines = text.slice(0, Number(offset)).split('\n')
  return ` at line ${lines.length}, column ${(lines.at(-1)?.length ?? 0) + 1}`
}

/**
 * Each field is present, with empty lists and nulls, so a reader of the result needs no special
 * case for a refusal.
 */
const invalidResult = (error: string): ManifestV2CheckResult => ({
  file: FILE,
  appCode: null,
  appName: null,
  valid: false,
  runtimeCallable: false,
  capability: 'invalid',
  errors: [error],
  warnings: [],
  inputs: { required: [], optional: [] },
  outputs: [],
  batch: { supported: false, itemsParam: null, maxItems: null },
  mappings: [],
})
