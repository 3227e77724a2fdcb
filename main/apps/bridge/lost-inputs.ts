import { isDeepStrictEqual } from 'node:util'
import type { AppManifestRecord } from '../../../common/apps/workspace-apps'
import { isRecord } from '../../../common/is-record'
import { textOrNull } from '../../store/stored-values'
import { recordOf, recordsOf } from '../executor/run-artifacts'
import { isProvidedRunParamValue } from './run-preparation'

/**
 * Fails for a value that the manifest promises to take but the flow, edited since, has no variable for: the app would
 * run with its own value and report success. Other names are no mistake, since the items of a workflow's list bring
 * their fields along. A value that only repeats the manifest's default asks for nothing.
 */
export async function refuseLostInputs(
  manifest: AppManifestRecord['manifest'],
  given: unknown,
  normalized: string,
  readFlow: () => Promise<unknown>,
): Promise<void> {
  if (!isRecord(given)) return
  const { required, optional } = recordOf(manifest.inputContract)
  const promised = [...recordsOf(required), ...recordsOf(optional)].flatMap(input => {
    const name = textOrNull(input.name) ?? ''
    const value = Object.hasOwn(given, name) ? given[name] : undefined
    return isProvidedRunParamValue(value) && !isDeepStrictEqual(value, input.default) ? name : []
  })
  const arrived = recordOf(JSON.parse(normalized))
  // Without a template from the cloud they still go by name, and meet the variables only in the flow itself.
  const target = promised.some(name => Object.hasOwn(arrived, name)) ? await readFlow() : arrived
  // A flow that can't be read fails the run in words of its own.
  if (!isRecord(target)) return
  const variables = new Set(recordsOf(target.globalParams).map(({ name }) => textOrNull(name)))
  const lost = promised.filter(name => !variables.has(name))
  if (lost.length === 0) return
  throw new Error(
    `应用的流程里已经没有参数${lost.map(name => `“${name}”`).join('、')}，传入的值不会起作用。请不带它运行，或在流程编辑器里更新应用清单并重新保存应用。`,
  )
}
