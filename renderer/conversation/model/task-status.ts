import type { AITaskStatus } from '../../shell/bridge/task-records'

/** Whether a conversation rests: nothing runs in it. */
export const isTerminalTaskStatus = (status: string): boolean => TERMINAL.has(status)

/** Whether it rests because the user stopped it. */
export const isInterruptedTaskStatus = (status: string): boolean => status === 'interrupted' || status === 'cancelled'

const TERMINAL: ReadonlySet<string> = new Set<AITaskStatus>(['completed', 'failed', 'cancelled', 'interrupted'])
