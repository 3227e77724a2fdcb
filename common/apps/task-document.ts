import type { GlobalParam, RunConfig } from '../run-params'
import type { StructureType } from './step-codes'
import type { OptionType } from './step-kinds'

// The codes that a document holds.
export { ConditionClass, CustomCodeMode, LoopType, StructureType } from './step-codes'
export { OptionType } from './step-kinds'

/** A node of the flow. The nodes lie in one list and name their children by their slots in it. */
export interface TaskFlowNode {
  /** Survives every edit; input variables refer to it. */
  uid: string
  /** The node's slot in the list. */
  index: number
  /** Breadth-first number from the last renumbering; -1 for a deleted node. */
  id: number
  parentId: number
  /** The slot in the parent's `sequence`; the root has none. */
  position?: number
  type: StructureType
  option: OptionType
  title: string
  sequence: number[]
  isInLoop: boolean
  parameters: Record<string, unknown>
}

/** A column of the output, or a variable of the run. */
export interface CollectDataParam {
  name: string
  desc: string
  /** 0 plain node, 1 link text, 2 link address, 3 form value, 4 picture address. */
  nodeType: number
  /** 0 text with child elements; the editor lists the others. */
  contentType: number
  /** Whether the path starts at the current item of the loop. */
  relative: boolean
  relativeXPath: string
  iframe: boolean
  extractType: number
  allXPaths: string[]
  exampleValues: { num: number; value: string }[]
  /** When the element is missing. */
  default: string
  recordASField: number
  paraType: string
  splitLine: number
  downloadPic: number
  beforeJS: string
  afterJS: string
  beforeJSWaitTime: number
  afterJSWaitTime: number
  JS: string
  JSWaitTime: number
  /** Whatever else the element picker tells. */
  [key: string]: unknown
}

export interface TaskOutputParameter {
  id: number
  name: string
  desc: string
  type: string
  recordASField: number
  exampleValue: string
}

/** One for each variable that is bound to a node, for older readers. */
export interface CompatibilityInputParameter {
  id: number
  uid: string
  name: string
  nodeId: number
  nodeName: string
  value: string | number
  desc: string
  type: string
  exampleValue: string | number
  isRunParams: boolean
  runParamsMap: { name: string; desc: string; type: string } | null
}

/** An app's flow as it is stored, in this order of keys. */
export interface TaskSchema {
  /** The app's code, or -1 while it has none. */
  id: string | number
  name: string
  url: string
  links: string
  baseUrl: string
  create_time: string
  update_time: string
  version: string
  versionDesc: string
  desc: string
  saveThreshold: number
  quitWaitTime: number
  environment: number
  maximizeWindow: number
  maxViewLength: number
  recordLog: number
  outputFormat: string
  saveName: string
  dataWriteMode: number
  inputExcel: string
  startFromExit: number
  pauseKey: string
  containJudge: boolean
  browser: string
  removeDuplicate: number
  inputParameters: CompatibilityInputParameter[]
  outputParameters: TaskOutputParameter[]
  globalParams: GlobalParam[]
  runConfig: RunConfig
  browserEngine: string
  graph: TaskFlowNode[]
}
