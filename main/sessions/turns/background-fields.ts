/** The end of a task that an agent left running. */
export interface BackgroundTaskOutput {
  outputFile: string
  summary: string
  status: string
  /** Milliseconds since the epoch. */
  completedAt: number
}

/** Written by `BackgroundWork` alone. */
export interface BackgroundFields {
  /** By task id. */
  backgroundTaskOutputs: Map<string, BackgroundTaskOutput>
}
