/*
 * Works out how a workflow run moves on, without saving or running anything itself: ids and the
 * time come in as arguments, and what has to happen outside comes back as commands. A new run has
 * only pending steps until startReadySteps starts those whose dependencies are completed. A step
 * that ends through completeStep or failStep leads on to goOn, which either starts what has become
 * ready or ends the run with a single end command. Runs are copied rather than changed in place,
 * and steps that a change doesn't touch stay the same objects.
 */
import type {
  WorkflowDefinition,
  WorkflowRun,
  WorkflowRunStep,
  WorkflowStepDefinition,
  WorkflowValues,
} from '../../../common/workflows/workflow-run'
import { checkDefinition, isAppStep } from './definition-check'
import { truncateForPrompt } from './prompt-text'
import { buildStepOutputs, fillText, resolveValues } from './templates'

/**
 * The stepId is the id of the run's own step, not of its definition. The outcome has to come back
 * under the same id.
 */
export interface AppCommand {
  type: 'run_app' | 'run_for_each_app'
  stepId: string
  appCode: string
  appVersion?: string
  is_close_chrome: 0 | 1
  wkpCode: string
  runParams: WorkflowValues
}

/**
 * The prompt has its references filled in with shortened values, while the inputs keep the
 * resolved values at full length.
 */
export interface TransformCommand {
  type: 'run_ai_transform'
  stepId: string
  prompt: string
  inputs: WorkflowValues
}

export type EndCommand =
  | { type: 'workflow_completed'; workflowRunId: string; summary: WorkflowCompletionSummary }
  | { type: 'workflow_failed'; workflowRunId: string; error: string }

/** What has to be done once the changed run is saved. */
export type WorkflowCommand = AppCommand | TransformCommand | EndCommand

/**
 * The commands are empty when nothing new can start but other steps are still running.
 */
export interface WorkflowChange {
  run: WorkflowRun
  commands: WorkflowCommand[]
}

export type WorkflowCompletionSummary = ReturnType<typeof buildCompletionSummary>

export type WorkflowStartRequest = Pick<
  WorkflowRun,
  'definition' | 'idempotencyKey' | 'conversationTaskId' | 'sessionId' | 'agentId' | 'wkpCode'
>

/** The states of a run and its steps. Each operation gives a new run and does nothing else. */
export const WorkflowEngine = { createRun, startReadySteps, completeStep, failStep }

/** Fails for a definition that can't run. */
function createRun(request: WorkflowStartRequest, createId: () => string, now: string): WorkflowRun {
  const { definition, idempotencyKey, conversationTaskId, sessionId, agentId, wkpCode } = request
  // Comes before anything is built. goOn relies on it: steps that wait for each other would stay
  // pending, and the run would never end.
  checkDefinition(definition)
  // Dependencies and template references name the definitionId, while commands and changes name
  // the freshly made id.
  const steps = definition.steps.map(
    ({ id, type, label, appCode, appName, appDescription }): WorkflowRunStep => ({
      id: createId(),
      definitionId: id,
      type,
      label,
      appCode,
      appName,
      appDescription,
      status: 'pending',
    }),
  )
  const owner = { idempotencyKey, conversationTaskId, sessionId, agentId, wkpCode }
  const { goal } = definition
  return { id: createId(), ...owner, goal, status: 'running', definition, steps, createdAt: now, updatedAt: now }
}

function startReadySteps(before: WorkflowRun, now: string): WorkflowChange {
  // Each start builds on the run that the one before it gave, and the Chrome flag depends on that.
  // With the app steps a and b ready and nothing else pending, a starts while b is still pending
  // and gets 0, then b finds no pending app step and gets 1.
  let run = before
  const commands = getReadySteps(before).map(({ id }) => {
    const started = startStep(run, id, now)
    run = started.run
    return started.command
  })
  return { run, commands }
}

/**
 * Doesn't check that the step is still running. changeStep does so before it calls this, so a late
 * second outcome changes nothing.
 */
function completeStep(run: WorkflowRun, stepId: string, outputs: WorkflowValues, now: string): WorkflowChange {
  return goOn(endStep(run, stepId, { status: 'completed', outputs }, now), now)
}

/** Branches that don't depend on the step carry on. */
function failStep(run: WorkflowRun, stepId: string, error: string, now: string): WorkflowChange {
  // The dependents are skipped before goOn looks at the run. Left pending, they would wait for a
  // step that can no longer complete, and keep the run from ending.
  const failed = endStep(run, stepId, { status: 'failed', error }, now)
  return goOn(skipDownstream(failed, findStep(run, stepId).definitionId), now)
}

function getReadySteps(run: WorkflowRun): WorkflowRunStep[] {
  // Failed and skipped steps don't count as done. A step without dependsOn is ready at once.
  const completed = new Set(run.steps.filter(({ status }) => status === 'completed').map(step => step.definitionId))
  return run.steps.filter(
    ({ status, definitionId }) =>
      status === 'pending' && (findDefinition(run, definitionId).dependsOn ?? []).every(id => completed.has(id)),
  )
}

