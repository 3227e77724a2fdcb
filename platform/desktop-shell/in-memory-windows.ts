/*
 * Plays windows, views and pages in memory, without a screen. A page's request goes through `ask`
 * to the handler of its channel, and pushes to a page are recorded and announced to those who
 * wait; values are encoded and decoded on the way. Each page keeps its own history and tells its
 * owner once when it goes. A window lives exactly as long as its page: closing the page takes the
 * window off the shared lists and then reports it closed.
 */
import { pathToFileURL } from 'node:url'
import { errorText } from '../../common/error-text'
import { createShellEvent, mayProceed } from './shell-event'
import type {
  ChannelHandler,
  PageOptions,
  Preventable,
  Rectangle,
  ShellChannels,
  ShellPage,
  ShellView,
  ShellWindow,
  ShellWindows,
  Size,
  WindowOptions,
} from './types'
import { decode, encode } from './wire'

export interface Push {
  channel: string
  args: unknown[]
}

export interface InMemoryPage extends ShellPage {
  readonly options: PageOptions
  /** Everything the main process pushed to this page, oldest first. */
  readonly received: readonly Push[]
  /** The arguments of every push on one channel. */
  receivedOn(channel: string): unknown[][]
  /** Settles with the arguments of the next push on the channel. */
  nextPush(channel: string): Promise<unknown[]>
  /** Asks the main process as the page's own code would. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
  /** The page's own code asks for a new window. */
  requestWindow(url: string): void
  navigateInPage(url: string): void
  setTitle(title: string): void
  /** What `run` answers; nothing unless a test sets it. */
  answerRun: (script: string) => unknown
  /** What `capture` answers. */
  screenshot: Uint8Array
}

export interface InMemoryView extends ShellView {
  readonly page: InMemoryPage
  readonly bounds: Rectangle | undefined
}

export interface InMemoryWindow extends ShellWindow {
  readonly page: InMemoryPage
  readonly options: WindowOptions
  /** Bottom first. */
  readonly views: readonly ShellView[]
  isFocused(): boolean
  resizeTo(size: Size): void
}

export interface InMemoryWindows extends ShellWindows {
  create(options: WindowOptions): InMemoryWindow
  createView(options?: PageOptions): InMemoryView
  all(): readonly InMemoryWindow[]
  of(page: ShellPage): InMemoryWindow | undefined
  allPages(): readonly InMemoryPage[]
}

const ONE_PIXEL_PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNk+A8AAQUBAScY42YAAAAASUVORK5CYII='

/** Values take the same way as to a real page: what that way changes or refuses, it does here too. */
const acrossTheBorder = (value: unknown): unknown => decode(encode(value))
const allAcrossTheBorder = (values: readonly unknown[]): unknown[] => values.map(acrossTheBorder)

export function createInMemoryChannels() {
  // One handler per channel; a second is refused until the first is removed.
  const handlers = new Map<string, ChannelHandler>()
  const channels: ShellChannels & { names(): string[] } = {
    handle(channel, handler) {
      if (handlers.has(channel)) throw new Error(`The channel "${channel}" has a handler already.`)
      handlers.set(channel, handler)
    },
    removeHandler: channel => void handlers.delete(channel),
    drain: async () => {},
    names: () => [...handlers.keys()],
  }
  // Arguments and answer are both copied, so page and handler never share an object. A missing
  // handler rejects the request.
  const ask = async (page: ShellPage, channel: string, args: unknown[]): Promise<unknown> => {
    const handler = handlers.get(channel)
    if (!handler) throw new Error(`The channel "${channel}" has no handler.`)
    try {
      return acrossTheBorder(await handler({ page }, ...allAcrossTheBorder(args)))
    } catch (error) {
      // Only the text crosses over: a TypeError with extra fields arrives as a plain Error with
      // the same message.
      throw new Error(errorText(error))
    }
  }
  return { channels, ask }
}

type Ask = ReturnType<typeof createInMemoryChannels>['ask']

