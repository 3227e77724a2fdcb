import { isRecord } from '../is-record'
import type { OptionType, TaskFlowNode } from './task-document'
import { createDefaultParameters, getDefaultTitle } from './task-graph'

const SCRIPTS = { beforeJS: '', afterJS: '', beforeJSWaitTime: 0, afterJSWaitTime: 0 }

const FIELD = {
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

const EMAIL = { host: '', port: 465, username: '', password: '', from: '', to: '', subject: '', content: '' }

/** Every parameter of any kind of node, with its value in a node that doesn't have it. */
const PARAMETERS = {
  ...SCRIPTS,
  useLoop: false,
  xpath: '',
  iframe: false,
  wait: 0,
  waitType: 0,
  waitElement: '',
  waitElementTime: 0,
  waitElementIframeIndex: 0,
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
  /** The run's caller gave the step's `links`, `value` or `textList`. Such a text is data and holds no references. */
  isInputGiven: false,
}

export type StepField = typeof FIELD

/** A node as runs and trial runs work with it: no parameter is missing, and each has its type. */
export type FlowStep = typeof PARAMETERS & {
  option: OptionType
  title: string
  params: StepField[]
  emailConfig: typeof EMAIL
  steps: FlowStep[]
}

/** A node without its children. */
export function readStep({
  option,
  title,
  parameters,
}: Pick<TaskFlowNode, 'option' | 'title' | 'parameters'>): FlowStep {
  const given = isRecord(parameters) ? parameters : {}
  // Older documents call the fields `paras`.
  const fields = given.params ?? given.paras
  return {
    ...withTypesOf(withTypesOf(PARAMETERS, createDefaultParameters(option)), given),
    option,
    title: String(title || getDefaultTitle(option)),
    params: Array.isArray(fields) ? fields.map(field => withTypesOf(FIELD, field)) : [],
    emailConfig: withTypesOf(EMAIL, given.emailConfig),
    steps: [],
  }
}

/** The steps below a node of a graph that `checkTaskGraph` has passed. */
export const readSteps = (graph: readonly TaskFlowNode[], parent = graph[0]): FlowStep[] =>
  (parent?.sequence ?? []).flatMap(slot => {
    const node = graph[slot]
    return node ? { ...readStep(node), steps: readSteps(graph, node) } : []
  })

/** Forms store null for an emptied box, and callers bind lists and numbers where a text is meant. */
export function withTypesOf<Shape extends Record<string, string | number | boolean>>(
  defaults: Shape,
  given: unknown,
): Shape {
  const entries = Object.entries(defaults).map(([key, fallback]) => {
    const value = isRecord(given) ? given[key] : undefined
    if (value == null) return [key, fallback]
    if (typeof fallback === 'boolean') return [key, Boolean(value)]
    if (typeof fallback === 'string') return [key, Array.isArray(value) ? value.map(textOf).join('\n') : textOf(value)]
    return [key, value !== '' && Number.isFinite(Number(value)) ? Number(value) : fallback]
  })
  return Object.fromEntries(entries)
}

export const textOf = (value: unknown): string =>
  value == null ? '' : typeof value === 'object' ? JSON.stringify(value) : String(value)

/** The entries of a list of texts or addresses. One-line forms write a break as the two characters `\n`. */
export const linesOf = (list: string): string[] => list.split(/\r?\n|\\n/).filter(line => line.trim() !== '')

/** 0 is the whole line, n its n-th part at "~". */
export const partOfLine = (line: string, index: number): string =>
  index > 0 ? (line.split('~')[index - 1] ?? '') : line

/** A path that starts at the loop's item. The editor writes the way up as `*..`. */
export const belowItem = (itemXPath: string, relativeXPath: string): string =>
  itemXPath + relativeXPath.trim().replace(/^\*\.\./, '/..')

/** What a condition makes of a value. */
export function isTrue(value: unknown): boolean {
  if (typeof value === 'number') return value > 0
  if (typeof value === 'string') return !['', '0', 'false'].includes(value.trim().toLowerCase())
  return value === true
}
