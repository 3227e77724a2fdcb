/*
 * Runs a small tabbed browser in one window: the toolbar page sends actions to performAction, and
 * each change of the tabs goes back to it as a full list. The tabs live in a map, and at most one
 * of their views is attached to the window at a time. open() builds window, toolbar and first tab
 * in that order, and closing the window drops them all. Tabs can also be made without a window;
 * their views are replaced when they are first shown in one.
 */
import { randomUUID } from 'node:crypto'
import { type BrowserTab, pushes } from '../../../common/ipc/channels/pushes'
import type { TabsBrowserAction } from '../../../common/ipc/channels/system'
import { isWebAddress } from '../../../common/web-address'
import { desktopShell, type ShellView, type ShellWindow } from '../../../platform/desktop-shell/main'
import { pageSettings } from '../../config/endpoints'
import { bridgeScriptFile, mainPageFile } from '../../store/resources'
import { pushToPage } from '../push'

const BASE_SIZE = { width: 1200, height: 800 }
/**
 * The tab gets what the toolbar leaves: with a content height of 800 it starts at y 85 and is 715
 * high.
 */
const TOOLBAR_HEIGHT = 85
const FIRST_TAB_PAGE = 'about:blank'
const NEW_TAB_PAGE = 'about:blank'

interface Tab {
  id: string
  view: ShellView
  /** Made while the window was closed. Its view can't be shown, and gives way to another when the tab is. */
  unseen: boolean
  /**
   * The requested address at first, then the one the page reports after loading or navigating.
   */
  url: string
  title: string
}

/** A second window that works as a small browser: a toolbar page above one visible tab. */
export class TabsBrowserWindow {
  private baseWindow: ShellWindow | undefined
  private toolbarView: ShellView | undefined
  /** In the order of creation. */
  private readonly tabs = new Map<string, Tab>()
  /**
   * A key of `tabs`, or undefined while no tab is shown.
   */
  private activeTabId: string | undefined

  async open(): Promise<void> {
    if (this.baseWindow) {
      this.baseWindow.show()
      this.baseWindow.focus()
      return
    }
    const { windows } = desktopShell()
    const window = windows.create({
      ...BASE_SIZE,
      minWidth: BASE_SIZE.width,
      minHeight: BASE_SIZE.height,
      frame: false,
      show: false,
    })
    // Stored before the toolbar loads, so that a call during the wait finds this window instead of
    // making a second one.
    this.baseWindow = window
    window.onClosed(() => this.forgetEverything())

    const toolbar = windows.createView({
      bridgeScript: bridgeScriptFile(),
      isolation: true,
      sandbox: false,
      backgroundThrottling: false,
      initialData: { installationSettings: pageSettings() },
    })
    this.toolbarView = toolbar
    window.addView(toolbar)
    await toolbar.page.loadFile(mainPageFile(), '/toolbar')
    // The user may have closed the window while the toolbar was loading.
    if (this.baseWindow !== window) return

    this.createTab(FIRST_TAB_PAGE)
    const layOut = () => this.updateBounds()
    window.onResize(layOut)
    window.onMaximize(layOut)
    window.onUnmaximize(layOut)
    this.updateBounds()
    window.show()
  }

  /**
   * Gives the new tab's id for 'create-tab' and null for everything else, unknown actions
   * included. Page actions go to the active tab and do nothing without one; a 'load-url' that
   * fails rejects to the caller.
   */
  async performAction(action: string, data: TabsBrowserAction['data']): Promise<string | null> {
    const page = this.activeTab()?.view.page
    const window = this.baseWindow
    switch (action) {
      case 'create-tab':
        return this.createTab(data?.url || NEW_TAB_PAGE)
      case 'switch-tab':
        if (data?.id) this.setActiveTab(data.id)
        break
      case 'close-tab':
        if (data?.id) this.closeTab(data.id)
        break
      case 'go-back':
        if (page?.canGoBack()) page.goBack()
        break
      case 'go-forward':
        if (page?.canGoForward()) page.goForward()
        break
      case 'load-url':
        if (data?.url) await page?.load(data.url)
        break
      case 'reload':
        page?.reload()
        break
      case 'minimize':
        window?.minimize()
        break
      case 'maximize':
        if (window?.isMaximized()) window.unmaximize()
        else window?.maximize()
        break
      case 'close':
        window?.close()
        break
    }
    return null
  }

