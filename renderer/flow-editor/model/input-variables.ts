/*
 * Keeps a task's variables and the fillable fields of its flow in step, in both directions. One
 * way, the nodes are read and each fillable field yields a variable that takes its value from the
 * node; the other way, the variables are read and the answer is which node parameters have to
 * change. Both directions pair a variable with its node by the node's `uid`, so a new slot or
 * title costs no name or setting. The given nodes and variables are left untouched; callers apply
 * the results.
 */
import { readStep } from '../../../common/apps/flow-steps'
import {
  type CompatibilityInputParameter,
  LoopType,
  OptionType,
  type TaskFlowNode,
} from '../../../common/apps/task-document'
import { normalizeTaskFlowGraph } from '../../../common/apps/task-graph'
import {
  buildDefaultTaskInputConfig,
  type GlobalParam,
  type GlobalParamBinding,
  serializeGlobalParamValue,
} from '../../../common/run-params'
import { freeName, isLive } from './node-rules'

type BoundField = GlobalParamBinding['field']
type BoundParam = GlobalParam & { binding: GlobalParamBinding }

/** Runs tell the variables of older documents by these beginnings of their names. */
const FIELDS: Record<BoundField, { prefix: string; desc: string }> = {
  links: { prefix: 'urlList_', desc: '网址，多行换行分开' },
  value: { prefix: 'inputText_', desc: '要输入的文本' },
  textList: { prefix: 'loopText_', desc: '要输入的文本/网址,多行以\\n分开' },
  exitCount: { prefix: 'loopTimes_', desc: '循环次数' },
}

/**
 * Goes by the binding, not by the name: a declared variable may be called 'inputText_0' and still
 * isn't bound.
 */
export const isNodeBound = (param: GlobalParam): param is BoundParam => param.binding?.source === 'node'

/** The field of a node that whoever starts the app may fill. */
function bindableFieldOf({ option, parameters: { useLoop, loopType } }: TaskFlowNode): BoundField | undefined {
  if (option === OptionType.OPEN_PAGE && !useLoop) return 'links'
  if (option === OptionType.INPUT_TEXT && !useLoop) return 'value'
  if (option !== OptionType.LOOP) return undefined
  if (loopType === LoopType.TEXT_LIST || loopType === LoopType.URL_LIST) return 'textList'
  return loopType === LoopType.SINGLE_ELEMENT ? 'exitCount' : undefined
}

/**
 * A missing field reads as 0 for `exitCount` and as empty text for the others. A value that is
 * neither text nor number is left to `readStep`.
 */
function rawValueOf(node: TaskFlowNode, field: BoundField): string | number {
  const value = node.parameters[field] ?? (field === 'exitCount' ? 0 : '')
  return typeof value === 'string' || typeof value === 'number' ? value : readStep(node)[field]
}

/**
 * '12 rounds' gives 12; text that doesn't begin with a number gives NaN, which `||` turns into 0.
 */
const leadingInteger = (text: string) => Number.parseInt(text, 10) || 0

/** A variable without a name for each bindable field. `nodeId` is the slot that the node has in the document. */
const collectNodeInputDescriptors = (nodeList: readonly TaskFlowNode[]): Omit<BoundParam, 'name'>[] =>
  normalizeTaskFlowGraph(nodeList).flatMap(node => {
    const field = bindableFieldOf(node)
    if (!field) return []
    const dataType = field === 'exitCount' ? 'number' : 'text'
    const exampleValue = rawValueOf(node, field)
    const value = serializeGlobalParamValue(dataType, exampleValue)
    return {
      id: `node-input:${node.uid}:${field}`,
      dataType,
      defaultValue: value,
      value,
      varType: 'input',
      binding: {
        source: 'node',
        nodeUid: node.uid,
        nodeId: node.index,
        nodeName: node.title,
        field,
        paramType: field === 'exitCount' ? 'int' : 'text',
        desc: FIELDS[field].desc,
        exampleValue,
      },
    }
  })

