import { spawn } from 'node:child_process'
import { chmod, mkdir, rename, rm } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { createShellEvent } from './shell-event'
import type { ShellApp, ShellUpdater, UpdateProgress } from './types'
import type { Installer } from './update-feed'

export interface UpdaterOptions {
  app: Pick<ShellApp, 'version' | 'path' | 'quit' | 'onQuit' | 'relaunch'>
  /** The maker's Ed25519 key as PEM; KORVANE_UPDATE_KEY unless given. */
  publicKey?: string
  /** "linux-x64", "win32-x64", … */
  system?: string
  /** Starts the installer, which outlives this process. */
  startInstaller?: (file: string, args: readonly string[], onFailure: (error: Error) => void) => void
}

/** The updater is made before Chromium starts, and most starts never need more of it. */
const loadFeed = () => import('./update-feed')

export function isNewerVersion(version: string, than: string): boolean {
  const numbers = (text: string) => text.split('.').map(part => Number.parseInt(part, 10) || 0)
  const current = numbers(than)
  for (const [index, part] of numbers(version).entries()) {
    const other = current[index] ?? 0
    if (part !== other) return part > other
  }
  return false
}

/** Looks for releases in a signed feed. Nothing that the maker did not sign is ever kept or installed. */
export function createUpdater(options: UpdaterOptions): ShellUpdater {
  const { app, system = `${process.platform}-${process.arch}`, startInstaller = startAlone } = options
  const publicKey = options.publicKey ?? process.env.KORVANE_UPDATE_KEY

  const error = createShellEvent<Error>()
  const checking = createShellEvent()
  const available = createShellEvent<{ version: string; releaseDate?: string; releaseNotes?: string }>()
  const notAvailable = createShellEvent<{ version: string }>()
  const progress = createShellEvent<UpdateProgress>()
  const downloaded = createShellEvent<{ version: string }>()

  let isBusy = false
  let ready: { file: string; sha512: string } | undefined
  let wanted: { silent: boolean; restart: boolean } | undefined

  const fail = (cause: unknown) => error.fire(cause instanceof Error ? cause : new Error(String(cause)))

  /** Answers what to download, if anything. */
  const look = async (): Promise<{ version: string; installer: Installer } | undefined> => {
    checking.fire()
    if (!updater.feed) throw new Error('没有设置更新地址，无法检查更新。')
    const { readFeed } = await loadFeed()
    const release = await readFeed(updater.feed, publicKey)
    if (!release || !isNewerVersion(release.version, app.version)) {
      notAvailable.fire({ version: app.version })
      return undefined
    }
    const { version, releaseDate, releaseNotes, installers } = release
    const installer = installers[system]
    if (!installer) throw new Error(`新版本 ${version} 没有适用于本系统（${system}）的安装程序。`)
    ready = undefined
    available.fire({ version, releaseDate, releaseNotes })
    return updater.automaticDownload ? { version, installer } : undefined
  }

  const download = async (version: string, installer: Installer) => {
    const { fetchInstaller, sha512Of } = await loadFeed()
    const folder = join(app.path('userData'), 'updates')
    const file = join(folder, `korvane-${version}${extname(new URL(installer.url).pathname)}`)
    // An installer that the user has not run yet serves again after the next start.
    if ((await sha512Of(file)) !== installer.sha512) {
      await rm(folder, { recursive: true, force: true })
      await mkdir(folder, { recursive: true, mode: 0o700 })
      await fetchInstaller(installer, `${file}.part`, progress.fire)
      await chmod(`${file}.part`, 0o700)
      await rename(`${file}.part`, file)
    }
    ready = { file, sha512: installer.sha512 }
  }

  // The ordered quit ends the process itself, so this event is the last moment: everything is saved and closed.
  app.onQuit(() => {
    const install = wanted ?? (updater.installOnQuit ? { silent: true, restart: false } : undefined)
    if (!ready || !install) return
    const args = [`--wait-for=${process.pid}`]
    if (install.silent) args.push('--silent')
    if (install.restart) args.push('--restart')
    updater.logger?.info('[updater] starts the installer', ready.file)
    startInstaller(ready.file, args, cause => {
      updater.logger?.error('[updater] the installer could not be started', cause)
      // Whoever wanted the new version keeps at least this one.
      if (install.restart) app.relaunch()
    })
  })

  const updater: ShellUpdater = {
    feed: '',
    automaticDownload: true,
    installOnQuit: true,
    logger: undefined,
    async check() {
      if (isBusy) return
      isBusy = true
      const end = (report: () => void) => {
        isBusy = false
        report()
      }
      try {
        const next = await look()
        if (!next) return end(() => {})
        // The check is answered; the download goes on and reports by events.
        void download(next.version, next.installer).then(
          () => end(() => downloaded.fire({ version: next.version })),
          cause => end(() => fail(cause)),
        )
      } catch (cause) {
        end(() => fail(cause))
      }
    },
    quitAndInstall(install) {
      const quitWhenIntact = async () => {
        const { sha512Of } = await loadFeed()
        if (!ready || (await sha512Of(ready.file)) !== ready.sha512) {
          ready = undefined
          throw new Error('安装程序不存在或已损坏，请重新检查更新。')
        }
        wanted = install
        app.quit()
      }
      quitWhenIntact().catch(fail)
    },
    onError: error.event,
    onChecking: checking.event,
    onAvailable: available.event,
    onNotAvailable: notAvailable.event,
    onProgress: progress.event,
    onDownloaded: downloaded.event,
  }
  return updater
}

function startAlone(file: string, args: readonly string[], onFailure: (error: Error) => void): void {
  spawn(file, args, { detached: true, stdio: 'ignore' }).once('error', onFailure).unref()
}
