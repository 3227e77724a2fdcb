/*
 * Implements the shell interfaces with plain arrays, maps and shell events, so that a test can
 * raise what the operating system would and read back what the program asked for. Each `create`
 * function keeps its state in a closure and returns one object with both sides: the methods the
 * program calls, and the records and `fire` methods for the test. App and windows also share
 * `life`, through which a quit keeps the windows it closes from reporting that all are closed.
 * Recording arrays are handed out themselves, so a reference taken early also shows later entries.
 */
import { join } from 'node:path'
import { createImages } from './images'
import {
  createInMemoryChannels,
  createInMemoryWindows,
  type InMemoryPage,
  type InMemoryWindows,
} from './in-memory-windows'
import { createShellEvent, mayProceed } from './shell-event'
import type {
  DesktopShell,
  MenuItem,
  OpenDialogOptions,
  Preventable,
  ProcessGone,
  SaveDialogOptions,
  ShellApp,
  ShellChannels,
  ShellDialogs,
  ShellMenus,
  ShellPathName,
  ShellSystem,
  ShellTray,
  ShellUpdater,
  TrayOptions,
  UpdateProgress,
} from './types'

export type { InMemoryPage, InMemoryWindow } from './in-memory-windows'

export interface InMemoryShellOptions {
  /** A temporary folder of the test. `home` and `logs` are folders of that name inside it unless given. */
  userData: string
  home?: string
  logs?: string
  appPath?: string
  resourcesPath?: string
  isPackaged?: boolean
  /**
   * Defaults to the platform the tests run on, so a test whose outcome depends on the platform has
   * to name one.
   */
  platform?: NodeJS.Platform
  /** Another process of this user already holds the single-instance lock. */
  alreadyRuns?: boolean
}

export interface InMemoryApp extends ShellApp {
  readonly switches: ReadonlyMap<string, string | undefined>
  readonly hardwareAcceleration: boolean
  readonly errorBoxes: readonly { title: string; text: string }[]
  /** The arguments of each relaunch asked for. */
  readonly relaunches: readonly (readonly string[])[]
  /** How the process ended; nothing while it runs. */
  readonly exitCode: number | undefined
  /** Settles with the exit code when the program quits or exits. */
  readonly ended: Promise<number>
  fireSecondInstance(): void
  fireActivate(): void
  fireProcessGone(process: ProcessGone): void
}

export interface InMemoryDialogs extends ShellDialogs {
  /** What was asked so far, oldest first. */
  readonly asked: readonly (OpenDialogOptions | SaveDialogOptions)[]
  /** The user's next choice, in order of asking. Without one, the user cancels; an error makes the dialog fail. */
  answerNext(choice: readonly string[] | string | undefined | Error): void
}

export interface InMemoryTray extends ShellTray, TrayOptions {
  /** A panel takes the icon, or goes. */
  setShown(isShown: boolean): void
  click(): void
}

export interface InMemoryMenus extends ShellMenus {
  readonly applicationMenu: readonly MenuItem[]
  readonly trays: readonly InMemoryTray[]
}

export interface InMemorySystem extends ShellSystem {
  /** Addresses handed to the default browser. */
  readonly openedAddresses: readonly string[]
  readonly openedPaths: readonly string[]
  readonly shownInFolder: readonly string[]
  /** What `openPath` answers. */
  openPathError: string
  dark: boolean
  fireSuspend(): void
  fireResume(): void
}

export interface InMemoryUpdater extends ShellUpdater {
  readonly checks: number
  readonly installs: readonly { silent: boolean; restart: boolean }[]
  /** What a check does besides being counted; a failing one makes `check` fail. */
  onCheck: () => void | Promise<void>
  fireError(error: Error): void
  fireChecking(): void
  fireAvailable(update: { version: string; releaseDate?: string; releaseNotes?: string }): void
  fireNotAvailable(update: { version: string }): void
  fireProgress(progress: UpdateProgress): void
  fireDownloaded(update: { version: string }): void
}

export interface InMemoryShell extends DesktopShell {
  readonly app: InMemoryApp
  readonly windows: InMemoryWindows
  readonly channels: ShellChannels & { names(): string[] }
  readonly dialogs: InMemoryDialogs
  readonly menus: InMemoryMenus
  readonly system: InMemorySystem
  readonly updater: InMemoryUpdater
  /** The first window's page. A test that needs no particular window gets one opened here. */
  readonly page: InMemoryPage
}

