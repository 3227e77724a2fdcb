import { request } from '../contract'

/** `type` is "minimize", "maximize" (a toggle) or "close"; any other answers null. */
export const mainWindow = {
  performOperation: request<[operation: { type: string }], null | undefined>('main-operation'),
}

export const updater = {
  check: request<[], void>('updater:check'),
  install: request<[], void>('updater:install'),
  getCurrentVersion: request<[], string>('updater:get-current-version'),
}

export interface TabsBrowserAction {
  action: string
  data?: { id?: string; url?: string }
}

/** Answers the new tab's id for "create-tab", null for everything else. The channel is spelt so on the wire. */
export const tabsBrowser = {
  performAction: request<[request: TabsBrowserAction], string | null>('tabsBroswer'),
}

export interface PipedEvent {
  eventName: string
  eventArgs: unknown
}

/** Emits on the main event bus and, unless `isCrossProcess` is false, in every other page. */
export const eventPipe = {
  emit: request<[event: PipedEvent & { isCrossProcess?: boolean }], void>('__eventPipe'),
}
