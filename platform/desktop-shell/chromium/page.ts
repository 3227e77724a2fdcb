/*
 * Drives one browser page through its DevTools session. Commands wait for the target to open,
 * while protocol events keep a local picture of document, history and title, from which the
 * synchronous getters answer. A load places the start script, navigates and settles when the new
 * document has finished loading. Whoever starts a navigation leaves a reason in `leaving`, and the
 * `beforeunload` dialog is answered by it. Closing, a target that ends and one that never opens
 * all lead to the same last step, which lets go of the channel and of open loads.
 */
import { readFile } from 'node:fs/promises'
import { PAGE_ORIGIN } from '../../../common/app-constants'
import { type PageStart, PICKED_FILES } from '../page-messages'
import { createShellEvent } from '../shell-event'
import type { PageOptions, ProcessGone, Rectangle, ShellPage } from '../types'
import type { Target } from './browser'
import type { PageChannels } from './page-channels'
import { isOpeningAddress, type PageServer } from './page-server'

/**
 * `id` is what Chromium navigates by; the place in the list is what `position` counts.
 */
interface HistoryEntry {
  id: number
  url: string
  title: string
}

/**
 * `value` comes when the result is asked for by value, otherwise `objectId` is a handle to an
 * object that stays in the page. A thrown script error arrives in `exceptionDetails` of a
 * successful answer.
 */
interface Evaluation {
  result: { value?: unknown; objectId?: string }
  exceptionDetails?: { text: string; exception?: { description?: string } }
}

export interface PageSurroundings {
  channels: PageChannels
  server: PageServer
  /** A window's page stays where it is, and its closing is a question. A view's page goes where its links lead. */
  askClose: (() => boolean) | undefined
  onCrash: (gone: ProcessGone) => void
}

/** A page that crashes again so soon would only go on crashing. */
const CRASH_PAUSE_MS = 10_000

/** One page in Chromium, driven over its own DevTools session. */
export class ChromiumPage implements ShellPage {
  private readonly loadFinished = createShellEvent()
  private readonly navigatedInPage = createShellEvent<{ url: string }>()
  private readonly windowRequested = createShellEvent<{ url: string }>()
  private readonly titleChanged = createShellEvent<{ title: string }>()
  private readonly destroyed = createShellEvent()
  private readonly connection: ReturnType<PageChannels['admit']>
  /** Loads that wait for their document, by the id that Chromium gives each. */
  private readonly loading = new Map<string, { resolve: () => void; reject: (error: Error) => void }>()
  /**
   * A copy of Chromium's history, as fresh as the last `readHistory`. Until the first one it is
   * empty: `url()` gives an empty text and both directions are closed.
   */
  private history: HistoryEntry[] = []
  private position = 0
  private shownTitle = ''
  /**
   * Set when the main frame enters a document; `loadedDocument` follows once its load event has
   * been handled. Between the two the page is still loading.
   */
  private currentDocument = ''
  private loadedDocument = ''
  private startScript: string | undefined
  /** Why the page may be about to leave its document; without a reason, it is being closed. */
  private leaving: 'allowed' | 'refused' | undefined
  /**
   * Minus infinity makes the first crash count as long after the last one.
   */
  private crashedAt = Number.NEGATIVE_INFINITY
  private gone = false

  readonly onLoadFinished = this.loadFinished.event
  readonly onNavigatedInPage = this.navigatedInPage.event
  readonly onWindowRequested = this.windowRequested.event
  readonly onTitleChanged = this.titleChanged.event
  readonly onDestroyed = this.destroyed.event

  constructor(
    readonly id: number,
    private readonly options: PageOptions,
    readonly target: Promise<Target>,
    private readonly surroundings: PageSurroundings,
  ) {
    this.connection = surroundings.channels.admit(this)
    target.then(
      opened => {
        // Registered in the constructor, so the listeners are in place before a command that
        // waited for the target goes out.
        this.attach(opened)
        void opened.gone.then(() => this.end())
      },
      () => this.end(),
    )
  }

