import { isRecord } from '../is-record'
import { EMAIL_SETTINGS, FIELD_PARAMETERS, type FlowStep, STEP_PARAMETERS } from './step-kinds'
import type { TaskFlowNode } from './task-document'
import { createDefaultParameters, getDefaultTitle } from './task-graph'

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
    ...withTypesOf(withTypesOf(STEP_PARAMETERS, createDefaultParameters(option)), given),
    option,
    title: String(title || getDefaultTitle(option)),
    params: Array.isArray(fields)
      ? fields.map(field => ({
          ...withTypesOf(FIELD_PARAMETERS, field),
          allXPaths: textsOf(isRecord(field) && field.allXPaths),
        }))
      : [],
    allXPaths: textsOf(given.allXPaths),
    emailConfig: withTypesOf(EMAIL_SETTINGS, given.emailConfig),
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

const textsOf = (list: unknown): string[] => (Array.isArray(list) ? list.filter(text => typeof text === 'string') : [])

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

/** What a condition makes of a value. A command gives its number as a text. */
export function isTrue(value: unknown): boolean {
  if (typeof value !== 'string') return value === true || (typeof value === 'number' && value > 0)
  const number = Number(value)
  return Number.isNaN(number) ? value.trim().toLowerCase() !== 'false' : number > 0
}
