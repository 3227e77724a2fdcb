import { homedir } from 'node:os'
import { join } from 'node:path'
import { z } from 'zod'
import { App_Name, PAGE_ORIGIN } from '../../common/app-constants'
import { ChromiumApp, type Switches } from './chromium/app'
import { Browser } from './chromium/browser'
import type { ChromiumPage } from './chromium/page'
import { PageChannels } from './chromium/page-channels'
import { PageServer } from './chromium/page-server'
import { ChromiumWindows } from './chromium/windows'
import { createDialogs } from './dialogs'
import { createMenus } from './menus'
import { SHELL_CHANNELS } from './page-messages'
import { createSystem } from './system'
import type { DesktopShell } from './types'
import { createUpdater } from './updater'

export { type Chromium, type ChromiumOptions, findChromium, startChromium } from './chromium/process'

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
  const switches: Switches = new Map()

  const channels = new PageChannels()
  const server = new PageServer(options.pagesFolder ?? join(appPath, 'dist', 'pages'), (request, socket, head) =>
    channels.upgrade(request, socket, head),
  )
  const browser = new Browser(async () => ({
    profile: join(userData, 'chromium'),
    headless,
    args: [...pageSwitches(await server.listen()), ...debugSwitches(), ...writeSwitches(switches)],
  }))
  const windows = new ChromiumWindows(browser, headless, { channels, server })
  const resourcesPath = options.resourcesPath ?? join(appPath, 'resources')
  const app = new ChromiumApp({ appPath, resourcesPath, userData }, headless, switches, browser, windows)
  const system = createSystem()

  channels.handle(SHELL_CHANNELS.openExternal, async (_event, url) => {
    if (WebAddress.safeParse(url).success) await system.openExternal(url)
  })
  // Only our own windows reach these channels, so the page is one of Chromium's.
  channels.handle(SHELL_CHANNELS.windowRequested, ({ page }, url) => {
    ;(page as ChromiumPage).requestWindow(z.string().parse(url))
  })
  channels.handle(SHELL_CHANNELS.filePaths, ({ page }, request, count) =>
    (page as ChromiumPage).filePaths(z.int().parse(request), z.int().parse(count)),
  )

  return {
    app,
    windows,
    channels,
    dialogs: createDialogs(),
    menus: createMenus(),
    system,
    images: {
      // Its library is large, and nobody needs it before the first window shows.
      decode: async bytes => (await import('./images')).createImages().decode(bytes),
    },
    updater: createUpdater({ app }),
  }
}

const WebAddress = z.url({ protocol: /^https?$/ })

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

function runsHeadless(): boolean {
  if (process.env.KORVANE_HEADLESS === '1') return true
  if (process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return false
  console.info(`No display found: ${App_Name} runs without a visible window.`)
  return true
}

function defaultUserData(): string {
  const home = homedir()
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support', App_Name)
  if (process.platform === 'win32') return join(process.env.APPDATA ?? join(home, 'AppData', 'Roaming'), App_Name)
  return join(process.env.XDG_CONFIG_HOME || join(home, '.config'), App_Name)
}
