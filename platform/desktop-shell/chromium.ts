import { homedir } from 'node:os'
import { join } from 'node:path'
import { App_Name, PAGE_ORIGIN } from '../../common/app-constants'
import { ChromiumApp, type Switches } from './chromium/app'
import { Browser } from './chromium/browser'
import { PageChannels } from './chromium/page-channels'
import { PageServer } from './chromium/page-server'
import { runsHeadless } from './chromium/runs-headless'
import { ChromiumWindows } from './chromium/windows'
import { createMenus } from './menus'
import { SHELL_CHANNELS } from './page-messages'
import { createSystem } from './system'
import type { DesktopShell, ShellDialogs } from './types'
import { createUpdater } from './updater'

export interface ChromiumShellOptions {
  /** The folder that holds the program's own files. */
  appPath: string
  /** The built pages; `dist/pages` below the program's folder unless given. */
  pagesFolder?: string
  resourcesPath?: string
}

/** The desktop shell over the system's Chromium: one app window for each window, pages from a small local server. */
export function createChromiumShell({ appPath, ...options }: ChromiumShellOptions): DesktopShell {
  const userData = process.env.KORVANE_USER_DATA ?? defaultUserData()
  const headless = runsHeadless()
  if (headless && process.env.KORVANE_HEADLESS !== '1')
    console.info(`No display found: ${App_Name} runs without a visible window.`)
  const switches: Switches = new Map()

  const channels = new PageChannels()
  const server = new PageServer(options.pagesFolder ?? join(appPath, 'dist', 'pages'), (request, socket, head) =>
    channels.upgrade(request, socket, head),
  )
  // A Chromium that is started again finds the same server.
  let port: number | undefined
  const browser = new Browser(async () => {
    port ??= await server.listen()
    return {
      profile: join(userData, 'chromium'),
      headless,
      args: [...pageSwitches(port), ...debugSwitches(), ...writeSwitches(switches)],
    }
  })
  const windows = new ChromiumWindows(browser, headless, { channels, server })
  const resourcesPath = options.resourcesPath ?? join(appPath, 'resources')
  const app = new ChromiumApp({ appPath, resourcesPath, userData }, headless, switches, browser, windows)
  const system = createSystem()

  // Chromium starts only once this file has loaded. Whatever brings a package along is loaded when it is first used.
  for (const channel of Object.values(SHELL_CHANNELS)) {
    channels.handle(channel, async ({ page }, ...args) => {
      const { answerShellRequest } = await import('./chromium/shell-requests')
      return answerShellRequest(channel, args, page, system)
    })
  }
  let dialogs: Promise<ShellDialogs> | undefined
  const loadDialogs = () => {
    dialogs ??= import('./dialogs').then(({ createDialogs }) => createDialogs())
    return dialogs
  }

  return {
    app,
    windows,
    channels,
    dialogs: {
      open: async (...request) => (await loadDialogs()).open(...request),
      save: async (...request) => (await loadDialogs()).save(...request),
    },
    menus: createMenus(headless),
    system,
    images: {
      decode: async bytes => (await import('./images')).createImages().decode(bytes),
    },
    updater: createUpdater({ app }),
  }
}

/** The pages' origin never changes, whatever port was free: what they store in the browser hangs on it. */
const pageSwitches = (port: number) => [
  `--host-resolver-rules=MAP ${new URL(PAGE_ORIGIN).hostname}:80 127.0.0.1:${port}`,
  // Answers go on arriving while the window is covered or minimised.
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
]

const debugSwitches = () =>
  process.env.KORVANE_DEBUG_PORT ? [`--remote-debugging-port=${process.env.KORVANE_DEBUG_PORT}`] : []

const writeSwitches = (switches: Switches) =>
  [...switches].map(([name, value]) => (value === undefined ? `--${name}` : `--${name}=${value}`))

function defaultUserData(): string {
  const home = homedir()
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support', App_Name)
  if (process.platform === 'win32') return join(process.env.APPDATA ?? join(home, 'AppData', 'Roaming'), App_Name)
  return join(process.env.XDG_CONFIG_HOME || join(home, '.config'), App_Name)
}
