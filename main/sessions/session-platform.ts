import type { AgentPlatform } from '../desktop/platform-adapter'
import { createLogger } from '../logging/debug-logger'

/** What sessions know of the program that they run in. */
export interface SessionPlatform
  extends Pick<AgentPlatform, 'appRootPath' | 'resourcesPath' | 'isPackaged' | 'imageProcessor' | 'logger'> {
  /** Takes errors that a person has to look at; without it they go to the log. */
  captureError?(error: Error): void
}

let platform: SessionPlatform | undefined

/** Start-up calls this once, before the first session exists. */
export function setSessionPlatform(value: SessionPlatform): void {
  platform = value
}

export const getSessionPlatform = (): SessionPlatform | undefined => platform

const fallbackLog = createLogger('session')

type Level = 'debug' | 'info' | 'warn' | 'error'

const at =
  (level: Level) =>
  (message: string, ...args: unknown[]): void =>
    platform ? platform.logger[level](`[session] ${message}`, ...args) : fallbackLog[level](message, ...args)

/** The session log. Paths go in as hashes, commands through `redactCommandText`. */
export const sessionLog = { debug: at('debug'), info: at('info'), warn: at('warn'), error: at('error') }
