import { isByPosition, otherPaths } from './element-paths'
import { ConditionClass, CustomCodeMode, LoopType, StructureType } from './step-codes'

/** The kinds of steps, by the numbers that stored flows hold. */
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

const SCRIPTS = { beforeJS: '', afterJS: '', beforeJSWaitTime: 0, afterJSWaitTime: 0 }

/** What every step has, with its value in a new one. */
export const COMMON_PARAMETERS = {
  history: 1,
  tabIndex: 0,
  useLoop: false,
  xpath: '',
  iframe: false,
  wait: 0,
  waitType: 0,
  ...SCRIPTS,
  waitElement: '',
  waitElementTime: 10,
  waitElementIframeIndex: 0,
}

/** What some kinds have, with its value in a step of any other kind. */
const OWN_PARAMETERS = {
  url: '',
  links: '',
  cookies: '',
  maxWaitTime: 0,
  scrollType: 0,
  scrollCount: 0,
  scrollWaitTime: 0,
  clickWay: 0,
  newTab: 0,
  alertHandleType: 0,
  downloadWaitTime: 0,
  clear: 0,
  newLine: 0,
  value: '',
  index: 0,
  codeMode: 0,
  code: '',
  waitTime: 0,
  recordASField: 0,
  paraType: '',
  optionMode: 0,
  optionValue: '',
  loopType: 0,
  pathList: '',
  textList: '',
  exitCount: 0,
  exitElement: '',
  historyWait: 0,
  breakMode: 0,
  breakCode: '',
  breakCodeWaitTime: 0,
  skipCount: 0,
  class: 0,
  /** For typing and choosing: the path starts at the loop's item. There `useLoop` means the loop's text. */
  relative: false,
  /** The run's caller gave the step's `links`, `value` or `textList`. Such a text is data and holds no references. */
  isInputGiven: false,
}

export const STEP_PARAMETERS = { ...COMMON_PARAMETERS, ...OWN_PARAMETERS }

export const FIELD_PARAMETERS = {
  ...SCRIPTS,
  name: '',
  nodeType: 0,
  contentType: 0,
  relative: false,
  relativeXPath: '',
  iframe: false,
  default: '',
  recordASField: 1,
  splitLine: 0,
  downloadPic: 0,
  JS: '',
  JSWaitTime: 0,
}
export type StepField = typeof FIELD_PARAMETERS & { allXPaths: string[] }

export const EMAIL_SETTINGS = {
  host: '',
  port: 465,
  username: '',
  password: '',
  from: '',
  to: '',
  subject: '',
  content: '',
}

/** A node as runs and trial runs work with it: no parameter is missing, and each has its type. */
export type FlowStep = typeof STEP_PARAMETERS & {
  option: OptionType
  title: string
  params: StepField[]
  allXPaths: string[]
  emailConfig: typeof EMAIL_SETTINGS
  steps: FlowStep[]
}

export interface StepTarget {
  xpath: string
  iframe: boolean
  /** Whether the path starts at the item of the loop around the step. */
  fromItem: boolean
  /** For when nothing is found there, the most lasting first. */
  others?: string[]
}

export interface StepKind {
  /** The title of a new step. Run logs name the kind by it. */
  title: string
  structure: StructureType
  /** What a new step has beside the common parameters. Made anew for each, since lists and records are its own. */
  parameters(): Partial<typeof STEP_PARAMETERS> & {
    params?: StepField[]
    allXPaths?: string[]
    emailConfig?: typeof EMAIL_SETTINGS
  }
  /** The element that it works on, which marking the step shows. Null for a kind that works on none. */
  target: ((step: FlowStep) => StepTarget | null) | null
  /** Whether it needs the element that its loop is at. */
  usesItem(step: FlowStep): boolean
}

const scrolling = { scrollType: 0, scrollCount: 1, scrollWaitTime: 1 }

const never = () => false
const onRequest = ({ useLoop }: FlowStep) => useLoop

/** The position that `point(x,y)` names in the place of an element. */
export function pointOf(xpath: string): { x: number; y: number } | null {
  const [, x, y] = /point\(\s*(-?[\d.]+)\s*,\s*(-?[\d.]+)\s*\)/.exec(xpath) ?? []
  return x && y ? { x: Number.parseInt(x, 10), y: Number.parseInt(y, 10) } : null
}

const ownElement = ({ xpath, iframe, allXPaths }: FlowStep, fromItem = false): StepTarget =>
  pointOf(xpath)
    ? { xpath: '/*', iframe: false, fromItem: false }
    : { xpath, iframe, fromItem, others: fromItem ? [] : otherPaths(xpath, allXPaths) }
const elementOrPartOfItem = (step: FlowStep) => ownElement(step, step.useLoop)

/** For typing and choosing, `useLoop` means the loop's text. */
const elementForLoopText = (step: FlowStep) => ownElement(step, step.relative)