  private createTab(url: string): string {
    const tab: Tab = { id: randomUUID(), ...this.createTabView(), url, title: '新标签页' }
    // Must be in the map before it is loaded and activated: updateTab, setActiveTab and the
    // handler for requested windows ignore tabs that aren't there.
    this.tabs.set(tab.id, tab)
    this.loadTab(tab)
    this.setActiveTab(tab.id)
    return tab.id
  }

  private createTabView(): Pick<Tab, 'view' | 'unseen'> {
    const unseen = !this.baseWindow
    return { view: desktopShell().windows.createView({ sandbox: true, isolation: true, unseen }), unseen }
  }

  private loadTab(tab: Tab): void {
    const { page } = tab.view
    page.onLoadFinished(() => this.updateTab(tab, page.url()))
    page.onNavigatedInPage(({ url: newUrl }) => this.updateTab(tab, newUrl))
    page.onWindowRequested(({ url: requested }) => {
      // The program would load a local file for a web page that could not do so itself.
      if (this.tabs.has(tab.id) && isFullWebAddress(requested)) this.createTab(requested)
    })
    page.load(tab.url).catch(() => {
      // The tab itself shows that its page could not be loaded.
    })
  }

  private updateTab(tab: Tab, url: string): void {
    // A closed tab's page may still report; that must not reach the toolbar.
    if (!this.tabs.has(tab.id)) return
    tab.title = tab.view.page.title()
    tab.url = url
    this.broadcastTabsUpdate()
  }

  private setActiveTab(id: string): void {
    const tab = this.tabs.get(id)
    if (!tab) return
    const previous = this.activeTab()
    // This also happens when the tab is the active one already; it is then added again below.
    if (previous) this.baseWindow?.removeView(previous.view)
    if (tab.unseen && this.baseWindow) {
      tab.view.page.close()
      // Changes the tab in place, so that its id and its position in the map stay. The new view
      // has loaded nothing yet and needs its own handlers, hence the second loadTab with the last
      // known address.
      this.loadTab(Object.assign(tab, this.createTabView()))
    }
    this.activeTabId = id
    this.baseWindow?.addView(tab.view)
    // Added again, so that the toolbar stays on top.
    if (this.toolbarView) this.baseWindow?.addView(this.toolbarView)
    this.updateBounds()
    this.broadcastTabsUpdate()
  }

  private closeTab(id: string): void {
    const tab = this.tabs.get(id)
    if (!tab) return
    const wasActive = this.activeTabId === id
    if (wasActive) {
      this.baseWindow?.removeView(tab.view)
      this.activeTabId = undefined
    }
    // Deleted before its page closes, so that late events of the page find no tab.
    this.tabs.delete(id)
    tab.view.page.close()
    // The newest by creation, not the one shown last: with A, B and C open, closing the active B
    // brings up C even if A was shown before it.
    const newest = [...this.tabs.keys()].at(-1)
    // setActiveTab broadcasts the list itself, so the toolbar hears of the change once either way.
    if (wasActive && newest) this.setActiveTab(newest)
    else this.broadcastTabsUpdate()
  }

  private activeTab(): Tab | undefined {
    return this.activeTabId === undefined ? undefined : this.tabs.get(this.activeTabId)
  }

  private updateBounds(): void {
    if (!this.baseWindow || !this.toolbarView) return
    const { width, height } = this.baseWindow.contentSize()
    this.toolbarView.setBounds({ x: 0, y: 0, width, height: TOOLBAR_HEIGHT })
    this.activeTab()?.view.setBounds({ x: 0, y: TOOLBAR_HEIGHT, width, height: height - TOOLBAR_HEIGHT })
  }

  private broadcastTabsUpdate(): void {
    const list: BrowserTab[] = [...this.tabs.values()].map(({ id, title, url }) => ({
      id,
      title,
      url,
      active: id === this.activeTabId,
    }))
    pushToPage(this.toolbarView?.page, pushes.tabsUpdate, list)
  }

  /**
   * Closes the pages first, while the map still leads to them. With baseWindow cleared, the next
   * open() builds a new window, and one still waiting for its toolbar stops.
   */
  private forgetEverything(): void {
    for (const { view } of this.tabs.values()) view.page.close()
    this.toolbarView?.page.close()
    this.tabs.clear()
    this.activeTabId = undefined
    this.toolbarView = undefined
    this.baseWindow = undefined
  }
}

function isFullWebAddress(url: string): boolean {
  return /^\w+:\/\//.test(url) && isWebAddress(url)
}
