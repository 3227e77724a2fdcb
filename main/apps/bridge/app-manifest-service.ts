/*
 * Turns the manifest text that the cache holds for an app into a record with one layout. The
 * service answers with a success flag and a message when the code is blank, nothing is stored or
 * the text cannot be read as an object, so callers get a result rather than an exception from bad
 * JSON. The normalizing function also works alone on a parsed manifest. It only fills gaps: a
 * non-empty entry in the present form wins over its older counterpart, and the older members stay
 * in the result.
 */
import type { AppManifestRecord, ManifestParameter } from '../../../common/apps/workspace-apps'
import { isRecord } from '../../../common/is-record'
import { textOrNull } from '../../store/stored-values'
import type { WorkspaceCacheRepository } from '../workspaces/workspace-cache-repository'

type Manifest = Record<string, unknown>

/** What an app says of itself, brought into the one form that agents and planners read. */
export class AppManifestService {
  constructor(private readonly cache: Pick<WorkspaceCacheRepository, 'getAppManifest'>) {}

  getAppManifest(appCode: string): { success: true; data: AppManifestRecord } | { success: false; error: string } {
    const code = appCode.trim()
    if (!code) return { success: false, error: '缺少 appCode' }
    const stored = this.cache.getAppManifest(code)
    if (!stored) return { success: false, error: '未找到该应用的 manifest 缓存信息' }
    try {
      const manifest: unknown = JSON.parse(stored.manifest)
      if (!isRecord(manifest)) return { success: false, error: 'manifest 内容必须是 JSON 对象' }
      // The version comes from the stored row, not from the manifest text, and is an empty string
      // when the row has none.
      const record = { appCode: code, appVersion: stored.version ?? '', manifest: normalizeManifestDocument(manifest) }
      return { success: true, data: record }
    } catch (error) {
      return { success: false, error: error instanceof Error ? error.message : '解析 manifest 失败' }
    }
  }
}

/** Older manifests say under `routing` when to use the app, and keep all inputs in one list. */
export function normalizeManifestDocument(manifest: Manifest): Manifest {
  const routing = isRecord(manifest.routing) ? manifest.routing : {}
  const useWhen = textOrNull(routing.select_when)
  // A `skip_when` that is a single string rather than a list yields nothing here, while
  // `select_when` has to be a text.
  const skipWhen = listOf(routing.skip_when).filter(item => textOrNull(item) !== null)
  const { inputContract } = manifest
  return {
    ...manifest,
    ...(useWhen && listOf(manifest.whenToUse).length === 0 && { whenToUse: [useWhen] }),
    ...(skipWhen.length > 0 && listOf(manifest.whenNotToUse).length === 0 && { whenNotToUse: skipWhen }),
    ...(isRecord(inputContract) && { inputContract: partInputs(inputContract) }),
  }
}

function partInputs(contract: Manifest): Manifest {
  const inputs = listOf(contract.params).filter(isRecord)
  // Returned untouched, so that a contract without usable `params` does not gain empty lists.
  if (inputs.length === 0) return contract
  const [required, optional] = [listOf(contract.required), listOf(contract.optional)]
  // Only a literal `true` makes an input required: `required: 'yes'` lands among the optional
  // ones. Names are checked after normalizing, which turns a blank or missing name into an empty
  // string.
  const select = (isRequired: boolean) =>
    inputs
      .filter(input => (input.required === true) === isRequired)
      .map(normalizeManifestParam)
      .filter(({ name }) => name)
  return {
    ...contract,
    required: required.length > 0 ? required : select(true),
    optional: optional.length > 0 ? optional : select(false),
  }
}

function normalizeManifestParam(input: Manifest): ManifestParameter {
  const texts = (['source', 'note', 'jsonPath'] as const).map(key => [key, textOrNull(input[key])] as const)
  const lists = (['examples', 'aliases'] as const).map(key => [key, listOf(input[key])] as const)
  // Members without a usable value are left out instead of being set to null. `default` is tested
  // by presence, because null, false and 0 are meaningful defaults.
  return {
    name: textOrNull(input.name) ?? '',
    type: textOrNull(input.type) ?? 'string',
    description: textOrNull(input.description) ?? '',
    ...(typeof input.required === 'boolean' && { required: input.required }),
    ...('default' in input && { default: input.default }),
    ...Object.fromEntries(texts.filter(([, text]) => text !== null)),
    ...(isRecord(input.schema) && { schema: input.schema }),
    ...Object.fromEntries(lists.filter(([, list]) => list.length > 0)),
  }
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