/** A page or an item without such a part is nothing unusual, and what stands in its place is something else. */
export const targetOfField = ({ relativeXPath, iframe, relative, allXPaths }: StepField): StepTarget => ({
  xpath: relativeXPath,
  iframe,
  fromItem: relative,
  others: relative ? [] : otherPaths(relativeXPath, allXPaths).filter(xpath => !isByPosition(xpath)),
})

const ITEM_CONDITIONS: readonly number[] = [
  ConditionClass.LOOP_ITEM_CONTAINS_TEXT,
  ConditionClass.LOOP_ITEM_CONTAINS_ELEMENT,
  ConditionClass.LOOP_ITEM_JAVASCRIPT_RESULT,
]

const action = { structure: StructureType.SEQUENCE, parameters: () => ({}), target: null, usesItem: never }

/** All that is the same wherever a step is designed, tried or run. */
export const STEP_KINDS: Record<OptionType, StepKind> = {
  [OptionType.ROOT]: { ...action, title: '', structure: StructureType.ROOT },
  [OptionType.OPEN_PAGE]: {
    ...action,
    title: '打开网页',
    parameters: () => ({ url: 'about:blank', links: 'about:blank', maxWaitTime: 10, ...scrolling, cookies: '' }),
  },
  [OptionType.CLICK_ELEMENT]: {
    ...action,
    title: '点击元素',
    parameters: () => ({
      ...scrolling,
      clickWay: 0,
      newTab: 0,
      maxWaitTime: 10,
      params: [],
      wait: 2,
      alertHandleType: 0,
      downloadWaitTime: 3600,
      allXPaths: [],
    }),
    target: elementOrPartOfItem,
    usesItem: onRequest,
  },
  [OptionType.COLLECT_DATA]: {
    ...action,
    title: '提取数据',
    parameters: () => ({ clear: 0, newLine: 1, params: [] }),
    target: ({ params: [first] }) => (first ? targetOfField(first) : null),
    usesItem: ({ params }) => params.some(({ relative }) => relative),
  },
  [OptionType.INPUT_TEXT]: {
    ...action,
    title: '输入文字',
    parameters: () => ({ value: '', index: 0, allXPaths: [] }),
    target: elementForLoopText,
    usesItem: ({ relative }) => relative,
  },
  [OptionType.CUSTOM_ACTION]: {
    ...action,
    title: '自定义操作',
    parameters: () => ({
      clear: 0,
      newLine: 1,
      codeMode: 0,
      code: '',
      waitTime: 0,
      recordASField: 0,
      paraType: 'text',
      emailConfig: { ...EMAIL_SETTINGS },
    }),
    usesItem: ({ codeMode }) => codeMode === CustomCodeMode.LOOP_ITEM_JAVASCRIPT,
  },
  [OptionType.CHANGE_OPTION]: {
    ...action,
    title: '切换下拉选项',
    parameters: () => ({ optionMode: 0, optionValue: '', index: 0, allXPaths: [] }),
    target: elementForLoopText,
    usesItem: ({ relative }) => relative,
  },
  [OptionType.MOUSE_MOVE]: {
    ...action,
    title: '移动到元素',
    parameters: () => ({ allXPaths: [] }),
    target: elementOrPartOfItem,
    usesItem: onRequest,
  },
  [OptionType.LOOP]: {
    title: '循环',
    structure: StructureType.LOOP,
    parameters: () => ({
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
    }),
    target: step => {
      const { loopType, pathList, iframe, useLoop } = step
      if (loopType > LoopType.FIXED_ELEMENT_LIST) return null
      if (loopType < LoopType.FIXED_ELEMENT_LIST) return ownElement(step, useLoop)
      return { xpath: (pathList.trim().split(/\r?\n|\\n/)[0] ?? '').trim(), iframe, fromItem: useLoop }
    },
    usesItem: onRequest,
  },
  [OptionType.IF_CONDITION]: {
    ...action,
    title: '判断条件',
    structure: StructureType.BRANCH,
    usesItem: ({ steps }) => steps.some(branch => ITEM_CONDITIONS.includes(branch.class)),
  },
  [OptionType.CONDITION_BRANCH]: {
    ...action,
    title: '无条件',
    structure: StructureType.CONDITION,
    parameters: () => ({ class: 0, value: '', code: '', waitTime: 0 }),
    target: step =>
      step.class === ConditionClass.LOOP_ITEM_JAVASCRIPT_RESULT ? { xpath: '', iframe: false, fromItem: true } : null,
  },
  [OptionType.SINGLE_PARAM]: {
    ...action,
    title: '',
    target: ({ params, index }) => (params[index] ? targetOfField(params[index]) : null),
  },
  [OptionType.INTERNAL_BRANCH]: { ...action, title: '' },
}

const KINDS: Partial<Record<number, StepKind>> = STEP_KINDS

/** None for a number from a flow that another version of the program has stored. */
export const kindOf = (option: number): StepKind | undefined => KINDS[option]
