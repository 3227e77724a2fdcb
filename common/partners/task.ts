// Tasks that a partner works on over several conversations. All times are ISO-8601 texts.

export type WorkspaceTaskStatus = 'todo' | 'active' | 'paused' | 'completed' | 'archived'

/**
 * The state of a single attempt, apart from that of its task: only attempts can be "waiting_input"
 * or "interrupted", only tasks "paused" or "archived".
 */
export type TaskAttemptStatus =
  'queued' | 'running' | 'waiting_input' | 'succeeded' | 'failed' | 'cancelled' | 'interrupted'

/** What a task does with a set of files. */
export type TaskWorksetRole = 'input' | 'working_material' | 'output'

/**
 * Carries its steps, references and requirements as nested lists, but names its conversations by
 * id only. Attempts are not part of it; WorkspaceTaskDetails adds them.
 */
export interface WorkspaceTask {
  schemaVersion: 1
  id: string
  workspaceId: string
  title: string
  goal: string
  status: WorkspaceTaskStatus
  createdAt: string
  updatedAt: string
  completedAt?: string
  archivedAt?: string
  steps: WorkspaceTaskStep[]
  sessionIds: string[]
  worksetReferences: TaskWorksetReference[]
  outputRequirements: TaskOutputRequirement[]
}

export interface WorkspaceTaskStep {
  schemaVersion: 1
  id: string
  taskId: string
  title: string
  /**
   * A free text, unlike the status of a task, so the compiler doesn't catch a misspelt value.
   */
  status: string
  position: number
  createdAt: string
  updatedAt: string
  completedAt?: string
}

/**
 * Links a set of files to a task in one role. Requirements and snapshots name this link by its id
 * in taskWorksetReferenceId, beside the id of the set itself.
 */
export interface TaskWorksetReference {
  schemaVersion: 1
  id: string
  workspaceId: string
  taskId: string
  worksetId: string
  role: TaskWorksetRole
  selectedOutputKey?: string
  createdAt: string
}

/** A file that has to be published before the task counts as done. */
export interface TaskOutputRequirement {
  schemaVersion: 1
  id: string
  workspaceId: string
  taskId: string
  taskWorksetReferenceId: string
  worksetId: string
  outputKey: string
  required: boolean
  /**
   * Has no known shape here; a reader has to narrow it before use.
   */
  policyManifest: unknown
  policyFingerprint: string
  contractVersion: number
  createdAt: string
  updatedAt: string
}

/** One go at a task in one conversation. */
export interface TaskAttempt {
  schemaVersion: 1
  id: string
  workspaceId: string
  taskId: string
  status: TaskAttemptStatus
  createdAt: string
  updatedAt: string
  startedAt?: string
  endedAt?: string
  snapshots: AttemptWorksetSnapshot[]
  /**
   * Optional here but mandatory in TaskStartResult and WorkspaceTaskSnapshot, so code that holds
   * only an attempt must cope without it.
   */
  rootExecutionRunId?: string
}

/** The version of a set of files that an attempt started with. */
export interface AttemptWorksetSnapshot {
  schemaVersion: 1
  id: string
  workspaceId: string
  taskId: string
  attemptId: string
  taskWorksetReferenceId: string
  worksetId: string
  /**
   * The task's reference names no revision; it is fixed here, per attempt.
   */
  revisionId: string
  role: TaskWorksetRole
  outputKey?: string
  createdAt: string
}

export interface TaskCompletion {
  schemaVersion: 1
  id: string
  workspaceId: string
  taskId: string
  completedByPrincipalId: string
  completedAt: string
  outputs: TaskCompletionOutput[]
}

