import {
  type CollectDataParam,
  type CompatibilityInputParameter,
  OptionType,
  type TaskFlowNode,
  type TaskOutputParameter,
} from '../../../../common/apps/task-document'
import { createDefaultParameters, getDefaultTitle, getStructureType } from '../../../../common/apps/task-graph'
import type { GlobalParam, GlobalParamBinding } from '../../../../common/run-params'
import { sha256 } from '../../../sha256'

/** A step of an app as one writes it down; the stored form is made from it. */
export interface FlowStep {
  option: OptionType
  title?: string
  parameters?: Record<string, unknown>
  steps?: FlowStep[]
  /** Whoever starts the app may give this field another value. */
  input?: { name: string; field: 'links' | 'value' | 'textList'; displayName: string; description: string }
}

const FIELD_DESCRIPTIONS = {
  links: '网址，多行换行分开',
  value: '要输入的文本',
  textList: '要输入的文本/网址,多行以\\n分开',
}

/** Lays the steps out level by level, so that every node's number is also its slot. */
export function layOut(appCode: string, steps: readonly FlowStep[]): TaskFlowNode[] {
  const root: FlowStep = { option: OptionType.ROOT, title: 'root', steps: [...steps] }
  const nodes: TaskFlowNode[] = []
  const waiting: { step: FlowStep; parent?: TaskFlowNode }[] = [{ step: root }]
  for (const { step, parent } of waiting) {
    const { option, title = getDefaultTitle(option), parameters } = step
    const index = nodes.length
    const node: TaskFlowNode = {
      uid: uidOf(`${appCode}/${index}`),
      index,
      id: index,
      parentId: parent?.id ?? 0,
      ...(parent && { position: parent.sequence.length }),
      type: getStructureType(option),
      option,
      title,
      sequence: [],
      isInLoop: parent !== undefined && (parent.option === OptionType.LOOP || parent.isInLoop),
      parameters: { ...createDefaultParameters(option), ...parameters },
    }
    parent?.sequence.push(index)
    nodes.push(node)
    for (const child of step.steps ?? []) waiting.push({ step: child, parent: node })
  }
  return nodes
}

/** The same app has the same nodes after every start. */
function uidOf(name: string): string {
  const hex = sha256(name)
  return [hex.slice(0, 8), hex.slice(8, 12), `4${hex.slice(13, 16)}`, `a${hex.slice(17, 20)}`, hex.slice(20, 32)].join(
    '-',
  )
}

/** The variables of the steps with an input. Those steps are found by their titles. */
export function inputsOf(steps: readonly FlowStep[], graph: readonly TaskFlowNode[]): GlobalParam[] {
  const all = steps.flatMap(function withInner(step: FlowStep): FlowStep[] {
    return [step, ...(step.steps ?? []).flatMap(withInner)]
  })
  return all.flatMap(({ input, title }) => {
    const node = graph.find(candidate => candidate.title === title)
    if (!input || !node) return []
    const { name, field, displayName, description } = input
    const value = String(node.parameters[field])
    // A field of one line would drop the breaks between the entries of a list.
    const controlType = field === 'textList' ? 'textarea' : 'input'
    const binding: GlobalParamBinding = {
      source: 'node',
      nodeUid: node.uid,
      nodeId: node.index,
      nodeName: node.title,
      field,
      paramType: 'text',
      desc: FIELD_DESCRIPTIONS[field],
      exampleValue: value,
    }
    return {
      id: `node-input:${node.uid}:${field}`,
      name,
      dataType: 'text',
      defaultValue: value,
      value,
      varType: 'input',
      binding,
      inputConfig: { displayName, description, controlType, placeholder: '', required: true, hidden: false },
    }
  })
}

/** The same variables for older readers. */
export const compatibleInputs = (params: readonly GlobalParam[]): CompatibilityInputParameter[] =>
  params.flatMap(({ name, defaultValue, binding, inputConfig }, id) =>
    binding
      ? {
          id,
          uid: binding.nodeUid,
          name,
          nodeId: binding.nodeId,
          nodeName: binding.nodeName,
          value: defaultValue,
          desc: binding.desc,
          type: binding.paramType,
          exampleValue: defaultValue,
          isRunParams: false,
          runParamsMap: {
            name: inputConfig?.displayName ?? binding.nodeName,
            desc: inputConfig?.description ?? binding.desc,
            type: binding.paramType,
          },
        }
      : [],
  )

/** The columns that the flow collects, each name once. */
export function outputsOf(graph: readonly TaskFlowNode[]): TaskOutputParameter[] {
  const fields = graph
    .filter(({ option }) => option === OptionType.COLLECT_DATA)
    .flatMap(({ parameters }) => parameters.params as CollectDataParam[])
  const byName = new Map(fields.toReversed().map(field => [field.name, field]))
  return [...new Set(fields.map(({ name }) => name))].map((name, id) => ({
    id,
    name,
    desc: byName.get(name)?.desc ?? '',
    type: 'text',
    recordASField: 1,
    exampleValue: byName.get(name)?.exampleValues[0]?.value ?? '',
  }))
}

/** A column. The path starts at the loop's item unless `changes` say otherwise. */
export const column = (
  name: string,
  relativeXPath: string,
  example: string,
  changes: Partial<CollectDataParam> = {},
): CollectDataParam => ({
  name,
  desc: '',
  nodeType: 0,
  contentType: 0,
  relative: true,
  relativeXPath,
  iframe: false,
  extractType: 0,
  allXPaths: [],
  exampleValues: [{ num: 0, value: example }],
  default: '',
  recordASField: 1,
  paraType: 'text',
  splitLine: 0,
  downloadPic: 0,
  beforeJS: '',
  afterJS: '',
  beforeJSWaitTime: 0,
  afterJSWaitTime: 0,
  JS: '',
  JSWaitTime: 0,
  ...changes,
})
