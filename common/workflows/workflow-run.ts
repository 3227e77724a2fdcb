import type { AppRunReceipt } from '../apps/app-runs'

/** A JSON object: the parameters or the outputs of a step. */
export type WorkflowValues = Record<string, unknown>

export type WorkflowStepType = 'app_run' | 'for_each_app_run' | 'ai_transform'

export interface WorkflowStepDefinition {
  /** By it dependencies, bindings and templates name the step. */
  id: string
  type: WorkflowStepType
  label: string
  appCode?: string
  appName?: string
  appDescription?: string
  appVersion?: string
  /** The steps that must have completed first. */
  dependsOn?: string[]
  /** Their texts may refer to the outputs of other steps. */
  runParams?: WorkflowValues
  /** What a transform is to do. */
  prompt?: string
  /** Counts only for a workflow's only app step. */
  is_close_chrome?: 0 | 1
}

export const BINDING_MODES = ['single', 'batch', 'for_each'] as const
export type BindingMode = (typeof BINDING_MODES)[number]

/** Hands an output of one step to a parameter of another. */
export interface WorkflowBinding {
  fromStepId: string
  /** Such as "outputs.items[].url". */
  fromPath: string
  toStepId: string
  toParam: string
  mode: BindingMode
}

export interface WorkflowDefinition {
  goal: string
  steps: WorkflowStepDefinition[]
  bindings?: WorkflowBinding[]
}

export interface WorkflowRunStep
  extends Pick<WorkflowStepDefinition, 'type' | 'label' | 'appCode' | 'appName' | 'appDescription'> {
  id: string
  definitionId: string
  /** "skipped" when a step that it depends on has failed. */
  status: 'pending' | 'running' | 'completed' | 'failed' | 'skipped'
  inputs?: WorkflowValues
  outputs?: WorkflowValues
  receipt?: AppRunReceipt
  /** The step's latest app run. */
  appRunTaskId?: string
  error?: string
  startedAt?: string
  completedAt?: string
  durationMs?: number
}

/** All times are ISO-8601 texts. */
export interface WorkflowRun {
  id: string
  idempotencyKey?: string
  /** Hears of the outcome when there is no session. May be empty. */
  conversationTaskId: string
  sessionId?: string
  agentId: string
  wkpCode: string
  goal: string
  status: 'running' | 'completed' | 'failed'
  definition: WorkflowDefinition
  /** One for each step of the definition, in its order. */
  steps: WorkflowRunStep[]
  /** The step that started last. */
  currentStepId?: string
  createdAt: string
  updatedAt: string
  completedAt?: string
}

/** One app as a workflow of one step. */
export interface AppWorkflowRequest {
  wkpCode: string
  appCode: string
  goal?: string
  appVersion?: string | number
  /** Only 0 and what reads as 0 keep Chrome open. */
  is_close_chrome?: unknown
  /** Values by name, or their JSON text. */
  runParams?: unknown
  conversationTaskId?: string
  sessionId?: string
  agentId?: string
}