/** The whole desktop shell for tests: nothing shows, tests play the user and the pages. */
export function createInMemoryShell(options: InMemoryShellOptions): InMemoryShell {
  const { channels, ask } = createInMemoryChannels()
  // One object rather than separate values, because the app changes `quitting` later and the
  // windows' callback has to see the change. The event is made here since the windows need it
  // before the app exists.
  const life = { quitting: false, allWindowsClosed: createShellEvent() }
  const windows = createInMemoryWindows(ask, () => {
    // Windows closed by a quit don't count as the user closing the last one, so listeners hear of
    // it only outside a quit.
    if (!life.quitting) life.allWindowsClosed.fire()
  })
  return {
    app: createApp(options, windows, life),
    windows,
    channels,
    dialogs: createDialogs(),
    menus: createMenus(),
    system: createSystem(),
    images: createImages(),
    updater: createUpdater(),
    // Looked up at each read, so reading can open a window: with none open, the first read creates
    // one and the next read finds it. If the first window closes, a later read gives the page of
    // another.
    get page() {
      return (windows.all()[0] ?? windows.create({ page: { bridgeScript: 'page' } })).page
    },
  }
}

function createApp(
  options: InMemoryShellOptions,
  windows: InMemoryWindows,
  life: { quitting: boolean; allWindowsClosed: ReturnType<typeof createShellEvent<void>> },
): InMemoryApp {
  const secondInstance = createShellEvent()
  const activate = createShellEvent()
  const beforeQuit = createShellEvent<Preventable>()
  const quit = createShellEvent<{ exitCode: number }>()
  const processGone = createShellEvent<ProcessGone>()
  const switches = new Map<string, string | undefined>()
  const errorBoxes: { title: string; text: string }[] = []
  const relaunches: (readonly string[])[] = []
  const paths: Record<ShellPathName, string> = {
    userData: options.userData,
    home: options.home ?? join(options.userData, 'home'),
    logs: options.logs ?? join(options.userData, 'logs'),
  }
  const appPath = options.appPath ?? process.cwd()
  let hardwareAcceleration = true
  let exitCode: number | undefined
  // The promise runs its executor at once, so this is set before `end` can be called.
  let reportEnd: (code: number) => void
  const ended = new Promise<number>(resolve => {
    reportEnd = resolve
  })
  // The first exit code stands: after `exit(3)`, a further `exit(0)` changes nothing and fires no
  // second quit event. The code is stored before the event fires, so that a listener which reads
  // it finds it, and one which exits again is ignored.
  const end = (code: number) => {
    if (exitCode !== undefined) return
    exitCode = code
    quit.fire({ exitCode: code })
    reportEnd(code)
  }

  return {
    isPackaged: options.isPackaged ?? true,
    appPath,
    resourcesPath: options.resourcesPath ?? join(appPath, 'resources'),
    version: '1.0.0',
    shellVersion: '0.0.0',
    platform: options.platform ?? process.platform,
    path: name => paths[name],
    whenReady: async () => {},
    whenOpened: async () => {},
    lockSingleInstance: () => !options.alreadyRuns,
    quit() {
      // `beforeQuit` comes last in this test, so its listeners aren't asked again while a quit is
      // under way or after the end.
      if (exitCode !== undefined || life.quitting || !mayProceed(beforeQuit)) return
      life.quitting = true
      for (const window of windows.all()) window.close()
      // A window that is still listed after `close` calls the quit off. With two windows of which
      // one stays, `quitting` returns to false, the app runs on, and a later `quit` asks the
      // `beforeQuit` listeners anew.
      life.quitting = windows.all().length === 0
      if (life.quitting) end(0)
    },
    // Goes round `beforeQuit` and leaves the windows open, but still fires `onQuit` through `end`.
    // `quitting` stays true, so windows closed afterwards don't fire `onAllWindowsClosed`.
    exit(code) {
      life.quitting = true
      end(code)
    },
    // Only noted, with an empty list when no arguments are given; the app runs on until `quit` or
    // `exit` is called.
    relaunch: (args = []) => void relaunches.push(args),
    tellStarter() {},
    setUserModelId() {},
    show() {},
    focus() {},
    showErrorBox: (title, text) => void errorBoxes.push({ title, text }),
    disableHardwareAcceleration() {
      hardwareAcceleration = false
    },
    appendSwitch: (name, value) => void switches.set(name, value),
    // Asks for the key, not the value, since a switch appended without a value is stored as
    // undefined and still counts as set.
    hasSwitch: name => switches.has(name),
    onSecondInstance: secondInstance.event,
    onActivate: activate.event,
    onAllWindowsClosed: life.allWindowsClosed.event,
    onBeforeQuit: beforeQuit.event,
    onQuit: quit.event,
    onProcessGone: processGone.event,
    switches,
    // A getter, because a plain property would keep the value from when the object was built.
    get hardwareAcceleration() {
      return hardwareAcceleration
    },
    errorBoxes,
    relaunches,
    get exitCode() {
      return exitCode
    },
    ended,
    fireSecondInstance: secondInstance.fire,
    fireActivate: activate.fire,
    fireProcessGone: processGone.fire,
  }
}

