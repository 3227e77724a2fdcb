/*
 * Checks the main window, its tray icon and the tabbed browser against an in-memory desktop shell,
 * so no real window opens. Each test starts with a new shell, installed before any window class is
 * used, and then acts as the user would: it closes windows, clicks the tray or requests addresses.
 * The outcome is read back from the shell's lists of windows, pages, trays and opened addresses.
 * Attempts to quit are stopped and counted in quitRequests.
 */
import { tmpdir } from 'node:os'
import { beforeEach, describe, expect, it } from 'vitest'
import { createInMemoryShell, type InMemoryShell, type InMemoryWindow } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { MainWindow } from './main-window'
import { TabsBrowserWindow } from './tabs-browser-window'
import { TrayController } from './tray-controller'

let shell: InMemoryShell
let quitRequests: number

beforeEach(() => {
  shell = createInMemoryShell({ userData: tmpdir() })
  installDesktopShell(shell)
  quitRequests = 0
  // Quitting is prevented here, so a test can ask for it and go on to read the count. Without the
  // reset above, requests of one test would show up in the next.
  shell.app.onBeforeQuit(quitting => {
    quitting.prevent()
    quitRequests += 1
  })
})

/**
 * Doubles as an assertion: it throws when there is no window and also when there are two, so each
 * call checks that no extra window was left behind.
 */
const onlyWindow = (): InMemoryWindow => {
  const [window, ...others] = shell.windows.all()
  if (!window || others.length > 0) throw new Error('There should be exactly one window.')
  return window
}

describe('the main window', () => {
  // One object shared by the tests of this block and handed out by reference. A change made to it
  // is seen by the next getSetting call, and it stays for later tests, so a test sets the values
  // it depends on.
  const settings = { minimize_to_tray: true, exit_show_toast: true }
  const openMainWindow = async () => {
    const mainWindow = new MainWindow({ getSetting: () => settings })
    mainWindow.initialize()
    // The page has to receive its first push before the test goes on, otherwise the window would
    // be used while still starting.
    await onlyWindow().page.nextPush('main-process-message')
    return mainWindow
  }
  const addTray = (mainWindow: MainWindow) => {
    new TrayController().attachMainWindow(mainWindow)
    const tray = shell.menus.trays[0] ?? expect.fail('There is no tray.')
    tray.setShown(true)
    return tray
  }

  // The outcome is also the name of the key expected to be true further down, so it must be one of
  // hides, asks and quits.
  it.each([
    { tray: true, minimize_to_tray: true, exit_show_toast: true, outcome: 'hides' },
    { tray: true, minimize_to_tray: false, exit_show_toast: true, outcome: 'asks' },
    { tray: true, minimize_to_tray: false, exit_show_toast: false, outcome: 'quits' },
    { tray: false, minimize_to_tray: true, exit_show_toast: true, outcome: 'asks' },
    { tray: false, minimize_to_tray: true, exit_show_toast: false, outcome: 'quits' },
  ])(
    '$outcome: tray $tray, switch $minimize_to_tray, question $exit_show_toast',
    async ({ tray, outcome, ...stored }) => {
      // What is left after taking out tray and outcome are the two stored settings, written into
      // the shared object before the window opens.
      Object.assign(settings, stored)
      const mainWindow = await openMainWindow()
      if (tray) addTray(mainWindow)
      onlyWindow().close()
      // Comparing all three at once proves that the other two did not happen. For the row with a
      // tray, the switch off and the question on, the expected value is hides false, asks true,
      // quits false.
      expect({
        hides: !onlyWindow().isVisible(),
        asks: onlyWindow().page.receivedOn('main-close-requested').length > 0,
        quits: quitRequests > 0,
      }).toEqual({ hides: false, asks: false, quits: false, [outcome]: true })

      // The page's answer is not questioned again.
      quitRequests = 0
      // The count was set back first, because the rows that quit have already raised it to 1. Now
      // a window that hides must still ask for no quit, and the others must ask for exactly one.
      mainWindow.performOperation('close')
      expect(quitRequests).toBe(outcome === 'hides' ? 0 : 1)
    },
  )

  it('comes back by the tray, as a new one if the old is gone, and by itself if the tray goes', async () => {
    settings.minimize_to_tray = true
    const tray = addTray(await openMainWindow())
    // Minimized as well as closed, so the tray click has to undo both.
    onlyWindow().minimize()
    onlyWindow().close()
    tray.click()
    expect([onlyWindow().isFocused(), onlyWindow().isMinimized()]).toEqual([true, false])

    // The first round clicks the tray, the second takes the tray away. In both the old window is
    // destroyed beforehand, so a new one must be made and its first push awaited.
    for (const bringBack of [tray.click, () => tray.setShown(false)]) {
      onlyWindow().destroy()
      bringBack()
      await onlyWindow().page.nextPush('main-process-message')
      expect(onlyWindow().isVisible()).toBe(true)
    }
  })

  it('opens web addresses in the browser and no others', async () => {
    await openMainWindow()
    for (const url of ['file:///etc/passwd', 'vbscript:x', 'https://example.org/a'])
      onlyWindow().page.requestWindow(url)
    expect(shell.system.openedAddresses).toEqual(['https://example.org/a'])
    // Called for its check alone: none of the three requests may have opened a second window.
    onlyWindow()
  })

  it('has one tray icon, whose last item quits', async () => {
    const tray = new TrayController()
    tray.attachMainWindow(new MainWindow({ getSetting: () => settings }))
    // This main window was never initialized, so attaching it must not create an icon yet.
    expect(shell.menus.trays).toHaveLength(0)
    const mainWindow = await openMainWindow()
    tray.attachMainWindow(mainWindow)
    tray.attachMainWindow(mainWindow)
    expect(shell.menus.trays).toHaveLength(1)

    shell.menus.trays[0]?.menu.at(-1)?.click()
    expect(quitRequests).toBe(1)
  })
})

