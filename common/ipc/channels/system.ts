import type { ApplicationSettings } from '../../apps/account'
import type { ChromeEnvironmentInfo } from '../../apps/chrome-environment'
import type { RunQueueRequest } from '../../apps/run-queue'
import type { RunningAppInstance, WorkspaceCacheAppInstance, WorkspaceCacheWorkspace } from '../../apps/workspace-apps'
import { type Outcome, operation, operations, request } from '../contract'

/** `type` is "minimize", "maximize" (a toggle) or "close"; any other answers null. */
export const mainWindow = {
  performOperation: request<[operation: { type: string }], null | undefined>('main-operation'),
  /** Whether the program's icon really stands in a tray. */
  hasTray: request<[], boolean>('main-has-tray'),
  /** Quits the program and opens it again. */
  restart: request<[], void>('main-restart'),
}

export const settings = operations('settings-operation', {
  get: operation<undefined, ApplicationSettings>(),
  /** Answers all settings as they are afterwards. */
  set: operation<Partial<ApplicationSettings>, ApplicationSettings>(),
})

export const browserEnvironment = {
  get: request<[], ChromeEnvironmentInfo>('settings:get-browser-env'),
}

/** The folders of partners below the workspace root, and what the program remembers of the cloud's lists. */
export const workspaceFolders = {
  createFolder: request<[folder: { rootPath: string; name: string }], Outcome<{ folderName: string }>>(
    'workspace-create-folder',
  ),
  deleteFolder: request<[folder: { ownerDir: string }], Outcome<{ removed: boolean; folderPath: string }>>(
    'workspace-delete-folder',
  ),
  /** Moves everything in the old root along. */
  changeRoot: request<
    [change: { newRootPath: string }],
    Outcome<{ setting: ApplicationSettings; movedEntries: number }>
  >('workspace-root:change'),
  /** Deletes everything in the root. */
  clearRoot: request<[], Outcome<{ setting: ApplicationSettings; removedEntries: number }>>('workspace-root:clear'),
  changeDataFolder: request<
    [change: { newDataDir: string }],
    Outcome<{ setting: ApplicationSettings; movedEntries: number }>
  >('data-dir:change'),
  syncWorkspaces: request<[cache: { workspaces: WorkspaceCacheWorkspace[] }], Outcome>(
    'workspace-cache:sync-workspaces',
  ),
  syncAppInstances: request<[cache: { appInstances: WorkspaceCacheAppInstance[] }], Outcome>(
    'workspace-cache:sync-app-instances',
  ),
}

export interface CloudRequest {
  /** Relative to the cloud's address, or absolute. */
  url: string
  method?: string
  params?: Record<string, unknown>
  data?: unknown
  headers?: Record<string, string>
  timeout?: number
}

export const utility = {
  encrypt: request<[value: unknown], string>('aes:encrypt'),
  decrypt: request<[text: string], string>('aes:decrypt'),
  tryCipher: request<[], Record<'encrypt' | 'decrypt' | 'noCompresseEncrypt' | 'noCompresseDecrypt', string>>(
    'aes:debug',
  ),
  /** The cloud's answer, or `{ error }`. */
  requestCloud: request<[cloudRequest: CloudRequest | string], unknown>('http:request'),
}

export const updater = {
  check: request<[], void>('updater:check'),
  install: request<[], void>('updater:install'),
  getCurrentVersion: request<[], string>('updater:get-current-version'),
}

/** How the channels of browser and executor answer. */
export type BrowserOutcome = { status: 'success'; message?: string } | { status: 'error'; message: string }

/** Chrome for building flows and signing in to web sites, and the program that runs apps in it. */
export const playwright = {
  /** Does nothing when the browser of the flow editor is open. */
  runBrowser: request<
    [
      browser?: {
        wkpCode?: string
        remoteDebugPort?: number
        user_data_folder?: string
        url?: string
        loadExtensions?: boolean
      },
    ],
    BrowserOutcome
  >('playwright:run-browser'),
  closeFlowchart: request<[], BrowserOutcome>('playwright:close-flowchart'),
  /** Opens a page in the partner's own browser profile, so that the user can sign in there. */
  runAuth: request<[page: { url: string; wkpCode: string; appCode?: string; userDir?: string }], BrowserOutcome>(
    'playwright:run-auth',
  ),
  runActuator: request<[run?: Partial<RunQueueRequest>], BrowserOutcome>('playwright:run-actuator'),
  /** Ends the partner's app run. */
  stopActuator: request<[partner: { wkpCode: string }], BrowserOutcome>('playwright:stop-actuator'),
  getRunningInstances: request<[], RunningAppInstance[]>('playwright:get-running-instances'),
  /** Where the flow editor finds the designer server. */
  getDesignerPort: request<[], number>('playwright:get-designer-port'),
  /** What it shows there, as its socket's subprotocol. */
  getDesignerSecret: request<[], string>('playwright:get-designer-secret'),
}

export interface SocketOutcome {
  success: boolean
  message: string
}

/** The connection over which the cloud starts app runs. */
export const socket = {
  connect: request<[], SocketOutcome>('socket:connect'),
  disconnect: request<[], SocketOutcome>('socket:disconnect'),
  sendMessage: request<[message: { event: string; data?: unknown }], SocketOutcome | undefined>('socket:send-message'),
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
