import type { WorkflowRun, WorkflowRunStep, WorkflowValues } from '../../../common/workflows/workflow-run'
import { ownMember } from './templates'

const isNamed = (step: WorkflowRunStep, name: string): boolean => step.definitionId === name || step.id === name

/** The step's parameters with what its bindings bring. A parameter that has a value keeps it, even null. */
export function applyWorkflowBindings(run: WorkflowRun, stepId: string, params: WorkflowValues): WorkflowValues {
  const target = run.steps.find(({ id }) => id === stepId)
  let bound = params
  for (const { fromStepId, fromPath, toStepId, toParam } of run.definition.bindings ?? []) {
    if (!target || !isNamed(target, toStepId) || ownMember(bound, toParam) !== undefined) continue
    const value = readPath(run.steps.find(step => isNamed(step, fromStepId))?.outputs, fromPath)
    if (value !== undefined) bound = { ...bound, [toParam]: value }
  }
  return bound
}

/** "outputs.items[].url" gives the `url` of every item. */
function readPath(outputs: unknown, path: string): unknown {
  const names = path
    .replace(/^outputs\./, '')
    .replaceAll('[]', '')
    .split('.')
    .filter(Boolean)
  return names.reduce(
    (value, name) => (Array.isArray(value) ? value.map(item => ownMember(item, name)) : ownMember(value, name)),
    outputs,
  )
}
