import { withTypesOf } from '../../../common/apps/flow-steps'
import { OptionType } from '../../../common/apps/task-document'
import { isRecord } from '../../../common/is-record'
import { isOwnValue } from '../../../common/run-params'
import { textOrNull } from '../../store/stored-values'
import { fillByName } from './fill-by-name'
import { type RunParams, recordOf, recordsOf, rewriteBusinessSavePathParam } from './run-artifacts'

type Fields = Record<string, unknown>

/** Writes the values of a run into the nodes of its flow, and gives the run's variables. */
export function bindRunValues(document: Fields, runParams: RunParams, outputDir: string | undefined): unknown[] {
  const globalParams = Array.isArray(runParams.globalParams)
    ? withPresentDefaults(document, runParams.globalParams)
    : ownVariables(document, runParams, outputDir)
  const bound = recordsOf(globalParams).filter(({ binding }) => recordOf(binding).source === 'node')
  for (const { binding, value, defaultValue, inputConfig } of bound) {
    // The cloud's copy of the variables lacks the author's passwords. The flow has them.
    if (recordOf(inputConfig).controlType === 'password' && (value ?? '') === '' && !defaultValue) continue
    applyNodeInputValue(document, recordOf(binding), value ?? defaultValue ?? '')
  }
  for (const input of bound.length === 0 ? recordsOf(runParams.inputParameters) : []) {
    applyNodeInputValue(document, { ...input, nodeUid: input.uid, field: fieldOfOlderInput(input) }, input.value)
  }
  return globalParams
}

/** What was stored before the app was edited, as by a schedule, repeats defaults that may have changed. */
function withPresentDefaults(document: Fields, stored: unknown[]): unknown[] {
  const own = recordsOf(document.globalParams)
  return stored.map(param => {
    const { id, ...fields } = recordOf(param)
    const present = isOwnValue(fields) ? undefined : own.find(other => names(id, other.id))
    return present ? { ...recordOf(param), value: present.value, defaultValue: present.defaultValue } : param
  })
}

/** Values come by name alone when the cloud was away and gave no template. The flow knows the same variables. */
function ownVariables(document: Fields, values: RunParams, outputDir: string | undefined): unknown[] {
  const own = recordsOf(document.globalParams)
  if (!own.some(({ name }) => Object.hasOwn(values, textOrNull(name) ?? ''))) return []
  const globalParams = fillByName(own, values)
  if (outputDir) rewriteBusinessSavePathParam({ globalParams }, outputDir)
  return globalParams
}

function fieldOfOlderInput({ type, name }: Fields): string {
  if (type === 'int') return 'exitCount'
  if (String(name).startsWith('urlList_')) return 'links'
  return String(name).startsWith('loopText_') ? 'textList' : 'value'
}

function applyNodeInputValue(document: Fields, { nodeUid, nodeId, nodeName, field }: Fields, value: unknown): void {
  // Numbers go stale when a flow is edited, so they count only when nothing has the uid.
  const inputs = recordsOf(document.inputParameters)
  const input =
    inputs.find(({ uid }) => names(nodeUid, uid)) ??
    inputs.find(other => names(nodeId, other.nodeId) || names(nodeName, other.name))
  if (input) Object.assign(input, { value, exampleValue: value })

  const nodes = recordsOf(document.graph)
  const node =
    nodes.find(({ uid }) => names(nodeUid, uid)) ??
    nodes.find(({ id, index }) => names(nodeId, id) || names(nodeId, index))
  const parameters = node?.parameters
  // A branch has a `value` too, but that is its test and no input.
  if (!isRecord(parameters) || node?.option === OptionType.CONDITION_BRANCH) return
  // Held against the flow itself: a caller can send any `defaultValue` along.
  const isGiven = asText(value) !== asText(parameters[String(field)])
  if (isGiven && field !== 'exitCount') parameters.isInputGiven = true
  if (field === 'links') Object.assign(parameters, { links: value, url: 'about:blank' })
  if (field === 'value' || field === 'textList') parameters[field] = value
  if (field === 'exitCount') parameters.exitCount = Number.parseInt(String(value), 10) || 0
}

const asText = (text: unknown): string => withTypesOf({ text: '' }, { text }).text

const names = (given: unknown, own: unknown): boolean => (given ?? '') !== '' && given === own
