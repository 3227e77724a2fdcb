/** What the bridge script finds when it starts. */
export interface PageStart {
  /** Proves to the shell which page speaks. New for each page at each start of the program. */
  key: string
  /** Where a reload begins. */
  address: string
  platform: string
  data: Readonly<Record<string, unknown>>
}

export type ToShell =
  /** First on each connection. `waiting` names the requests of this document that have no answer yet. */
  | { type: 'hello'; document: string; waiting: number[] }
  /** A request; without an id nobody waits for the answer. */
  | { type: 'ask'; id?: number; channel: string; args: unknown[] }

export type ToPage =
  | { type: 'answer'; id: number; value: unknown }
  | { type: 'failure'; id: number; message: string }
  | { type: 'push'; channel: string; args: unknown[] }

/** Carries the lines that pages write into their log file: a level, then what is logged. */
export const PAGE_LOG_CHANNEL = 'shell:log'

/** Requests that the shell answers itself. */
export const SHELL_CHANNELS = {
  filePaths: 'shell:file-paths',
  openExternal: 'shell:open-external',
  windowRequested: 'shell:window-requested',
} as const

/** The page keeps dropped and picked files here, by request, until the shell has read their paths. */
export const PICKED_FILES = '__pickedFiles'
