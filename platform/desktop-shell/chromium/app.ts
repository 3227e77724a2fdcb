/*
 * Runs the program's life around one Chromium process: start, single-instance lock, quitting, exit
 * and restart. Events from the browser and its windows come in through the constructor and are
 * passed on as shell events. quit() asks listeners and windows first and goes on to exit() only
 * when all agree; exit() asks nobody. Two flags, asking and ending, keep these paths from running
 * into each other, and nextStart carries a wanted restart to the very end of exit().
 */
import { spawn } from 'node:child_process'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { APP_VERSION, App_Name } from '../../../common/app-constants'
import { environmentWithSecrets } from '../../own-secrets'
import { createShellEvent, mayProceed } from '../shell-event'
import type { Preventable, ProcessGone, ShellApp, ShellPathName } from '../types'
import type { Browser } from './browser'
import { showErrorBox } from './error-box'
import { type InstanceLock, lockInstance } from './instance-lock'
import type { ChromiumWindows } from './windows'

export interface AppFolders {
  appPath: string
  resourcesPath: string
  userData: string
}

/** Chromium's command line as far as the program decides it. */
export type Switches = Map<string, string | undefined>

/** The program's life from start to end. */
export class ChromiumApp implements ShellApp {
  readonly isPackaged = true
  readonly version = APP_VERSION
  readonly platform = process.platform
  readonly appPath: string
  readonly resourcesPath: string
  private readonly secondInstance = createShellEvent()
  private readonly activate = createShellEvent()
  private readonly allWindowsClosed = createShellEvent()
  private readonly beforeQuit = createShellEvent<Preventable>()
  private readonly quitting = createShellEvent<{ exitCode: number }>()
  private readonly processGone = createShellEvent<ProcessGone>()
  private lock: InstanceLock | undefined
  private nextStart: readonly string[] | undefined
  private asking = false
  private ending = false

  readonly onSecondInstance = this.secondInstance.event
  readonly onActivate = this.activate.event
  readonly onAllWindowsClosed = this.allWindowsClosed.event
  readonly onBeforeQuit = this.beforeQuit.event
  readonly onQuit = this.quitting.event
  readonly onProcessGone = this.processGone.event

  constructor(
    private readonly folders: AppFolders,
    private readonly headless: boolean,
    private readonly switches: Switches,
    private readonly browser: Browser,
    private readonly windows: ChromiumWindows,
  ) {
    this.appPath = folders.appPath
    this.resourcesPath = folders.resourcesPath
    browser.onProcessGone(gone => this.processGone.fire(gone))
    browser.onStartFailed(({ lastLines }) => {
      if (this.ending) return
      this.showErrorBox(`${App_Name} 启动失败`, `浏览器 Chromium 无法启动。\n${lastLines.join('\n')}`)
      this.exit(1)
    })
    windows.onPageGone(gone => this.processGone.fire(gone))
    // Windows that close because quit() or exit() is under way don't count as the user closing the
    // last one, so listeners aren't told in the middle of an ending.
    windows.onAllClosed(() => {
      if (!this.asking && !this.ending) this.allWindowsClosed.fire()
    })
  }

  /**
   * Just "Chromium" until the browser has answered with its version.
   */
  get shellVersion(): string {
    return this.browser.product
  }

  path(name: ShellPathName): string {
    if (name === 'home') return homedir()
    return name === 'logs' ? join(this.folders.userData, 'logs') : this.folders.userData
  }

  /** Starts Chromium but doesn't wait for its window: the main process prepares its services meanwhile. */
  async whenReady(): Promise<void> {
    // Signals are handled only after a successful start; when the start fails, the error goes to
    // the caller and no handler is set.
    await this.browser.start()
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, () => this.quit())
  }

  whenOpened(): Promise<void> {
    return this.windows.opened
  }

  /**
   * May be called again: a lock once held is kept, and a failed try is repeated.
   */
  lockSingleInstance(): boolean {
    this.lock ??= lockInstance(this.folders.userData, () => this.secondInstance.fire())
    return this.lock !== undefined
  }

  quit(): void {
    // Listeners may ask to quit again, such as the main window when it closes.
    if (this.asking || this.ending) return
    this.asking = true
    // The order matters: a refusal from a beforeQuit listener leaves the windows untouched. If a
    // window refuses, the program stays, and with asking reset a later quit() asks anew.
    const agreed = mayProceed(this.beforeQuit) && this.windows.closeAll()
    this.asking = false
    if (agreed) this.exit(0)
  }

  /**
   * The first call decides the code: exit(0) after exit(1) does nothing.
   */
  exit(code: number): void {
    if (this.ending) return
    this.ending = true
    this.quitting.fire({ exitCode: code })
    // Runs even if closing fails. The lock goes only after Chromium's close has settled, and
    // before a next process starts, which would otherwise find it held.
    void this.browser.close().finally(() => {
      this.lock?.release()
      if (this.nextStart && process.send) {
        // Whoever started this process over a channel also starts the next one, and keeps what runs beside it.
        process.send({ restart: this.nextStart }, () => process.exit(code))
        return
      }
      if (this.nextStart) {
        const env = environmentWithSecrets()
        // Started as "node --flag main.js a", execArgv holds "--flag" and nextStart "main.js a",
        // so the same command runs again. Detached and unreferenced, the new process outlives this
        // one.
        spawn(process.execPath, [...process.execArgv, ...this.nextStart], {
          env,
          detached: true,
          stdio: 'inherit',
        }).unref()
      }
      process.exit(code)
    })
  }

  tellStarter(message: object): void {
    // Without a listener, a starter that has gone would be an uncaught error.
    if (process.connected) process.send?.(message, undefined, undefined, () => {})
  }

  /**
   * Only notes the arguments; the new process starts in exit(). They must begin with the script's
   * path, as the default does.
   */
  relaunch(args: readonly string[] = process.argv.slice(1)): void {
    this.nextStart = args
  }

  /** Windows groups the windows by Chromium's own id; nothing can change that from outside. */
  setUserModelId(): void {}

  show(): void {
    for (const window of this.windows.all()) window.show()
  }

  focus(): void {
    this.windows.all()[0]?.focus()
  }

  showErrorBox(title: string, text: string): void {
    showErrorBox(title, text, this.headless)
  }

  disableHardwareAcceleration(): void {
    this.appendSwitch('disable-gpu')
  }

  /**
   * Read each time Chromium is launched, so a switch added later counts from the next launch.
   * Without a value, "disable-gpu" becomes "--disable-gpu".
   */
  appendSwitch(name: string, value?: string): void {
    this.switches.set(name, value)
  }

  /**
   * Asks for the key, since a switch without a value is stored as undefined.
   */
  hasSwitch(name: string): boolean {
    return this.switches.has(name)
  }
}
