import type { GlobalParam, RunConfig } from '../run-params'

/** What a node of an app's flow does. */
export const OptionType = {
  ROOT: 0,
  OPEN_PAGE: 1,
  CLICK_ELEMENT: 2,
  COLLECT_DATA: 3,
  INPUT_TEXT: 4,
  CUSTOM_ACTION: 5,
  CHANGE_OPTION: 6,
  MOUSE_MOVE: 7,
  LOOP: 8,
  IF_CONDITION: 9,
  CONDITION_BRANCH: 10,
  /** Only in the throw-away copy with which one field is marked. */
  SINGLE_PARAM: 11,
  INTERNAL_BRANCH: 12,
} as const
export type OptionType = (typeof OptionType)[keyof typeof OptionType]

/** What a node may hold. */
export const StructureType = { ROOT: -1, SEQUENCE: 0, LOOP: 1, BRANCH: 2, CONDITION: 3 } as const
export type StructureType = (typeof StructureType)[keyof typeof StructureType]

/** What a loop runs over. */
export const LoopType = {
  SINGLE_ELEMENT: 0,
  UNFIXED_ELEMENT_LIST: 1,
  FIXED_ELEMENT_LIST: 2,
  TEXT_LIST: 3,
  URL_LIST: 4,
  JAVASCRIPT_RESULT: 5,
  COMMAND_RESULT: 6,
  PYTHON_EVAL: 7,
} as const
export type LoopType = (typeof LoopType)[keyof typeof LoopType]

/** What a branch tests before it runs. */
export const ConditionClass = {
  NONE: 0,
  PAGE_CONTAINS_TEXT: 1,
  PAGE_CONTAINS_ELEMENT: 2,
  LOOP_ITEM_CONTAINS_TEXT: 3,
  LOOP_ITEM_CONTAINS_ELEMENT: 4,
  JAVASCRIPT_RESULT: 5,
  COMMAND_RESULT: 6,
  LOOP_ITEM_JAVASCRIPT_RESULT: 7,
  PYTHON_EVAL: 8,
} as const
export type ConditionClass = (typeof ConditionClass)[keyof typeof ConditionClass]

/** What a custom action runs. */
export const CustomCodeMode = {
  RUN_JAVASCRIPT: 0,
  RUN_SYSTEM_COMMAND: 1,
  LOOP_ITEM_JAVASCRIPT: 2,
  EXIT_LOOP: 3,
  SKIP_ITERATION: 4,
  PYTHON_EXEC: 5,
  PYTHON_EVAL: 6,
  PAUSE: 7,
  REFRESH_PAGE: 8,
  SEND_EMAIL: 9,
  CLEAR_FIELDS: 10,
  NEW_ROW: 11,
  EXIT_PROGRAM: 12,
  PYTHON_SNIPPET: 13,
} as const
export type CustomCodeMode = (typeof CustomCodeMode)[keyof typeof CustomCodeMode]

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
