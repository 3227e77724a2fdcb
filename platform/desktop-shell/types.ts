// The desktop shell as the main process sees it. `chromium.ts` drives the system's Chromium,
// `in-memory.ts` keeps the same contract for tests.

export type Unsubscribe = () => void

/** A named event with one payload; subscribing gives back what ends the subscription. */
export type ShellEvent<T = void> = (listener: (payload: T) => void) => Unsubscribe

/** Lets a listener stop what is about to happen (quit, close). */
export interface Preventable {
  readonly prevented: boolean
  prevent(): void
}

export interface ProcessGone {
  /** "GPU", "Utility", "Page", … "Browser" is told before its windows report that they have closed. */
  type: string
  /** "crashed", "killed", "oom", "launch-failed", "clean-exit", … */
  reason: string
  exitCode: number
  /** What else is known of the cause, for the log. */
  detail?: string
}

export type ShellPathName = 'userData' | 'home' | 'logs'

export interface ShellApp {
  readonly isPackaged: boolean
  /** The folder that holds the program's own files. */
  readonly appPath: string
  readonly resourcesPath: string
  readonly version: string
  readonly shellVersion: string
  readonly platform: NodeJS.Platform
  path(name: ShellPathName): string
  whenReady(): Promise<void>
  /** The first window is there. It asks the user for patience, also while the main process is too busy to. */
  whenOpened(): Promise<void>
  /** False when another process of this user already holds the lock; that process then sees `onSecondInstance`. */
  lockSingleInstance(): boolean
  /** Fires before-quit, closes the windows (each may refuse), then fires quit. */
  quit(): void
  /** Skips before-quit but still fires quit. */
  exit(code: number): void
  /** Starts the program again once this process has ended. */
  relaunch(args?: readonly string[]): void
  /** To the process that has started this one over a channel, if there is one. */
  tellStarter(message: object): void
  setUserModelId(id: string): void
  show(): void
  focus(): void
  /** Modal; works before the shell is ready. */
  showErrorBox(title: string, text: string): void
  disableHardwareAcceleration(): void
  appendSwitch(name: string, value?: string): void
  hasSwitch(name: string): boolean
  readonly onSecondInstance: ShellEvent
  readonly onActivate: ShellEvent
  readonly onAllWindowsClosed: ShellEvent
  readonly onBeforeQuit: ShellEvent<Preventable>
  readonly onQuit: ShellEvent<{ exitCode: number }>
  readonly onProcessGone: ShellEvent<ProcessGone>
}

export interface Size {
  width: number
  height: number
}

export interface Rectangle extends Size {
  x: number
  y: number
}

export interface PageOptions {
  /** Which bridge script runs before the page's own scripts; none gives a page without any API. */
  bridgeScript?: string
  sandbox?: boolean
  isolation?: boolean
  scripts?: boolean
  backgroundThrottling?: boolean
  /** For a view that only loads: it can never be shown. */
  unseen?: boolean
  /** Plain data the bridge reads before any page script runs. */
  initialData?: Readonly<Record<string, unknown>>
}

export interface WindowOptions extends Partial<Size> {
  title?: string
  minWidth?: number
  minHeight?: number
  frame?: boolean
  /** macOS: the page draws below the title bar, the window buttons stand at this place. */
  hiddenTitleBar?: { buttonPosition: { x: number; y: number } }
  show?: boolean
  icon?: string
  sizeCountsContent?: boolean
  largerThanScreen?: boolean
  /** Keeps the window's size, and whether it is maximised, for the next start. */
  placeFile?: string
  page?: PageOptions
}

export interface ShellPage {
  readonly id: number
  /** Settles when the page has loaded. */
  load(url: string): Promise<void>
  loadFile(path: string, hash?: string): Promise<void>
  reload(): void
  url(): string
  title(): string
  canGoBack(): boolean
  goBack(): void
  canGoForward(): boolean
  goForward(): void
  /** Pushes to the page; a page that is gone or has no bridge receives nothing. */
  send(channel: string, ...args: unknown[]): void
  run(script: string): Promise<unknown>
  /** The visible page, or a part of it, as PNG. */
  capture(area?: Rectangle): Promise<Uint8Array>
  close(): void
  isDestroyed(): boolean
  readonly onLoadFinished: ShellEvent
  readonly onNavigatedInPage: ShellEvent<{ url: string }>
  /** The page asked for a new window, or a link leads away from it. Neither ever happens; the address is handed over. */
  readonly onWindowRequested: ShellEvent<{ url: string }>
  readonly onTitleChanged: ShellEvent<{ title: string }>
}

export interface ShellView {
  readonly page: ShellPage
  setBounds(bounds: Rectangle): void
}