function createPage(id: number, options: PageOptions, ask: Ask, onGone: () => void): InMemoryPage {
  const loadFinished = createShellEvent()
  const navigatedInPage = createShellEvent<{ url: string }>()
  const windowRequested = createShellEvent<{ url: string }>()
  const titleChanged = createShellEvent<{ title: string }>()
  const pushed = createShellEvent<Push>()
  const received: Push[] = []
  // Position 0 is the blank page a new page starts with; the first address loaded stands at 1.
  const history = ['about:blank']
  let position = 0
  let title = ''
  let destroyed = false

  // Drops what lay ahead, as a browser does: at "a" in [blank, a, b], a visit to "c" leaves
  // [blank, a, c].
  const visit = (url: string) => {
    history.splice(position + 1, Number.POSITIVE_INFINITY, url)
    position = history.length - 1
  }
  const finishLoading = async () => {
    // Puts the event off by one turn, so a listener added right after the call still hears it. The
    // page may be closed in that turn, hence the check below.
    await Promise.resolve()
    if (!destroyed) loadFinished.fire()
  }
  const step = (by: number) => {
    // A step past either end of the history does nothing and fires nothing.
    if (history[position + by] === undefined) return
    position += by
    void finishLoading()
  }

  const page: InMemoryPage = {
    id,
    options,
    received,
    answerRun: () => undefined,
    screenshot: new Uint8Array(Buffer.from(ONE_PIXEL_PNG, 'base64')),
    async load(url) {
      if (destroyed) throw new Error('The page is gone.')
      visit(url)
      // Listeners of the load event are called before the promise of `load` settles.
      await finishLoading()
    },
    // The hash may come with or without its leading "#".
    loadFile: (path, hash) => page.load(`${pathToFileURL(path).href}${hash ? `#${hash.replace(/^#/, '')}` : ''}`),
    reload: () => void finishLoading(),
    url: () => history[position] ?? '',
    title: () => title,
    // The blank page is no place to go back to: after one load the position is 1 and the answer is
    // false, after two it is 2 and true.
    canGoBack: () => position > 1,
    goBack: () => void (page.canGoBack() && step(-1)),
    canGoForward: () => position < history.length - 1,
    goForward: () => step(1),
    send(channel, ...args) {
      // A push to a closed page, or to one without a bridge script, is dropped silently, while
      // `invoke` throws in both cases.
      if (destroyed || !options.bridgeScript) return
      // Encoded before it is recorded, so a value that can't cross throws here and leaves no trace
      // in `received`.
      const push = { channel, args: allAcrossTheBorder(args) }
      received.push(push)
      pushed.fire(push)
    },
    // The script is not run; `answerRun` is looked up at each call, so a test may replace it at
    // any time.
    run: async script => acrossTheBorder(await page.answerRun(script)),
    capture: async () => page.screenshot,
    close() {
      if (destroyed) return
      // Set before the owner is told, so listeners already see the page as destroyed and a second
      // close from one of them ends above.
      destroyed = true
      onGone()
    },
    isDestroyed: () => destroyed,
    receivedOn: channel => received.filter(push => push.channel === channel).map(push => push.args),
    // Waits for pushes still to come; earlier ones don't count, so ask for the promise before
    // causing the push. It stays pending if none follows.
    nextPush: channel =>
      new Promise(resolve => {
        const stop = pushed.event(push => {
          if (push.channel !== channel) return
          stop()
          resolve(push.args)
        })
      }),
    async invoke(channel, ...args) {
      if (destroyed) throw new Error('The page is gone.')
      if (!options.bridgeScript) throw new Error('A page without a bridge script reaches no channel.')
      return ask(page, channel, args)
    },
    requestWindow: url => windowRequested.fire({ url }),
    // Adds to the history but fires no load event, since the document stays the same.
    navigateInPage(url) {
      visit(url)
      navigatedInPage.fire({ url })
    },
    setTitle(next) {
      title = next
      titleChanged.fire({ title })
    },
    onLoadFinished: loadFinished.event,
    onNavigatedInPage: navigatedInPage.event,
    onWindowRequested: windowRequested.event,
    onTitleChanged: titleChanged.event,
  }
  return page
}

/** `onAllClosed` runs when the last window has closed. */
export function createInMemoryWindows(ask: Ask, onAllClosed: () => void): InMemoryWindows {
  const windows: InMemoryWindow[] = []
  const pages: InMemoryPage[] = []
  let focused: InMemoryWindow | undefined
  // Windows and views draw from the same count, and a number is not given out again after its page
  // has gone.
  let lastId = 0

  const openPage = (options: PageOptions, onGone: () => void) => {
    lastId += 1
    const page = createPage(lastId, options, ask, () => {
      // Runs once per page, as `close` sees to; a second run would find index -1 and remove the
      // last page instead.
      pages.splice(pages.indexOf(page), 1)
      onGone()
    })
    pages.push(page)
    return page
  }

  const create = (options: WindowOptions): InMemoryWindow => {
    const readyToShow = createShellEvent()
    const closing = createShellEvent<Preventable>()
    const closed = createShellEvent()
    const resized = createShellEvent()
    const maximized = createShellEvent()
    const unmaximized = createShellEvent()
    const views: ShellView[] = []
    let size = { width: options.width ?? 800, height: options.height ?? 600 }
    let visible = options.show ?? true
    let state: 'normal' | 'minimized' | 'maximized' = 'normal'

    const page = openPage(options.page ?? {}, () => {
      // Off the list before `closed` fires, so listeners no longer find the window. The list is
      // measured after that, so a window opened by a listener holds back `onAllClosed`.
      windows.splice(windows.indexOf(window), 1)
      if (focused === window) focused = undefined
      closed.fire()
      if (windows.length === 0) onAllClosed()
    })
    const stopWaiting = page.onLoadFinished(() => {
      // Ready to show comes once, after the first load; reloads and later loads don't repeat it.
      stopWaiting()
      readyToShow.fire()
    })
    const window: InMemoryWindow = {
      id: page.id,
      page,
      options,
      views,
      show() {
        visible = true
        // Focus moves through `show` and `focus`; creating a visible window does not give it
        // focus.
        focused = window
      },
      hide() {
        visible = false
        if (focused === window) focused = undefined
      },
      focus() {
        // A hidden window can't take the focus.
        if (visible) focused = window
      },
      close() {
        // Listeners may refuse, and then the window stays. `destroy` goes straight to the page and
        // asks nobody.
        if (!page.isDestroyed() && mayProceed(closing)) page.close()
      },
      destroy: () => page.close(),
      minimize() {
        state = 'minimized'
        if (focused === window) focused = undefined
      },
      restore() {
        state = 'normal'
      },
      maximize() {
        // Fires on a real change only, so a repeated call stays silent.
        if (state === 'maximized') return
        state = 'maximized'
        maximized.fire()
      },
      unmaximize() {
        if (state !== 'maximized') return
        state = 'normal'
        unmaximized.fire()
      },
      isVisible: () => visible && !page.isDestroyed(),
      isMinimized: () => state === 'minimized',
      isMaximized: () => state === 'maximized',
      isDestroyed: () => page.isDestroyed(),
      isFocused: () => focused === window,
      // A copy, so callers can't change the size without the resize event.
      contentSize: () => ({ ...size }),
      resizeTo(next) {
        size = { ...next }
        resized.fire()
      },
      addView(view) {
        // Keeps a view in the list once; adding it again moves it to the top.
        window.removeView(view)
        views.push(view)
      },
      removeView(view) {
        const index = views.indexOf(view)
        if (index >= 0) views.splice(index, 1)
      },
      onReadyToShow: readyToShow.event,
      onClose: closing.event,
      onClosed: closed.event,
      onResize: resized.event,
      onMaximize: maximized.event,
      onUnmaximize: unmaximized.event,
    }
    windows.push(window)
    return window
  }

  return {
    create,
    createView(options = {}) {
      let bounds: Rectangle | undefined
      return {
        page: openPage(options, () => {}),
        get bounds() {
          return bounds
        },
        setBounds(next) {
          bounds = { ...next }
        },
      }
    },
    all: () => [...windows],
    // Finds a window by its own page or by the page of a view on it; a view not added to a window
    // gives undefined.
    of: page => windows.find(window => window.page === page || window.views.some(view => view.page === page)),
    allPages: () => [...pages],
  }
}