describe('the tabbed browser', () => {
  it('loads a tab unseen while its window is closed, and can show it later', async () => {
    const browser = new TabsBrowserWindow()
    const url = 'https://example.org/'
    // Gives one flag for each page at this address and nothing for other pages, so the length of
    // the list also tells how many such pages exist.
    const unseen = () => shell.windows.allPages().flatMap(page => (page.url() === url ? page.options.unseen : []))
    const id = await browser.performAction('create-tab', { url })
    expect([unseen(), shell.windows.all()]).toEqual([[true], []])
    await browser.open()
    await browser.performAction('switch-tab', { id: id ?? '' })
    expect(unseen()).toEqual([false])
  })

  it('keeps one tab visible while tabs come and go', async () => {
    const browser = new TabsBrowserWindow()
    await browser.open()
    const toolbar = shell.windows.allPages().find(page => page.options.bridgeScript)
    // Each push carries the whole tab list as its first argument, so the latest push is the
    // present state.
    const tabs = () => toolbar?.receivedOn('tabs-update').at(-1)?.[0] as { id: string; url: string; active: boolean }[]
    const active = () =>
      tabs()
        .filter(tab => tab.active)
        .map(tab => tab.id)
    const [first] = active()

    const second = await browser.performAction('create-tab', { url: 'https://example.org/' })
    const third = await browser.performAction('create-tab', { url: 'https://example.com/' })
    expect(active()).toEqual([third])
    // Closing a tab in the background leaves the active one alone. Closing the active one, as
    // happens next, hands over to the tab that remains.
    await browser.performAction('close-tab', { id: first })
    expect(active()).toEqual([third])
    await browser.performAction('close-tab', { id: third ?? '' })
    expect(active()).toEqual([second])

    const page = shell.windows.allPages().find(page => page.url() === 'https://example.org/')
    // A file address adds no tab, while the web address after it does, behind the existing one.
    page?.requestWindow('file:///etc/passwd')
    expect(tabs()).toHaveLength(1)
    page?.requestWindow('https://example.net/')
    expect(tabs().map(tab => tab.url)).toEqual(['https://example.org/', 'https://example.net/'])

    // The toolbar is the last of the window's views, so it comes first in the reversed copy. The
    // spread keeps the window's own list in its order.
    const [toolbarView, tabView] = [...onlyWindow().views].reverse()
    expect(toolbarView?.page).toBe(toolbar)
    onlyWindow().resizeTo({ width: 1000, height: 700 })
    // The tab starts 85 below the top and takes the rest of the height: 700 - 85 = 615.
    expect(tabView).toMatchObject({ bounds: { x: 0, y: 85, width: 1000, height: 615 } })

    await browser.performAction('close', undefined)
    expect(shell.windows.allPages()).toHaveLength(0)
  })
})
