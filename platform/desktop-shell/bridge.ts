// What the bridge script may use of the desktop shell. Runs in the page, before the page's own scripts.

import type { PageStart } from './page-messages'
import { PAGE_LOG_CHANNEL, SHELL_CHANNELS } from './page-messages'
import { guardPage } from './page-side/guard'
import { watchPickedFiles } from './page-side/picked-files'
import { ShellLink } from './page-side/shell-link'

// A parameter of the function that the shell wraps around the bridge script, so the page's scripts never see the key.
declare const shellStart: PageStart | undefined

// Absent where a test only looks at the API objects.
const start = typeof shellStart === 'undefined' ? undefined : shellStart
const link = new ShellLink()
const filePaths = new WeakMap<File, string>()

if (start) {
  link.connect(start.key)
  guardPage(start.address, url => link.tell(SHELL_CHANNELS.windowRequested, url))
  watchPickedFiles(filePaths, (id, count) => link.ask(SHELL_CHANNELS.filePaths, id, count))
}

export type PushListener = (...args: unknown[]) => void
export type LogLevel = 'error' | 'warn' | 'info' | 'debug'

/** "linux", "darwin" or "win32". */
export const platformName = start?.platform ?? ''

/** The page options' `initialData`. */
export const initialData: Readonly<Record<string, unknown>> = start?.data ?? {}

/** Asks the main process. Fails with the message of the handler's error. */
export const invoke = (channel: string, ...args: unknown[]): Promise<unknown> => link.ask(channel, ...args)

/** Tells the main process something that needs no answer. */
export const send = (channel: string, ...args: unknown[]): void => link.tell(channel, ...args)

/** Listens for pushes; the returned function ends it. */
export const on = (channel: string, listener: PushListener): (() => void) => link.pushes.listen(channel, listener)

export function once(channel: string, listener: PushListener): () => void {
  const stop = on(channel, (...args) => {
    stop()
    listener(...args)
  })
  return stop
}

/** Gives the page's scripts an object that they can't replace by accident. */
export function expose(name: string, object: unknown): void {
  Object.defineProperty(window, name, { value: object, enumerable: true, configurable: true, writable: false })
}

/** The local path of a file that the user dropped onto the page or picked in it; empty for any other. */
export const filePath = (file: File): string => filePaths.get(file) ?? ''

/** Opens an http or https address in the system's browser; any other opens nothing. */
export async function openExternal(url: string): Promise<void> {
  await link.ask(SHELL_CHANNELS.openExternal, url)
}

/** Writes a line into the page log file. */
export const log = (level: LogLevel, ...args: unknown[]): void =>
  link.tell(PAGE_LOG_CHANNEL, level, ...args.map(loggable))

/** An error's own fields don't travel, and what can't be sent must not break the page that logs it. */
function loggable(value: unknown): unknown {
  if (value instanceof Error) return value.stack ?? String(value)
  if (typeof value !== 'object' || value === null) return typeof value === 'string' ? value : String(value)
  try {
    return JSON.parse(JSON.stringify(value))
  } catch {
    return String(value)
  }
}
