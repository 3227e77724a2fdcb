import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { localeFallback } from './locale-fallback'
import { createShellEvent } from './shell-event'
import { LINUX_TRAY, MACOS_TRAY, WINDOWS_TRAY } from './tray-scripts'
import type { ShellTray, TrayOptions } from './types'

export interface TraySurroundings {
  headless: boolean
  platform?: NodeJS.Platform
  env?: NodeJS.ProcessEnv
}

interface TrayProgram {
  command: string
  args: readonly string[]
  env?: Record<string, string>
}

/** An icon in the system's tray, shown by a child program that ends with this process. If that fails, there is no tray. */
export function createTray(options: TrayOptions, surroundings: TraySurroundings): ShellTray {
  const { headless, platform = process.platform, env = process.env } = surroundings
  const click = createShellEvent()
  const shownChanged = createShellEvent<boolean>()
  let isShown = false

  const setShown = (shown: boolean) => {
    if (shown === isShown) return
    isShown = shown
    shownChanged.fire(shown)
  }
  const hear = (line: string) => {
    if (line === 'shown' || line === 'hidden') setShown(line === 'shown')
    else if (line === 'click') click.fire()
    else if (/^\d+$/.test(line)) options.menu[Number(line)]?.click()
  }
  if (!headless) {
    const program = trayProgram(options, platform, env)
    const child = spawn(program.command, program.args, {
      env: { ...env, ...program.env },
      stdio: ['pipe', 'pipe', 'ignore'],
      // Ctrl+C in the terminal is meant for us: the icon stays until the quit is through.
      detached: process.platform !== 'win32',
      windowsHide: true,
    })
    child.on('error', () => setShown(false)).once('close', () => setShown(false))
    createInterface({ input: child.stdout }).on('line', hear)
  }
  return { isShown: () => isShown, onShownChanged: shownChanged.event, onClick: click.event }
}

function trayProgram(
  { icon, tooltip, menu }: TrayOptions,
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv,
): TrayProgram {
  const labels = menu.map(({ label }) => label)
  const request = JSON.stringify({ icon, tooltip, labels })
  if (platform === 'darwin') return { command: 'osascript', args: ['-l', 'JavaScript', '-e', MACOS_TRAY, request] }
  if (platform === 'win32') {
    const args = ['-NoProfile', '-NonInteractive', '-STA', '-Command', WINDOWS_TRAY]
    return { command: 'powershell.exe', args, env: { KORVANE_TRAY: request } }
  }
  // "|" parts the items, and "!" a label from its command.
  const items = labels.map((label, index) => `${label.replace(/[|!]/g, ' ')}!echo ${index}`).join('|')
  const look = [`--image=${icon}`, '--icon-size=48', `--text=${tooltip}`]
  const yad = ['yad', '--notification', '--no-middle', ...look, '--command=echo click', `--menu=${items}`]
  return {
    command: 'python3',
    args: ['-I', '-S', '-c', LINUX_TRAY, ...yad],
    // Wayland has no such icons of its own; its panels take those of X11.
    env: { ...localeFallback(env, platform), GDK_BACKEND: 'x11' },
  }
}