/** The published file that met a requirement. */
export interface TaskCompletionOutput {
  schemaVersion: 1
  id: string
  workspaceId: string
  taskId: string
  completionId: string
  taskOutputRequirementId: string
  outputKey: string
  /**
   * Stands on the output itself, together with the fingerprint below, because the requirement can
   * be updated.
   */
  outputContractVersion: number
  requirementFingerprint: string
  worksetId: string
  revisionId: string
  derivedFileId: string
  publicationObservationId: string
  artifactId: string
  contentSha256: string
  createdAt: string
}

export interface WorkspaceTaskDetails extends WorkspaceTask {
  /** Newest first. */
  attempts: TaskAttempt[]
  completion?: TaskCompletion
}

/**
 * A flat form for lists: counts take the place of the nested references and requirements, and the
 * goal is left out.
 */
export interface WorkspaceTaskSummary {
  id: string
  workspaceId: string
  title: string
  status: WorkspaceTaskStatus
  currentStep?: string
  currentAttemptStatus?: TaskAttemptStatus
  referencedWorksetCount: number
  requiredOutputCount: number
  updatedAt: string
}

/** A task as a turn of one of its attempts sees it. */
export interface WorkspaceTaskSnapshot {
  schemaVersion: 1
  taskId: string
  workspaceId: string
  attemptId: string
  rootExecutionRunId: string
  title: string
  goal: string
  /**
   * Has the same values as the status of WorkspaceTask, under another name.
   */
  lifecycle: WorkspaceTaskStatus
  worksets: {
    taskWorksetReferenceId: string
    worksetId: string
    role: TaskWorksetRole
    revisionId: string
    outputKey?: string
    /**
     * Must be present and is null without a title, whereas outputKey may be missing altogether.
     */
    title: string | null
    kind: string
  }[]
  /**
   * Leaves out the policy manifest and carries only its fingerprint and the contract version.
   */
  requirements: Pick<
    TaskOutputRequirement,
    'id' | 'worksetId' | 'outputKey' | 'required' | 'policyFingerprint' | 'contractVersion'
  >[]
  completionArtifacts: {
    id: string
    worksetId: string
    revisionId: string
    outputKey: string
    contentSha256: string
  }[]
  createdAt: string
}

export interface TaskStartResult {
  task: WorkspaceTaskDetails
  attempt: TaskAttempt
  /**
   * The snapshot has a field of the same name; here the id can be read without opening it.
   */
  rootExecutionRunId: string
  snapshot: WorkspaceTaskSnapshot
}

export interface WorkspaceTaskQuery {
  scope?: string
  statuses?: WorkspaceTaskStatus[]
  sessionId?: string
  limit?: number
}

export interface NewWorkspaceTask {
  title?: string
  goal?: string
  /**
   * Both forms may be mixed in one list, as in ['Draft', { title: 'Check' }], so a reader has to
   * tell them apart for each entry.
   */
  steps?: (string | { title: string })[]
}

/**
 * Picking keeps selectedOutputKey optional.
 */
export type WorksetAttachment = Pick<TaskWorksetReference, 'taskId' | 'worksetId' | 'role' | 'selectedOutputKey'>

/**
 * The caller gives the policy itself; fingerprint, contract version, workspace and workset id have
 * no place in this input.
 */
export type OutputRequirementInput = Pick<
  TaskOutputRequirement,
  'taskId' | 'taskWorksetReferenceId' | 'outputKey' | 'required' | 'policyManifest'
>

/** The key lets a repeated command find what it did the first time. */
export interface TaskStartInput {
  taskId: string
  sessionId: string
  idempotencyKey: string
}

export interface WorkspaceTaskChange {
  workspaceId: string
  /**
   * May be absent, like the attempt below, so a listener can rely only on the workspace, the
   * version and the action.
   */
  taskId?: string
  attemptId?: string
  /** Rises with every change. */
  version: number
  action:
    | 'created'
    | 'workset-attached'
    | 'workset-detached'
    | 'requirement-updated'
    | 'attempt-started'
    | 'attempt-updated'
    | 'paused'
    | 'completed'
    | 'reopened'
    | 'archived'
}
