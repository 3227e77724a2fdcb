import type { InstallationSettings } from '../installation-settings'

// biome-ignore lint/suspicious/noExplicitAny: a channel reached by its name alone has no types; `call` of the pages adds them.
export type PushListener = (event: unknown, ...args: any[]) => void

/** Reaches any channel by name. */
export interface GenericChannelBridge {
  on(channel: string, listener: PushListener): () => void
  once(channel: string, listener: PushListener): void
  /** Without a listener: every subscription that `on` made on the channel. */
  off(channel: string, listener?: PushListener): void
  removeAll(channel?: string): void
  send(channel: string, ...args: unknown[]): void
  sendSync(channel: string, ...args: unknown[]): unknown
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
}

export interface ShellToolkitBridge {
  channel: Pick<GenericChannelBridge, 'invoke' | 'on'>
  process: { platform: string }
}

export interface PageHelpers {
  doOssUpload(fileInfo: { name: string; path: string; type: string }): Promise<unknown>
  /** The disk path of a file that the user dropped onto the page or picked in it. */
  getFilePath(file: object): string
  /** Opens http and https addresses in the user's browser and ignores everything else. */
  openExternal(url: string): Promise<void>
}

declare global {
  interface Window {
    installationSettings: InstallationSettings
    genericChannelBridge: GenericChannelBridge
    shellToolkitBridge: ShellToolkitBridge
    api: PageHelpers
  }
}