/** The declared variables, then those of the flow. Their values come from the nodes; names and settings stay. */
export function syncNodeInputVariables(
  nodeList: readonly TaskFlowNode[],
  params: readonly GlobalParam[],
  legacyList: readonly CompatibilityInputParameter[],
): GlobalParam[] {
  const declared = params.filter(param => !isNodeBound(param))
  // The id holds the node's `uid` and the field. A bound variable whose id no longer turns up in
  // the flow is dropped, as when a loop changes from a text list to a single element and its field
  // becomes `exitCount`.
  const existingById = new Map(params.filter(isNodeBound).map(param => [param.id, param]))
  const legacyByUid = new Map(legacyList.map(entry => [entry.uid, entry]))
  const passwordSteps = new Set(nodeList.filter(({ parameters }) => parameters.isPassword).map(({ uid }) => uid))
  const found = collectNodeInputDescriptors(nodeList).map(descriptor => {
    const existing = existingById.get(descriptor.id)
    const legacy = legacyByUid.get(descriptor.binding.nodeUid)
    return { descriptor, existing, legacy, knownName: existing?.name || legacy?.name || '' }
  })
  // Names already in use are all reserved before a new one is made. Otherwise a new step early in
  // the flow could take the name of a variable that comes later.
  const taken = new Set([...declared.map(({ name }) => name), ...found.map(({ knownName }) => knownName)])

  const bound = found.map(({ descriptor: { id, ...fromNode }, existing, legacy, knownName }, counter) => {
    const { binding } = fromNode
    // `counter` is the place among all fillable fields, not among those of one prefix: a text
    // input in third place becomes 'inputText_2', or 'inputText_3' if that is taken.
    const name = knownName || freeName(FIELDS[binding.field].prefix, counter, taken)
    taken.add(name)
    // The node's part is spread last, so its value and binding replace the stored ones. It has no
    // `inputConfig`, which is how an existing one survives.
    const param: GlobalParam = { ...existing, id, name, ...fromNode }
    if (!param.inputConfig && legacy?.runParamsMap) {
      param.inputConfig = {
        ...buildDefaultTaskInputConfig(param),
        displayName: legacy.runParamsMap.name || binding.nodeName,
        description: legacy.runParamsMap.desc || binding.desc,
      }
    }
    // `??=` leaves a configuration that is already there alone, so its settings outlast the next
    // sync.
    if (passwordSteps.has(binding.nodeUid))
      param.inputConfig ??= { ...buildDefaultTaskInputConfig(param), controlType: 'password' }
    return param
  })
  return [...declared, ...bound]
}

/**
 * Variables that need nothing come back as the same objects; the others are copied before the
 * default is added.
 */
export const ensureInputVariableConfigs = (params: readonly GlobalParam[]): GlobalParam[] =>
  params.map(param =>
    param.varType === 'input' && !param.inputConfig
      ? { ...param, inputConfig: buildDefaultTaskInputConfig(param) }
      : param,
  )

/**
 * Declared variables are left out before numbering, so the ids run from 0 without gaps.
 * `syncNodeInputVariables` reads this list again when a bound variable is lacking, and takes name
 * and texts from it by `uid`.
 */
export const toCompatibilityInputParameters = (params: readonly GlobalParam[]): CompatibilityInputParameter[] =>
  params.filter(isNodeBound).map(({ name, defaultValue, binding, inputConfig }, id) => {
    const value = binding.paramType === 'int' ? leadingInteger(defaultValue) : defaultValue
    return {
      id,
      uid: binding.nodeUid,
      name,
      nodeId: binding.nodeId,
      nodeName: binding.nodeName,
      value,
      desc: binding.desc,
      type: binding.paramType,
      exampleValue: value,
      isRunParams: false,
      runParamsMap: inputConfig
        ? {
            name: inputConfig.displayName || binding.nodeName,
            desc: inputConfig.description || binding.desc,
            type: binding.paramType,
          }
        : null,
    }
  })

/** By slot, what must change so that the nodes hold their variables' values. A number that reads the same stays. */
export function nodeChangesFor(nodeList: readonly TaskFlowNode[], params: readonly GlobalParam[]) {
  // Deleted nodes remain in the list, so they are sorted out here; a variable bound to one finds
  // no node and is skipped.
  const nodes = new Map(nodeList.filter(isLive).map(node => [node.uid, node]))
  const changes = new Map<number, Record<string, unknown>>()
  for (const { binding, defaultValue } of params.filter(isNodeBound)) {
    const node = nodes.get(binding.nodeUid)
    if (!node) continue
    const { field } = binding
    const value = field === 'exitCount' ? leadingInteger(defaultValue) : (defaultValue ?? '')
    // Compared as text, so a stored '5' and the number 5 count as equal, and a missing `exitCount`
    // equals an empty variable, both being 0.
    const differs = String(rawValueOf(node, field)) !== String(value)
    // A page's address is held twice, in `links` and `url`. Both are written even if only `url`
    // has strayed.
    if (field === 'links' && (differs || node.parameters.url !== value))
      changes.set(node.index, { links: value, url: value })
    else if (differs) changes.set(node.index, { [field]: value })
  }
  return changes
}
