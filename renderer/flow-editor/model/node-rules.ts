import { readStep } from '../../../common/apps/flow-steps'
import {
  type CollectDataParam,
  CustomCodeMode,
  LoopType,
  OptionType,
  type TaskFlowNode,
} from '../../../common/apps/task-document'
import { isRecord } from '../../../common/is-record'

export const isLive = (node: TaskFlowNode | undefined): node is TaskFlowNode => node !== undefined && node.id !== -1

/** The XPath by which a run finds the node's element. `parentNode` is what surrounds it, conditions skipped. */
export function getFinalXPath(xpath: string, useLoop: boolean, parentNode: TaskFlowNode | null): string {
  if (!useLoop || !parentNode) return xpath
  const loop = readStep(parentNode)
  const items = loop.loopType === LoopType.FIXED_ELEMENT_LIST ? loop.pathList.split(/\r?\n/) : [loop.xpath]
  return items.map(item => item + xpath).join('\n')
}

/** The fields of a node that extracts data, as they are stored: those of older documents lack some keys. */
export const fieldsOf = ({ option, parameters: { params } }: TaskFlowNode): CollectDataParam[] =>
  option === OptionType.COLLECT_DATA && Array.isArray(params)
    ? (params.filter(field => isRecord(field)) as CollectDataParam[])
    : []

export const exampleOf = (field: Partial<CollectDataParam>): string => String(field.exampleValues?.[0]?.value ?? '')

const LONG_TEXT = 200

/** Adds to a picked field what the picker doesn't know. */
export function enhanceCollectDataParam(field: Partial<CollectDataParam>): Partial<CollectDataParam> {
  const isArticle =
    field.nodeType === 0 && field.contentType === 0 && exampleOf(field).replace(/\s/g, '').length > LONG_TEXT
  return {
    ...field,
    splitLine: isArticle ? 1 : (field.splitLine ?? 0),
    default: field.default ?? '',
    paraType: field.paraType ?? 'text',
    recordASField: field.recordASField ?? 1,
    beforeJS: field.beforeJS ?? '',
    beforeJSWaitTime: field.beforeJSWaitTime ?? 0,
    JS: field.JS ?? '',
    JSWaitTime: field.JSWaitTime ?? 0,
    afterJS: field.afterJS ?? '',
    afterJSWaitTime: field.afterJSWaitTime ?? 0,
    downloadPic: field.downloadPic ?? 0,
  }
}

export const fieldNamesOf = (nodeList: readonly TaskFlowNode[]): Set<string> =>
  new Set(nodeList.filter(isLive).flatMap(node => fieldsOf(node).map(({ name }) => name)))

/** Two fields of one name overwrite each other in a row, and two variables in a run. */
export function freeName(prefix: string, from: number, taken: ReadonlySet<string>): string {
  let number = from
  while (taken.has(prefix + number)) number += 1
  return prefix + number
}

/** The first number that lies behind all fields of the flow. */
export const numberBehindFields = (nodeList: readonly TaskFlowNode[]): number => {
  const names = [...fieldNamesOf(nodeList)]
  return names.reduce((last, name) => Math.max(last, Number(/^字段(\d{1,9})$/.exec(name)?.[1] ?? 0)), names.length) + 1
}

const DRISSIONPAGE_SUPPORTED_CUSTOM_CODE_MODES: ReadonlySet<number> = new Set([
  CustomCodeMode.PYTHON_EXEC,
  CustomCodeMode.PYTHON_EVAL,
  CustomCodeMode.PYTHON_SNIPPET,
])

const FOR_ANY_ENGINE: ReadonlySet<OptionType> = new Set([
  OptionType.ROOT,
  OptionType.IF_CONDITION,
  OptionType.CONDITION_BRANCH,
  OptionType.INTERNAL_BRANCH,
])

/** That engine runs Python and nothing else. */
export const runsInDrissionPage = (node: TaskFlowNode): boolean =>
  node.option === OptionType.CUSTOM_ACTION
    ? DRISSIONPAGE_SUPPORTED_CUSTOM_CODE_MODES.has(readStep(node).codeMode)
    : FOR_ANY_ENGINE.has(node.option)
