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
  shell.app.onBeforeQuit(quitting => {
    quitting.prevent()
    quitRequests += 1
  })
})

const onlyWindow = (): InMemoryWindow => {
  const [window, ...others] = shell.windows.all()
  if (!window || others.length > 0) throw new Error('There should be exactly one window.')
  return window
}

describe('the main window', () => {
  const settings = { minimize_to_tray: true }
  const openMainWindow = async () => {
    const mainWindow = new MainWindow({ getSetting: () => settings })
    mainWindow.initialize()
    await onlyWindow().page.nextPush('main-process-message')
    return mainWindow
  }

  it('hides on closing while the tray keeps it, and comes back focused', async () => {
    settings.minimize_to_tray = true
    const mainWindow = await openMainWindow()
    mainWindow.initialize()
    expect(onlyWindow().isVisible()).toBe(true)

    onlyWindow().minimize()
    mainWindow.performOperation('close')
    expect(onlyWindow().isVisible()).toBe(false)
    expect(quitRequests).toBe(0)

    mainWindow.showAndFocus()
    expect(onlyWindow().isFocused()).toBe(true)
    expect(onlyWindow().isMinimized()).toBe(false)
  })

  it.each([
    ['the setting is off', false, false],
    ['the program is quitting', true, true],
  ])('quits on closing when %s', async (_case, minimizeToTray, quitting) => {
    settings.minimize_to_tray = minimizeToTray
    const mainWindow = await openMainWindow()
    if (quitting) mainWindow.markAsQuitting()
    mainWindow.performOperation('close')
    expect(quitRequests).toBe(1)
  })

  it('opens web addresses in the browser and no others', async () => {
    await openMainWindow()
    for (const url of ['file:///etc/passwd', 'vbscript:x', 'https://example.org/a'])
      onlyWindow().page.requestWindow(url)
    expect(shell.system.openedAddresses).toEqual(['https://example.org/a'])
    onlyWindow()
  })

  it('has one tray icon, whose last item quits', async () => {
    const tray = new TrayController()
    tray.attachMainWindow(new MainWindow({ getSetting: () => settings }))
    expect(shell.menus.trays).toHaveLength(0)
    const mainWindow = await openMainWindow()
    tray.attachMainWindow(mainWindow)
    tray.attachMainWindow(mainWindow)
    expect(shell.menus.trays).toHaveLength(1)

    const quit = shell.menus.trays[0]?.menu.at(-1)
    if (quit && 'click' in quit) quit.click()
    expect(quitRequests).toBe(1)
  })
})

describe('the tabbed browser', () => {
  it('keeps one tab visible while tabs come and go', async () => {
    const browser = new TabsBrowserWindow()
    await browser.open()
    const toolbar = shell.windows.allPages().find(page => page.options.bridgeScript)
    const tabs = () => toolbar?.receivedOn('tabs-update').at(-1)?.[0] as { id: string; url: string; active: boolean }[]
    const active = () =>
      tabs()
        .filter(tab => tab.active)
        .map(tab => tab.id)
    const [first] = active()

    const second = await browser.performAction('create-tab', { url: 'https://example.org/' })
    const third = await browser.performAction('create-tab', { url: 'https://example.com/' })
    expect(active()).toEqual([third])
    await browser.performAction('close-tab', { id: first })
    expect(active()).toEqual([third])
    await browser.performAction('close-tab', { id: third ?? '' })
    expect(active()).toEqual([second])

    const page = shell.windows.allPages().find(page => page.url() === 'https://example.org/')
    page?.requestWindow('file:///etc/passwd')
    expect(tabs()).toHaveLength(1)
    page?.requestWindow('https://example.net/')
    expect(tabs().map(tab => tab.url)).toEqual(['https://example.org/', 'https://example.net/'])

    const [toolbarView, tabView] = [...onlyWindow().views].reverse()
    expect(toolbarView?.page).toBe(toolbar)
    onlyWindow().resizeTo({ width: 1000, height: 700 })
    expect(tabView).toMatchObject({ bounds: { x: 0, y: 85, width: 1000, height: 615 } })

    await browser.performAction('close', undefined)
    expect(shell.windows.allPages()).toHaveLength(0)
  })
})
