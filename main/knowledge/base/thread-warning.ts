import { parentPort } from 'node:worker_threads'

export interface ThreadWarning {
  warning: string
  details: unknown
}

/** The log belongs to the main process. */
export const warn = (warning: string, details: unknown): void =>
  parentPort?.postMessage({ warning, details } satisfies ThreadWarning)
