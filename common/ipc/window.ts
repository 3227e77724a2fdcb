import type { InstallationSettings } from '../installation-settings'

/** `event` stands for the message; pages ignore it. */
// biome-ignore lint/suspicious/noExplicitAny: a channel reached by its name alone has no types; the pages' `onPush` adds them.
export type ChannelListener = (event: unknown, ...args: any[]) => void

/** Reaches any channel by name. */
export interface GenericChannelBridge {
  on(channel: string, listener: ChannelListener): () => void
  once(channel: string, listener: ChannelListener): void
  /** Without a listener: ends every subscription that `on` made on the channel. */
  off(channel: string, listener?: ChannelListener): void
  /** Without a channel: ends every subscription that `on` made. */
  removeAll(channel?: string): void
  send(channel: string, ...args: unknown[]): void
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
}

export interface ShellToolkitBridge {
  channel: Pick<GenericChannelBridge, 'invoke' | 'on'>
  process: { platform: string }
  /** Writes a line into the pages' log file. */
  log(level: 'error' | 'warn' | 'info' | 'debug', ...args: unknown[]): void
}

export interface PageHelpers {
  /** The disk path of a file that the user dropped onto the page or picked in it. */
  getFilePath(file: object): string
  /** Opens http and https addresses in the user's browser and ignores everything else. */
  openExternal(url: string): Promise<void>
}

/** What the bridge puts into each page's global scope before the page's own scripts run. */
export interface PageGlobals {
  installationSettings: InstallationSettings
  genericChannelBridge: GenericChannelBridge
  shellToolkitBridge: ShellToolkitBridge
  api: PageHelpers
}

declare global {
  interface Window extends PageGlobals {}
}