function startStep(before: WorkflowRun, stepId: string, now: string): { run: WorkflowRun; command: WorkflowCommand } {
  const definition = findDefinition(before, findStep(before, stepId).definitionId)
  const { type, appCode = '', appVersion, prompt = '' } = definition
  // Taken from the run before the start, and from all steps that have outputs, not just those in
  // dependsOn.
  const outputs = buildStepOutputs(before)
  const inputs = resolveValues(definition.runParams ?? {}, outputs)
  const started = replaceStep(before, stepId, { status: 'running', inputs, startedAt: now })
  const run = { ...started, currentStepId: stepId, updatedAt: now }
  if (type === 'ai_transform') {
    // Shortens the values that are filled in, not the whole text, so that instructions after a
    // long value survive.
    const instruction = fillText(prompt, outputs, value => truncateForPrompt(value))
    return { run, command: { type: 'run_ai_transform', stepId, prompt: instruction, inputs } }
  }
  const command: AppCommand = {
    type: type === 'app_run' ? 'run_app' : 'run_for_each_app',
    stepId,
    appCode,
    appVersion,
    is_close_chrome: resolveAppRunCloseChromeFlag(run),
    wkpCode: run.wkpCode,
    runParams: inputs,
  }
  return { run, command }
}

/** Chrome stays open between the app steps of a chain, and the one that starts last closes it. */
const resolveAppRunCloseChromeFlag = ({ definition, steps }: WorkflowRun): 0 | 1 =>
  keepsChromeOpen(definition) || steps.some(step => isAppStep(step) && step.status === 'pending') ? 0 : 1

/** Only a workflow's one app step can ask for that. */
export function keepsChromeOpen({ steps }: WorkflowDefinition): boolean {
  // With two or more app steps the flag in the definition is ignored, and the order of starts
  // decides.
  const appSteps = steps.filter(isAppStep)
  return appSteps.length === 1 && appSteps[0]?.is_close_chrome === 0
}

function endStep(run: WorkflowRun, stepId: string, end: Partial<WorkflowRunStep>, now: string): WorkflowRun {
  const { startedAt } = findStep(run, stepId)
  // A step without a start time gets no duration rather than a wrong one.
  const durationMs = startedAt ? timeBetween(startedAt, now) : undefined
  return { ...replaceStep(run, stepId, { ...end, completedAt: now, durationMs }), updatedAt: now }
}

function skipDownstream(run: WorkflowRun, failedId: string): WorkflowRun {
  const reached = new Set([failedId])
  // A Set also visits what is added during the loop, so this reaches indirect dependents too. If c
  // waits for a and d for c, a failed a adds c, and the visit to c adds d. Adding an id twice has
  // no effect, so the loop ends.
  for (const current of reached) {
    for (const { id, dependsOn } of run.definition.steps) if (dependsOn?.includes(current)) reached.add(id)
  }
  // The failed step is in the set as well, but only pending steps change, so it keeps its status
  // and error.
  const steps = run.steps.map(
    (step): WorkflowRunStep =>
      step.status === 'pending' && reached.has(step.definitionId) ? { ...step, status: 'skipped' } : step,
  )
  return { ...run, steps }
}

function goOn(before: WorkflowRun, now: string): WorkflowChange {
  // A running step is enough to keep the run open, even when no other step can start now.
  if (before.steps.some(({ status }) => status === 'pending' || status === 'running')) {
    return startReadySteps(before, now)
  }
  const failed = before.steps.filter(({ status }) => status === 'failed')
  // One failed step makes the whole run failed, whatever the other branches achieved.
  const run: WorkflowRun = { ...before, status: failed.length > 0 ? 'failed' : 'completed', completedAt: now }
  const error = failed.map(step => `${step.label}: ${step.error}`).join('; ')
  const command: EndCommand =
    failed.length > 0
      ? { type: 'workflow_failed', workflowRunId: run.id, error }
      : { type: 'workflow_completed', workflowRunId: run.id, summary: buildCompletionSummary(run) }
  return { run, commands: [command] }
}

function buildCompletionSummary({ id, goal, status, steps, definition, createdAt, completedAt }: WorkflowRun) {
  const needed = new Set(definition.steps.flatMap(({ dependsOn = [] }) => dependsOn))
  // Final outputs come from steps that no other step depends on. In a chain from a to b, only
  // those of b are included, and a is listed with its output keys.
  const leaves = steps.filter(step => !needed.has(step.definitionId) && step.outputs)
  return {
    workflowRunId: id,
    goal,
    status,
    totalSteps: steps.length,
    completedSteps: steps.filter(step => step.status === 'completed').length,
    failedSteps: steps.filter(step => step.status === 'failed').length,
    totalDurationMs: timeBetween(createdAt, completedAt ?? createdAt),
    steps: steps.map(step => ({
      id: step.definitionId,
      label: step.label,
      type: step.type,
      status: step.status,
      durationMs: step.durationMs,
      outputKeys: step.outputs && Object.keys(step.outputs),
      error: step.error,
    })),
    finalOutputs: Object.fromEntries(leaves.map(({ definitionId, outputs }) => [definitionId, outputs])),
  }
}

/** The clock may have been set back in between. */
const timeBetween = (from: string, to: string): number => Math.max(0, Date.parse(to) - Date.parse(from))

function findStep(run: WorkflowRun, stepId: string): WorkflowRunStep {
  const step = run.steps.find(({ id }) => id === stepId)
  if (!step) throw new Error(`WorkflowEngine: step "${stepId}" not found in run "${run.id}"`)
  return step
}

function findDefinition(run: WorkflowRun, definitionId: string): WorkflowStepDefinition {
  const definition = run.definition.steps.find(({ id }) => id === definitionId)
  if (!definition) throw new Error(`WorkflowEngine: step definition "${definitionId}" not found`)
  return definition
}

/**
 * Steps other than the named one remain the same objects, by which the store knows that they need
 * no writing. The spread also reads lazily loaded outputs and receipts, so the changed step
 * carries its full data into the next save. An unknown stepId changes no step.
 */
export const replaceStep = (run: WorkflowRun, stepId: string, changes: Partial<WorkflowRunStep>): WorkflowRun => ({
  ...run,
  steps: run.steps.map(step => (step.id === stepId ? { ...step, ...changes } : step)),
})
