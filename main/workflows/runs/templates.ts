import { isRecord } from '../../../common/is-record'
import type { WorkflowRun, WorkflowValues } from '../../../common/workflows/workflow-run'

/** All outputs of a step, or one of them. */
const REFERENCE = /\$\{(\w+)\.(?:output|outputs\.(\w+))\}/
const EVERY_REFERENCE = new RegExp(REFERENCE, 'g')

/** By the id of the step's definition. */
export type StepOutputs = ReadonlyMap<string, WorkflowValues>

export const buildStepOutputs = ({ steps }: WorkflowRun): StepOutputs =>
  new Map(steps.flatMap(({ definitionId, outputs }) => (outputs ? [[definitionId, outputs]] : [])))

/** What every object inherits, such as "constructor", is no value of an app or a user. */
export const ownMember = (value: unknown, name: string): unknown =>
  isRecord(value) && Object.hasOwn(value, name) ? value[name] : undefined

/** Puts the outputs of earlier steps in the place of references. What can't be resolved stays as it is written. */
export function resolveValue(value: unknown, outputs: StepOutputs): unknown {
  if (typeof value === 'string') return resolveText(value, outputs)
  if (Array.isArray(value)) return value.map(item => resolveValue(item, outputs) ?? null)
  return isRecord(value) ? resolveValues(value, outputs) : value
}

export function resolveValues(values: WorkflowValues, outputs: StepOutputs): WorkflowValues {
  const members = Object.entries(values).map(([name, member]) => [name, resolveValue(member, outputs)])
  return Object.fromEntries(members.filter(([, member]) => member !== undefined))
}

/** A text that is nothing but a reference becomes the value itself. */
function resolveText(text: string, outputs: StepOutputs): unknown {
  const [whole, stepId = '', key] = REFERENCE.exec(text) ?? []
  return whole === text && outputs.has(stepId) ? referred(outputs, stepId, key) : fillText(text, outputs)
}

/** In one pass: what an app brought in is never read for references. */
export const fillText = (text: string, outputs: StepOutputs, shorten = (value: string) => value): string =>
  text.replace(EVERY_REFERENCE, (written, stepId: string, key?: string) => {
    const value = referred(outputs, stepId, key)
    return value === undefined ? written : shorten(typeof value === 'string' ? value : JSON.stringify(value))
  })

const referred = (outputs: StepOutputs, stepId: string, key: string | undefined): unknown =>
  key === undefined ? outputs.get(stepId) : ownMember(outputs.get(stepId), key)

export function findUnresolvedWorkflowTemplate(
  value: unknown,
  path = 'runParams',
): { path: string; text: string } | undefined {
  if (typeof value === 'string') return REFERENCE.test(value) ? { path, text: value } : undefined
  for (const [key, member] of typeof value === 'object' ? Object.entries(value ?? {}) : []) {
    const found = findUnresolvedWorkflowTemplate(member, Array.isArray(value) ? `${path}[${key}]` : `${path}.${key}`)
    if (found) return found
  }
  return undefined
}