function createDialogs(): InMemoryDialogs {
  const asked: (OpenDialogOptions | SaveDialogOptions)[] = []
  const choices: (readonly string[] | string | undefined | Error)[] = []
  // Takes the oldest queued choice; an empty queue gives undefined, which means cancelled. The
  // options are noted before an error is thrown, so a failed dialog also appears in `asked`. A
  // single string becomes a list: 'a.txt' gives ['a.txt'], which `open` returns whole and `save`
  // reduces to 'a.txt'.
  const choose = async (options: OpenDialogOptions | SaveDialogOptions): Promise<readonly string[] | undefined> => {
    asked.push(options)
    const choice = choices.shift()
    if (choice instanceof Error) throw choice
    return typeof choice === 'string' ? [choice] : choice
  }
  return {
    asked,
    // Open and save dialogs draw on the same queue. A queued undefined takes a place in it, so it
    // cancels one dialog and leaves the later choices for those after it.
    answerNext: choice => void choices.push(choice),
    open: (_parent, options) => choose(options),
    save: async (_parent, options) => (await choose(options))?.[0],
  }
}

function createMenus(): InMemoryMenus {
  const trays: InMemoryTray[] = []
  let applicationMenu: readonly MenuItem[] = []
  return {
    trays,
    get applicationMenu() {
      return applicationMenu
    },
    setApplicationMenu(items) {
      applicationMenu = items
    },
    createTray(options) {
      const click = createShellEvent()
      const shownChanged = createShellEvent<boolean>()
      // A new tray counts as not shown until the test calls `setShown`.
      let isShown = false
      const tray: InMemoryTray = {
        ...options,
        isShown: () => isShown,
        setShown(shown) {
          isShown = shown
          // Fires on each call, even when the value is the same as before. The new value is stored
          // first, so a listener that calls `isShown` gets it.
          shownChanged.fire(shown)
        },
        click: click.fire,
        onShownChanged: shownChanged.event,
        onClick: click.event,
      }
      trays.push(tray)
      return tray
    },
  }
}

function createSystem(): InMemorySystem {
  const suspend = createShellEvent()
  const resume = createShellEvent()
  const openedAddresses: string[] = []
  const openedPaths: string[] = []
  const shownInFolder: string[] = []
  // Named so that its methods can read `openPathError` and `dark` when they are called; a test may
  // change either at any time.
  const system: InMemorySystem = {
    openedAddresses,
    openedPaths,
    shownInFolder,
    openPathError: '',
    dark: false,
    async openExternal(url) {
      openedAddresses.push(url)
    },
    async openPath(path) {
      // Noted whatever the answer is, so a path whose opening is made to fail is listed too.
      openedPaths.push(path)
      return system.openPathError
    },
    showItemInFolder: path => void shownInFolder.push(path),
    prefersDark: () => system.dark,
    scriptHost: { command: process.execPath, args: [], env: {} },
    onSuspend: suspend.event,
    onResume: resume.event,
    fireSuspend: suspend.fire,
    fireResume: resume.fire,
  }
  return system
}

function createUpdater(): InMemoryUpdater {
  const error = createShellEvent<Error>()
  const checking = createShellEvent()
  const available = createShellEvent<{ version: string; releaseDate?: string; releaseNotes?: string }>()
  const notAvailable = createShellEvent<{ version: string }>()
  const progress = createShellEvent<UpdateProgress>()
  const downloaded = createShellEvent<{ version: string }>()
  const installs: { silent: boolean; restart: boolean }[] = []
  let checks = 0
  const updater: InMemoryUpdater = {
    feed: '',
    automaticDownload: true,
    installOnQuit: true,
    logger: undefined,
    installs,
    get checks() {
      return checks
    },
    onCheck: () => {},
    async check() {
      // Counted before `onCheck` runs, so that a failing check is counted as well.
      checks += 1
      // Read from the object at each call, so a test can replace `onCheck` between checks. A check
      // fires no events by itself; the test does that, from `onCheck` or directly.
      await updater.onCheck()
    },
    // Records the request and nothing else: the app isn't told to quit.
    quitAndInstall: options => void installs.push(options),
    onError: error.event,
    onChecking: checking.event,
    onAvailable: available.event,
    onNotAvailable: notAvailable.event,
    onProgress: progress.event,
    onDownloaded: downloaded.event,
    fireError: error.fire,
    fireChecking: checking.fire,
    fireAvailable: available.fire,
    fireNotAvailable: notAvailable.fire,
    fireProgress: progress.fire,
    fireDownloaded: downloaded.fire,
  }
  return updater
}
