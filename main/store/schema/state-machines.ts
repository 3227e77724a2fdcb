/** For each status the ones it may move to. A status without moves is an end. */
export type Transitions<Status extends string> = Readonly<Record<Status, readonly Status[]>>

// The database enforces these three maps with triggers that were written when it was created.
// A changed map therefore needs a migration that replaces its trigger.

export type TaskStatus = 'todo' | 'active' | 'paused' | 'completed' | 'archived'

export const TASK_TRANSITIONS: Transitions<TaskStatus> = {
  todo: ['active', 'archived'],
  active: ['paused', 'completed', 'archived'],
  paused: ['active', 'completed', 'archived'],
  completed: ['active', 'archived'],
  archived: [],
}

export type AttemptStatus =
  'queued' | 'running' | 'waiting_input' | 'succeeded' | 'failed' | 'cancelled' | 'interrupted'

export const ATTEMPT_TRANSITIONS: Transitions<AttemptStatus> = {
  queued: ['running', 'cancelled', 'interrupted'],
  running: ['waiting_input', 'succeeded', 'failed', 'cancelled', 'interrupted'],
  waiting_input: ['running', 'cancelled', 'interrupted'],
  succeeded: [],
  failed: [],
  cancelled: [],
  interrupted: [],
}

export type RunStatus = 'queued' | 'running' | 'succeeded' | 'failed' | 'cancelled' | 'interrupted'

export const RUN_TRANSITIONS: Transitions<RunStatus> = {
  queued: ['running', 'cancelled', 'interrupted'],
  running: ['succeeded', 'failed', 'cancelled', 'interrupted'],
  succeeded: [],
  failed: [],
  cancelled: [],
  interrupted: [],
}
