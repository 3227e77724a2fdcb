import { isRecord } from '../is-record'
import { OptionType, StructureType, type TaskFlowNode } from './task-document'

const STRUCTURES: Partial<Record<OptionType, StructureType>> = {
  [OptionType.ROOT]: StructureType.ROOT,
  [OptionType.LOOP]: StructureType.LOOP,
  [OptionType.IF_CONDITION]: StructureType.BRANCH,
  [OptionType.CONDITION_BRANCH]: StructureType.CONDITION,
}

export const getStructureType = (option: OptionType): StructureType => STRUCTURES[option] ?? StructureType.SEQUENCE

const TITLES: Partial<Record<OptionType, string>> = {
  [OptionType.OPEN_PAGE]: '打开网页',
  [OptionType.CLICK_ELEMENT]: '点击元素',
  [OptionType.COLLECT_DATA]: '提取数据',
  [OptionType.INPUT_TEXT]: '输入文字',
  [OptionType.CUSTOM_ACTION]: '自定义操作',
  [OptionType.CHANGE_OPTION]: '切换下拉选项',
  [OptionType.MOUSE_MOVE]: '移动到元素',
  [OptionType.LOOP]: '循环',
  [OptionType.IF_CONDITION]: '判断条件',
  [OptionType.CONDITION_BRANCH]: '无条件',
}

export const getDefaultTitle = (option: OptionType): string => TITLES[option] ?? ''

const baseParameters = {
  history: 1,
  tabIndex: 0,
  useLoop: false,
  xpath: '',
  iframe: false,
  wait: 0,
  waitType: 0,
  beforeJS: '',
  afterJS: '',
  beforeJSWaitTime: 0,
  afterJSWaitTime: 0,
  waitElement: '',
  waitElementTime: 10,
  waitElementIframeIndex: 0,
}

const scrolling = { scrollType: 0, scrollCount: 1, scrollWaitTime: 1 }

/** Made anew for each node: lists and records among them belong to it alone. */
const ownParameters = (): Partial<Record<OptionType, Record<string, unknown>>> => ({
  [OptionType.OPEN_PAGE]: { url: 'about:blank', links: 'about:blank', maxWaitTime: 10, ...scrolling, cookies: '' },
  [OptionType.CLICK_ELEMENT]: {
    ...scrolling,
    clickWay: 0,
    newTab: 0,
    maxWaitTime: 10,
    params: [],
    wait: 2,
    alertHandleType: 0,
    downloadWaitTime: 3600,
    allXPaths: [],
  },
  [OptionType.COLLECT_DATA]: { clear: 0, newLine: 1, params: [] },
  [OptionType.INPUT_TEXT]: { value: '', index: 0, allXPaths: [] },
  [OptionType.CUSTOM_ACTION]: {
    clear: 0,
    newLine: 1,
    codeMode: 0,
    code: '',
    waitTime: 0,
    recordASField: 0,
    paraType: 'text',
    emailConfig: { host: '', port: 465, username: '', password: '', from: '', to: '', subject: '', content: '' },
  },
  [OptionType.CHANGE_OPTION]: { optionMode: 0, optionValue: '', index: 0, allXPaths: [] },
  [OptionType.MOUSE_MOVE]: { allXPaths: [] },
  [OptionType.LOOP]: {
    ...scrolling,
    loopType: 0,
    pathList: '',
    textList: '',
    code: '',
    waitTime: 0,
    exitCount: 0,
    exitElement: '//body',
    historyWait: 2,
    breakMode: 0,
    breakCode: '',
    breakCodeWaitTime: 0,
    skipCount: 0,
    allXPaths: [],
  },
  [OptionType.CONDITION_BRANCH]: { class: 0, value: '', code: '', waitTime: 0 },
})

export const createDefaultParameters = (option: OptionType): Record<string, unknown> => ({
  ...baseParameters,
  ...ownParameters()[option],
})

/** Why a stored graph can't be walked, for the user; null when it can. An entry that names an empty slot is no fault. */
export function checkTaskGraph(graph: unknown): string | null {
  if (!Array.isArray(graph) || !isRecord(graph[0]) || graph[0].option !== OptionType.ROOT) return '流程缺少起始节点'
  const reached = new Set<number>([0])
  for (const slot of reached) {
    const node: unknown = graph[slot]
    if (!isRecord(node) || !Array.isArray(node.sequence)) return '流程中有损坏的节点'
    for (const child of node.sequence) {
      if (!Number.isInteger(child)) return '流程中有损坏的节点'
      if (reached.has(child)) return '流程中有节点被重复引用，或者连成了环'
      if (graph[child] != null) reached.add(child)
    }
  }
  return null
}

/** The list without its deleted nodes, each node numbered by its new slot. `parentId` and `position` stay as they are. */
export function normalizeTaskFlowGraph(nodeList: readonly (TaskFlowNode | null | undefined)[]): TaskFlowNode[] {
  const kept = nodeList.flatMap((node, oldSlot) => (node && node.id !== -1 ? [{ node, oldSlot }] : []))
  const slots = new Map(kept.map(({ oldSlot }, slot) => [oldSlot, slot]))
  return kept.map(({ node }, slot) => ({
    ...node,
    index: slot,
    id: slot,
    sequence: node.sequence.flatMap(child => slots.get(child) ?? []),
  }))
}
