import { pageGlobals } from '../shell/bridge/bridge'

export const logLine = (level: 'info' | 'error', ...args: unknown[]) =>
  pageGlobals().shellToolkitBridge?.log(level, ...args)

/** Puts what nobody caught into the pages' log, since users have no console at hand. */
export function logPageErrors() {
  const log = (error: unknown) =>
    logLine('error', error instanceof Error ? (error.stack ?? String(error)) : String(error))
  window.addEventListener('error', ({ error, message }) => log(error ?? message))
  window.addEventListener('unhandledrejection', ({ reason }) => log(reason))
}