  async load(url: string): Promise<void> {
    // A busy browser changes the document before it has read these, and then never reports the change.
    await Promise.all([this.command('Page.enable'), this.placeStartScript(url)])
    // A load that the program asks for needs no question, even if the old page has a
    // `beforeunload` handler.
    this.leaving = 'allowed'
    const { loaderId, errorText } = await this.command<{ loaderId?: string; errorText?: string }>('Page.navigate', {
      url,
    })
    // Without a new document only the address changed.
    if (errorText || !loaderId) this.leaving = undefined
    if (errorText) throw new Error(`The page could not be loaded: ${errorText}`)
    // The load event may have been handled before the answer to `Page.navigate` was; waiting now
    // would never end.
    if (!loaderId || this.loadedDocument === loaderId) return
    await new Promise<void>((resolve, reject) => this.loading.set(loaderId, { resolve, reject }))
  }

  async loadFile(path: string, hash?: string): Promise<void> {
    // `hash` may come with or without its sign: `#a` and `a` both give `#a`.
    await this.load(`${this.surroundings.server.addressOf(path)}${hash ? `#${hash.replace(/^#/, '')}` : ''}`)
  }

  reload(): void {
    this.background('Page.reload')
  }

  url = (): string => this.history[this.position]?.url ?? ''
  title = (): string => this.shownTitle
  canGoBack = (): boolean => this.position > 0
  canGoForward = (): boolean => this.position < this.history.length - 1

  goBack(): void {
    this.goTo(this.position - 1)
  }

  goForward(): void {
    this.goTo(this.position + 1)
  }

  send(channel: string, ...args: unknown[]): void {
    // Without a bridge script no page learns the key, so pushes would pile up in the link for
    // nobody.
    if (this.options.bridgeScript && !this.gone) this.connection.link.push(channel, args)
  }

  /**
   * Waits for a promise that the script returns, and rejects if the script throws. The result is
   * copied out of the page, so it must be serializable.
   */
  async run(script: string): Promise<unknown> {
    const answer = await this.evaluate({ expression: script, awaitPromise: true, returnByValue: true })
    return answer.result.value
  }

  async capture(area?: Rectangle): Promise<Uint8Array> {
    // Without an area `clip` is undefined and drops out of the JSON message.
    const clip = area && { ...area, scale: 1 }
    const { data } = await this.command<{ data: string }>('Page.captureScreenshot', { format: 'png', clip })
    return Buffer.from(data, 'base64')
  }

  /**
   * The page counts as destroyed at once, before Chromium has closed the target. When the target's
   * end is reported later, `end` finds `gone` set and does nothing.
   */
  close(): void {
    if (this.gone) return
    this.end()
    this.target.then(({ browser, id }) => browser.send('Target.closeTarget', { targetId: id })).catch(() => {})
  }

  isDestroyed = (): boolean => this.gone

  requestWindow(url: string): void {
    this.windowRequested.fire({ url })
  }

  /** The local paths of files that the user has just dropped or picked. */
  filePaths(request: number, count: number): Promise<string[]> {
    const readPath = async (_: unknown, index: number) => {
      // Asked for without `returnByValue`, since `DOM.getFileInfo` needs a handle to the file
      // object.
      const expression = `window.${PICKED_FILES}.get(${request})[${index}]`
      const { result } = await this.evaluate({ expression })
      const { path } = await this.command<{ path: string }>('DOM.getFileInfo', { objectId: result.objectId })
      // The handle would otherwise keep the file object alive in the page.
      await this.command('Runtime.releaseObject', { objectId: result.objectId })
      return path
    }
    // Paths keep the order of the files; one that can't be read rejects the whole call.
    return Promise.all(Array.from({ length: count }, readPath))
  }

  async command<T = unknown>(method: string, params?: object): Promise<T> {
    const { session } = await this.target
    return session.send<T>(method, params)
  }

  /** For commands whose failure only means that the page has gone meanwhile. */
  background(method: string, params?: object): void {
    this.command(method, params).catch(() => {})
  }

  private attach({ id, browser, session }: Target): void {
    // The main frame of a page bears the id of its target; events of embedded frames are left out
    // by this.
    const isMain = (frameId: string) => frameId === id
    session.on<{ frame: { id: string; loaderId: string; url: string } }>('Page.frameNavigated', ({ frame }) => {
      // The opening page never becomes the current document, so its load event has no effect in
      // `finishLoading`.
      if (isMain(frame.id) && !isOpeningAddress(frame.url)) this.enter(frame.loaderId)
    })
    session.on('Page.loadEventFired', () => void this.finishLoading())
    session.on<{ frameId: string; url: string }>('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (!isMain(frameId)) return
      this.leaving = undefined
      // History first, so that listeners already find the new address in `url()` and the right
      // `canGoBack()`.
      void this.readHistory().then(() => this.navigatedInPage.fire({ url }))
    })
    session.on<{ url: string }>('Page.windowOpen', ({ url }) => this.requestWindow(url))
    session.on<{ frameId: string; reason: string; url: string }>('Page.frameRequestedNavigation', event => {
      // A page may reload itself, but a navigation that it starts to another document is refused
      // when the dialog comes.
      if (isMain(event.frameId)) this.leaving = event.reason === 'reload' ? 'allowed' : 'refused'
    })
    session.on<{ frameId: string; url: string; navigationType: string }>('Page.frameStartedNavigating', event => {
      if (!isMain(event.frameId)) return
      // The page itself asks for its navigations first. Others come from the user or a DevTools client.
      if (event.navigationType.startsWith('reload')) this.leaving = 'allowed'
      else if (event.navigationType === 'differentDocument') {
        // Keeps a verdict already given, such as `refused` from the page's own request. Without
        // one the address decides: a `file:` address is refused, any other allowed.
        this.leaving ??= event.url.startsWith('file:') ? 'refused' : 'allowed'
      }
    })
    session.on<{ type: string }>('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') this.answerLeaving()
    })
    // Comes over the browser's session and may concern another page, hence the comparison of ids.
    browser.on<{ targetId: string; status: string; errorCode: number }>('Target.targetCrashed', event => {
      if (isMain(event.targetId)) this.recover(event.status, event.errorCode)
    })
    if (this.options.scripts === false) {
      // Sent directly, so that it comes before the first load, which already waits for the target.
      session.send('Emulation.setScriptExecutionDisabled', { value: true }).catch(() => {})
    }
  }

  /** The bridge runs before the page's scripts. Address and key are parts of the script, out of the page's reach. */
  private async placeStartScript(address: string): Promise<void> {
    const { bridgeScript, initialData = {} } = this.options
    const start: PageStart = { key: this.connection.key, address, platform: process.platform, data: initialData }
    // Cancelling the event makes Chromium raise the dialog that `answerLeaving` decides on.
    const parts = this.surroundings.askClose
      ? ["addEventListener('beforeunload', event => event.preventDefault())"]
      : []
    if (bridgeScript) {
      const bridge = await readFile(bridgeScript, 'utf8')
      const isOurPage = `location.origin === ${JSON.stringify(PAGE_ORIGIN)}`
      // The line breaks around the bridge keep a comment on its last line from swallowing the
      // closing brackets.
      parts.push(`if (${isOurPage}) (shellStart => {\n${bridge}\n})(${JSON.stringify(start)})`)
    }
    // Scripts placed this way add up; the one of the previous load would run as well, with its old
    // address.
    if (this.startScript) this.background('Page.removeScriptToEvaluateOnNewDocument', { identifier: this.startScript })
    if (parts.length === 0) return
    // Chromium runs such a script in embedded frames too; the comparison with `top` keeps bridge
    // and key out of them.
    const { identifier } = await this.command<{ identifier: string }>('Page.addScriptToEvaluateOnNewDocument', {
      source: `if (self === top) {\n${parts.join('\n')}\n}`,
    })
    this.startScript = identifier
  }

  /**
   * Loads still waiting for a different document can't finish any more and are rejected here.
   */
  private enter(documentId: string): void {
    this.leaving = undefined
    for (const [other, load] of this.loading) {
      if (other === documentId) continue
      this.loading.delete(other)
      load.reject(new Error('Another page was loaded meanwhile.'))
    }
    this.currentDocument = documentId
    // The browser asks before a page closes only when the user has touched it. This counts as a touch.
    if (this.surroundings.askClose) this.background('Runtime.evaluate', { expression: '0', userGesture: true })
  }

  private async finishLoading(): Promise<void> {
    // Noted before the waits below, during which the page may already enter another document.
    const documentId = this.currentDocument
    if (!documentId) return
    // The empty page that the window opened with is no place to go back to.
    if (!this.loadedDocument) await this.command('Page.resetNavigationHistory').catch(() => {})
    // Before the load resolves, so that its caller finds address and title up to date.
    await this.readHistory()
    this.loadedDocument = documentId
    this.loading.get(documentId)?.resolve()
    this.loading.delete(documentId)
    if (!this.gone) this.loadFinished.fire()
  }

  private async readHistory(): Promise<void> {
    const history = await this.command<{ currentIndex: number; entries: HistoryEntry[] }>(
      'Page.getNavigationHistory',
    ).catch(() => undefined)
    // When the command fails, the last known history and title stay.
    if (!history) return
    this.history = history.entries
    this.position = history.currentIndex
    const title = history.entries[history.currentIndex]?.title ?? ''
    if (title === this.shownTitle) return
    this.shownTitle = title
    this.titleChanged.fire({ title })
  }

  /**
   * A position outside the history, such as -1 from `goBack` on the first entry, has no entry and
   * does nothing.
   */
  private goTo(position: number): void {
    const entry = this.history[position]
    if (!entry) return
    this.leaving = 'allowed'
    this.background('Page.navigateToHistoryEntry', { entryId: entry.id })
  }

  private answerLeaving(): void {
    // Without a reason the page is being closed: a window asks `askClose`, a view has none and
    // agrees. Otherwise `allowed` accepts and `refused` keeps the document.
    const accept = this.leaving === undefined ? (this.surroundings.askClose?.() ?? true) : this.leaving === 'allowed'
    // A reason serves for one dialog; left standing, it would answer the next closing in place of
    // the user.
    this.leaving = undefined
    this.background('Page.handleJavaScriptDialog', { accept })
  }

  private recover(reason: string, exitCode: number): void {
    this.surroundings.onCrash({ type: 'Page', reason, exitCode })
    const now = Date.now()
    if (now - this.crashedAt > CRASH_PAUSE_MS) this.reload()
    // Noted even without a reload. After crashes at 0, 4 and 13 seconds only the first reloads, as
    // the third comes 9 seconds after the second; one at 24 seconds would reload again.
    this.crashedAt = now
  }

  private async evaluate(params: object): Promise<Evaluation> {
    const answer = await this.command<Evaluation>('Runtime.evaluate', { ...params, userGesture: true })
    const failure = answer.exceptionDetails
    // The description usually carries the stack; a thrown value without one leaves the short text.
    if (failure) throw new Error(failure.exception?.description ?? failure.text)
    return answer
  }

  private end(): void {
    if (this.gone) return
    // Set before anything else, so that a second call, even from a listener of `onDestroyed`,
    // returns at once.
    this.gone = true
    this.surroundings.channels.dismiss(this.connection.key)
    for (const { reject } of this.loading.values()) reject(new Error('The page is gone.'))
    this.loading.clear()
    this.destroyed.fire()
  }
}
