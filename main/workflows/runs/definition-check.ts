import type { WorkflowDefinition, WorkflowStepDefinition } from '../../../common/workflows/workflow-run'

export const isAppStep = ({ type }: Pick<WorkflowStepDefinition, 'type'>): boolean => type !== 'ai_transform'

/** Refuses a definition whose run could never start or never end. */
export function checkDefinition({ steps }: WorkflowDefinition): void {
  if (steps.length === 0) refuse('the definition has no steps')
  const ids = new Set<string>()
  for (const step of steps) {
    if (ids.has(step.id)) refuse(`step id "${step.id}" is used twice`)
    ids.add(step.id)
    const needed = isAppStep(step) ? 'appCode' : 'prompt'
    if (!step[needed]) refuse(`${step.type} step "${step.id}" is missing ${needed}`)
  }
  for (const { id, dependsOn = [] } of steps) {
    const unknown = dependsOn.find(other => !ids.has(other))
    if (unknown !== undefined) refuse(`step "${id}" depends on the unknown step "${unknown}"`)
  }
  for (let waiting = steps; waiting.length > 0; ) {
    const blocked = waiting.filter(({ dependsOn = [] }) => waiting.some(({ id }) => dependsOn.includes(id)))
    if (blocked.length === waiting.length) refuse(`steps ${blocked.map(({ id }) => id).join(', ')} wait for each other`)
    waiting = blocked
  }
}

function refuse(reason: string): never {
  throw new Error(`WorkflowEngine: ${reason}`)
}
