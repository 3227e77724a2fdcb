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
  /** Shell ids with the commands that they run. */
  backgroundShellCommands: Map<string, string>
  /** By task id. */
  backgroundTaskOutputs: Map<string, BackgroundTaskOutput>
}
