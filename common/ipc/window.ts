import type { AppCancelResult, AppRunResult, AppRunStatusRecord } from '../apps/app-runs'
import type { WorkspaceContentFileReference, WorkspaceContentRead } from '../content/file-reference'
import type { WorkspaceContentChangedEvent } from '../content/views'
import type { InstallationSettings } from '../installation-settings'
import type { MaterialDetails, WorkspaceMaterialAsset } from '../partners/material'
import type { WorkspaceTaskChange } from '../partners/task'
import type { StoredAttachment, UploadDescriptor } from '../sessions/session-types'
import type { ai, aiDialogs, connectors } from './channels/ai'
import type { UploadInput } from './channels/apps'
import type { desktopSettings } from './channels/desktop-settings'
import type { digitalHumanRuntime, digitalHumanTemplate } from './channels/digital-human'
import type { fileActions, files } from './channels/files'
import type {
  partnerChannels,
  partnerKnowledge,
  partnerMaterials,
  runnableAgent,
  taskTracking,
  workspaceSession,
} from './channels/partners'
import type { RunnableAgentChange, RuntimeSessionChange } from './channels/pushes'
import type { workflows } from './channels/workspace-bridge'
import type { workspaceContent } from './channels/workspace-content'
import type { Api } from './contract'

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
  /** Answers nothing: the main process hears no messages that a page stands still for. */
  sendSync(channel: string, ...args: unknown[]): undefined
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
}

export interface ShellToolkitBridge {
  channel: Pick<GenericChannelBridge, 'invoke' | 'on'>
  process: { platform: string }
  /** Writes a line into the pages' log file. */
  log(level: 'error' | 'warn' | 'info' | 'debug', ...args: unknown[]): void
}

/** Calls the listener with each push; the returned function ends that. */
type Subscribe<T> = (listener: (payload: T) => void) => () => void

/** Agent sessions and what belongs to them: files, sources, office platforms, settings. */
export interface AiApi
  extends Api<typeof ai>,
    Api<typeof aiDialogs>,
    Api<typeof connectors>,
    Omit<Api<typeof workflows>, 'runApp'>,
    Omit<Api<typeof files>, 'storeAttachment'>,
    Api<typeof fileActions> {
  storeAttachment(sessionId: string, attachment: Pick<UploadDescriptor, 'id'>): Promise<StoredAttachment>
  /** These three give null for a run that nobody knows, and on any failure. */
  getAppRunStatus(taskId: string): Promise<AppRunStatusRecord | null>
  getAppRunResult(taskId: string): Promise<AppRunResult | null>
  cancelAppRun(taskId: string): Promise<AppCancelResult | null>
  /** Hears any push channel; `pushes` has their names and arguments. */
  // biome-ignore lint/suspicious/noExplicitAny: a channel reached by its name alone has no types.
  on(channel: string, listener: (...args: any[]) => void): () => void
}

export interface RunnableAgentApi extends Api<typeof runnableAgent> {
  onChanged: Subscribe<RunnableAgentChange>
}

export interface WorkspaceSessionApi
  extends Api<typeof workspaceSession>,
    Api<typeof partnerChannels>,
    Api<typeof partnerKnowledge>,
    Omit<Api<typeof partnerMaterials>, 'addMaterialFromArtifact'> {
  addMaterialFromArtifact(wkpCode: string, artifactId: string, input?: MaterialDetails): Promise<WorkspaceMaterialAsset>
}

export interface WorkspaceTaskTrackingApi extends Api<typeof taskTracking> {
  onChanged: Subscribe<WorkspaceTaskChange>
}

export type DigitalHumanTemplateApi = Api<typeof digitalHumanTemplate>

export interface DigitalHumanRuntimeApi extends Api<typeof digitalHumanRuntime> {
  onChanged: Subscribe<RuntimeSessionChange>
}

export type { WorkspaceContentRead }

type ContentRequests = Api<typeof workspaceContent>

/** A workspace's content. The session says which workspace it is. */
export interface WorkspaceContentApi
  extends Pick<
    ContentRequests,
    'readSource' | 'diff' | 'inspect' | 'getPublicationReadiness' | 'grantReview' | 'publish' | 'listDeliveries'
  > {
  listWorksets(sessionId: string): ReturnType<ContentRequests['listWorksets']>
  openWorkset(sessionId: string, worksetId: string): ReturnType<ContentRequests['openWorkset']>
  getHistory(sessionId: string, worksetId: string, maxRevisions?: number): ReturnType<ContentRequests['getHistory']>
  /** Counted: `onChanged` tells of the workspace until the page has unwatched it as often. */
  watch(sessionId: string): Promise<void>
  unwatch(sessionId: string): Promise<void>
  onChanged: Subscribe<WorkspaceContentChangedEvent>
  readFile(
    sessionId: string,
    reference: WorkspaceContentFileReference,
    mode: WorkspaceContentRead['mode'],
  ): Promise<WorkspaceContentRead>
  openFile(sessionId: string, reference: WorkspaceContentFileReference): Promise<void>
  /** Shows the file in the system's file manager. */
  revealFile(sessionId: string, reference: WorkspaceContentFileReference): Promise<void>
}

export interface DesktopSettingsApi extends Api<typeof desktopSettings> {
  getRuntimeEnvironment(): 'desktop'
  onDefaultPermissionsChanged(listener: () => void): () => void
}

export interface PageHelpers {
  /** Sends a local file to the cloud's public storage. */
  doOssUpload(file: UploadInput): Promise<{ success: true; downloadUrl: string; fileName: string }>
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
  aiApi: AiApi
  runnableAgentApi: RunnableAgentApi
  workspaceSessionApi: WorkspaceSessionApi
  workspaceContentApi: WorkspaceContentApi
  workspaceTaskTrackingApi: WorkspaceTaskTrackingApi
  digitalHumanTemplateApi: DigitalHumanTemplateApi
  digitalHumanRuntimeApi: DigitalHumanRuntimeApi
  desktopSettingsApi: DesktopSettingsApi
}

declare global {
  interface Window extends PageGlobals {}
}
