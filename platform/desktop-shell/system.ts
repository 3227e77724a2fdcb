import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { errorText } from '../../common/error-text'
import { type RunProgram, runProgram } from './run-program'
import { watchSleep } from './sleep-watch'
import type { ShellSystem } from './types'

export interface SystemOptions {
  platform?: NodeJS.Platform
  run?: RunProgram
  /** Reads a setting of the system through one of its programs; fails when there is none. */
  readSetting?: (command: string, args: readonly string[]) => string
  warn?: (text: string, error: unknown) => void
}

// xdg-open ends at once or, when it starts the program itself, only with that program.
const STARTED_AFTER_MS = 1_500

const OPEN_WINDOWS_PATH = "$ErrorActionPreference = 'Stop'; Invoke-Item -LiteralPath $env:KORVANE_PATH"

const readSystemSetting = (command: string, args: readonly string[]) =>
  execFileSync(command, args, {
    encoding: 'utf8',
    timeout: 500,
    stdio: ['ignore', 'pipe', 'ignore'],
    windowsHide: true,
  })

export function createSystem(options: SystemOptions = {}): ShellSystem {
  const { platform = process.platform, run = runProgram, readSetting = readSystemSetting } = options
  const warn = options.warn ?? ((text, error) => console.warn(text, error))

  const start = async (command: string, args: readonly string[], env?: Record<string, string>) => {
    const { code } = await run(command, args, { env, letGoAfter: STARTED_AFTER_MS })
    if (code) throw new Error(`${command}: ${code}`)
  }
  const opener = platform === 'darwin' ? 'open' : 'xdg-open'

  const openPath = async (path: string) => {
    const target = resolve(path)
    if (!existsSync(target)) return `找不到文件：${target}`
    try {
      if (platform !== 'win32') await start(opener, [target])
      else {
        const args = ['-NoProfile', '-NonInteractive', '-Command', OPEN_WINDOWS_PATH]
        await start('powershell.exe', args, { KORVANE_PATH: target })
      }
      return ''
    } catch (error) {
      return `系统没有能打开此文件的程序：${target}（${errorText(error)}）`
    }
  }

  const showInFolder = async (target: string) => {
    if (platform === 'darwin') return start('open', ['-R', target])
    if (platform === 'win32') {
      // Explorer reads its quotes in its own way and ends with 1 even when all went well.
      await run('explorer.exe', [`/select,"${target}"`], { verbatim: true, letGoAfter: STARTED_AFTER_MS })
      return
    }
    // A comma would begin the next address of the list.
    const address = pathToFileURL(target).href.replaceAll(',', '%2C')
    const manager = 'org.freedesktop.FileManager1'
    const call = ['--session', '--print-reply', `--dest=${manager}`, '/org/freedesktop/FileManager1']
    try {
      await start('dbus-send', [...call, `${manager}.ShowItems`, `array:string:${address}`, 'string:'])
    } catch {
      // A file manager without this service still opens the folder.
      await start(opener, [dirname(target)])
    }
  }

  return {
    async openExternal(url) {
      // A parsed address begins with its scheme, never with a dash that a program would take for an option.
      const { href } = new URL(url)
      if (platform === 'win32') await start('rundll32.exe', ['url.dll,FileProtocolHandler', href])
      else await start(opener, [href])
    },
    openPath,
    showItemInFolder(path) {
      showInFolder(resolve(path)).catch(error => warn('[desktop-shell] The file manager could not be opened.', error))
    },
    prefersDark() {
      try {
        if (platform === 'darwin')
          return readSetting('defaults', ['read', '-g', 'AppleInterfaceStyle']).includes('Dark')
        if (platform === 'win32') {
          const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize'
          return /0x0\s*$/.test(readSetting('reg.exe', ['query', key, '/v', 'AppsUseLightTheme']))
        }
        return readSetting('gsettings', ['get', 'org.gnome.desktop.interface', 'color-scheme']).includes('dark')
      } catch {
        // macOS has the setting only while it is dark, and other desktops may not know it.
        return false
      }
    },
    scriptHost: { command: process.execPath, args: [], env: {} },
    ...watchSleep(),
  }
}