export interface ShellWindow {
  readonly id: number
  readonly page: ShellPage
  show(): void
  hide(): void
  focus(): void
  /** Asks; `onClose` may refuse. The system's button asks too, unless the page hasn't loaded yet or has crashed. */
  close(): void
  /** Does not ask. */
  destroy(): void
  minimize(): void
  restore(): void
  maximize(): void
  unmaximize(): void
  isVisible(): boolean
  isMinimized(): boolean
  isMaximized(): boolean
  isDestroyed(): boolean
  contentSize(): Size
  /** The last view added lies on top. */
  addView(view: ShellView): void
  removeView(view: ShellView): void
  readonly onReadyToShow: ShellEvent
  readonly onClose: ShellEvent<Preventable>
  readonly onClosed: ShellEvent
  readonly onResize: ShellEvent
  readonly onMaximize: ShellEvent
  readonly onUnmaximize: ShellEvent
}

export interface ShellWindows {
  create(options: WindowOptions): ShellWindow
  createView(options?: PageOptions): ShellView
  all(): readonly ShellWindow[]
  of(page: ShellPage): ShellWindow | undefined
  /** Every page of the program: windows and views. */
  allPages(): readonly ShellPage[]
}

export interface ChannelEvent {
  readonly page: ShellPage
}

// biome-ignore lint/suspicious/noExplicitAny: each channel declares its own arguments; the contract of common/ipc types them.
export type ChannelHandler = (event: ChannelEvent, ...args: any[]) => unknown

/** Requests from pages. Plain data with bytes; a failure carries its message only. */
export interface ShellChannels {
  handle(channel: string, handler: ChannelHandler): void
  removeHandler(channel: string): void
  /** Settles when the last requests of pages that have just closed are handled, or have taken too long. */
  drain(): Promise<void>
}

export interface FileFilter {
  name: string
  extensions: readonly string[]
}

export interface OpenDialogOptions {
  title?: string
  defaultPath?: string
  filters?: readonly FileFilter[]
  pick: 'files' | 'folder'
  several?: boolean
  createFolder?: boolean
}

export interface SaveDialogOptions {
  title?: string
  defaultPath?: string
  filters?: readonly FileFilter[]
}

export interface ShellDialogs {
  /** Nothing when the user cancels. */
  open(parent: ShellWindow | undefined, options: OpenDialogOptions): Promise<readonly string[] | undefined>
  save(parent: ShellWindow | undefined, options: SaveDialogOptions): Promise<string | undefined>
}

export type MenuRole = 'about' | 'hide' | 'quit' | 'cut' | 'copy' | 'paste' | 'selectAll'

export type MenuItem =
  | { separator: true }
  | { label: string; shortcut?: string; role: MenuRole }
  | { label: string; shortcut?: string; click: () => void }
  | { label: string; items: readonly MenuItem[] }

export interface TrayOptions {
  icon: string
  tooltip: string
  menu: readonly { label: string; click: () => void }[]
}

export interface ShellTray {
  /** Whether the user can really see the icon. False at first, and for ever where the system has no tray. */
  isShown(): boolean
  readonly onShownChanged: ShellEvent<boolean>
  /** Also for a double click. */
  readonly onClick: ShellEvent
}

export interface ShellMenus {
  setApplicationMenu(items: readonly MenuItem[]): void
  createTray(options: TrayOptions): ShellTray
}

export interface ShellSystem {
  openExternal(url: string): Promise<void>
  /** Answers an error text, empty when the path was opened. */
  openPath(path: string): Promise<string>
  showItemInFolder(path: string): void
  prefersDark(): boolean
  /** The program's own executable, able to run a plain script file as a child process. */
  readonly scriptHost: { command: string; args: readonly string[]; env: Readonly<Record<string, string>> }
  readonly onSuspend: ShellEvent
  readonly onResume: ShellEvent
}

export interface ShellImage {
  isEmpty(): boolean
  size(): Size
  resize(size: Partial<Size>): Promise<ShellImage>
  toPng(): Promise<Uint8Array>
  toJpeg(quality: number): Promise<Uint8Array>
}

export interface ShellImages {
  /** PNG, JPEG, GIF, WebP and ICO; undecodable bytes give an empty image. */
  decode(bytes: Uint8Array): Promise<ShellImage>
}

export interface UpdateLogger {
  info(...args: unknown[]): void
  warn(...args: unknown[]): void
  error(...args: unknown[]): void
}

export interface UpdateProgress {
  percent: number
  transferred: number
  total: number
  bytesPerSecond: number
}

export interface ShellUpdater {
  /** The address that tells of releases. */
  feed: string
  automaticDownload: boolean
  installOnQuit: boolean
  logger: UpdateLogger | undefined
  check(): Promise<void>
  quitAndInstall(options: { silent: boolean; restart: boolean }): void
  readonly onError: ShellEvent<Error>
  readonly onChecking: ShellEvent
  readonly onAvailable: ShellEvent<{ version: string; releaseDate?: string; releaseNotes?: string }>
  readonly onNotAvailable: ShellEvent<{ version: string }>
  readonly onProgress: ShellEvent<UpdateProgress>
  readonly onDownloaded: ShellEvent<{ version: string }>
}

export interface DesktopShell {
  readonly app: ShellApp
  readonly windows: ShellWindows
  readonly channels: ShellChannels
  readonly dialogs: ShellDialogs
  readonly menus: ShellMenus
  readonly system: ShellSystem
  readonly images: ShellImages
  readonly updater: ShellUpdater
}
