/*
 * Drives one app window through DevTools commands to its page, and keeps its own picture of size
 * and state. The constructor returns before the target is there; once it arrives, the window gets
 * its size and is then maximised if it was so before. Later state changes are sent without
 * waiting. A measurement afterwards updates content size and state, fires the events that follow
 * from the difference and plans the writing of the place file, so isMaximized and its like answer
 * with the last measurement.
 */
import { createShellEvent, mayProceed } from '../shell-event'
import type { Preventable, Rectangle, ShellPage, ShellView, ShellWindow, Size, WindowOptions } from '../types'
import { type Bounds, changeBounds, readBounds } from './bounds'
import type { Target } from './browser'
import { ChromiumPage, type PageSurroundings } from './page'
import { ChromiumView } from './view'
import { fitInto, readPlace, type WindowPlace, writePlace } from './window-place'

/** While the user drags an edge, each moment brings another size. */
const KEEP_PLACE_AFTER_MS = 300

/** On Linux the window manager may draw title bar and border around the frame that Chromium knows. */
const SYSTEM_FRAME = process.platform === 'linux' ? { top: 40, bottom: 8 } : { top: 0, bottom: 0 }

/**
 * One app window of Chromium. It always has the system's frame, and it can't be truly hidden: hiding minimises it.
 * Headless there is nothing to hide, and a minimised window would stop drawing.
 */
export class ChromiumWindow implements ShellWindow {
  readonly page: ChromiumPage
  private readonly readyToShow = createShellEvent()
  private readonly closing = createShellEvent<Preventable>()
  private readonly closed = createShellEvent()
  private readonly resized = createShellEvent()
  private readonly maximized = createShellEvent()
  private readonly unmaximized = createShellEvent()
  private readonly views = new Set<ShellView>()
  private state: Bounds['windowState'] = 'normal'
  private content: Size
  private visible: boolean
  private placeTimer: NodeJS.Timeout | undefined

  readonly onReadyToShow = this.readyToShow.event
  readonly onClose = this.closing.event
  readonly onClosed = this.closed.event
  readonly onResize = this.resized.event
  readonly onMaximize = this.maximized.event
  readonly onUnmaximize = this.unmaximized.event

  constructor(
    readonly id: number,
    private readonly options: WindowOptions,
    private readonly headless: boolean,
    target: Promise<Target>,
    surroundings: Omit<PageSurroundings, 'askClose'>,
  ) {
    const kept = options.placeFile ? readPlace(options.placeFile) : undefined
    // A kept size wins over the one in the options, and 800 by 600 fills the gaps. Until takeSize
    // has measured, contentSize() reports this wish.
    this.content = windowSize({ ...options, ...kept })
    this.visible = options.show ?? true
    const askClose = () => mayProceed(this.closing)
    this.page = new ChromiumPage(id, options.page ?? {}, target, { ...surroundings, askClose })
    this.page.onDestroyed(() => this.closed.fire())
    // Only the first finished load counts, since the listener removes itself. The visible flag is
    // read after the event, so a show() called by then keeps the window from being minimised.
    const stopWaiting = this.page.onLoadFinished(() => {
      stopWaiting()
      this.readyToShow.fire()
      if (!this.visible) this.hide()
    })
    // Any failure from here on means that the window is gone, which the page reports.
    target
      .then(async ({ session }) => {
        session.on('Page.frameResized', () => this.measure().catch(() => {}))
        // Size before maximising, so that the window has its own size to go back to when it is
        // unmaximised.
        await this.takeSize(this.content, options.sizeCountsContent ?? false)
        if (kept?.isMaximized) this.maximize()
      })
      .catch(() => {})
  }

  show(): void {
    this.visible = true
    this.restoreMinimized().catch(() => {})
    this.focus()
  }

  hide(): void {
    this.visible = false
    if (!this.headless) this.minimize()
  }

  focus(): void {
    this.page.background('Page.bringToFront')
  }

  close(): void {
    // Listeners of onClose can refuse here; calling destroy() directly skips this question.
    // onClosed fires when the page reports its end, not from this method.
    if (!this.isDestroyed() && mayProceed(this.closing)) this.destroy()
  }

  destroy(): void {
    this.page.close()
  }

  minimize(): void {
    this.changeState('minimized')
  }

  restore(): void {
    this.changeState('normal')
  }

  maximize(): void {
    this.changeState('maximized')
  }

  unmaximize(): void {
    // Without the check a minimised window would be brought up, as 'normal' is also what restore()
    // sets.
    if (this.isMaximized()) this.changeState('normal')
  }

  isVisible = (): boolean => this.visible && !this.isDestroyed()
  isMinimized = (): boolean => this.state === 'minimized'
  isMaximized = (): boolean => this.state === 'maximized'
  isDestroyed = (): boolean => this.page.isDestroyed()
  contentSize = (): Size => ({ ...this.content })

  addView(view: ShellView): void {
    this.views.add(view)
    if (view instanceof ChromiumView) view.show(this.page)
  }

  removeView(view: ShellView): void {
    if (this.views.delete(view) && view instanceof ChromiumView) view.hide()
  }

  holds(page: ShellPage): boolean {
    return page === this.page || [...this.views].some(view => view.page === page)
  }

  private changeState(windowState: Bounds['windowState']): void {
    changeBounds(this.page, { windowState })
      .then(() => this.measure())
      .catch(() => {})
  }

  /** Asks first: nobody reports that the user minimised a window. */
  private async restoreMinimized(): Promise<void> {
    const { windowState } = await readBounds(this.page)
    if (windowState === 'minimized') this.restore()
  }

  private async takeSize(size: Size, countsContent: boolean): Promise<void> {
    const { left, top, width, height } = await readBounds(this.page)
    const counted = countsContent ? await this.readContentSize() : { width, height }
    // What the frame takes is added to the wanted content. For content of 1000 by 700, with bounds
    // of 810 by 640 around a viewport of 800 by 600, this gives 1010 by 740. When the size already
    // counts the frame, the difference is zero.
    const wanted = { width: size.width + width - counted.width, height: size.height + height - counted.height }
    const frame = await this.fitOnScreen({ x: left, y: top, ...wanted })
    if (frame.width !== width || frame.height !== height || frame.x !== left || frame.y !== top) {
      await changeBounds(this.page, { left: frame.x, top: frame.y, width: frame.width, height: frame.height })
    }
    this.content = await this.readContentSize()
  }

  private async fitOnScreen(frame: Rectangle): Promise<Rectangle> {
    // The made-up screen of a headless browser limits nobody.
    if (this.headless || this.options.largerThanScreen) return frame
    const readArea = () =>
      this.page.run(
        '({ x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight })',
      )
    // The first load may replace the document while it is asked.
    const { x, y, width, height } = (await readArea().catch(readArea)) as Rectangle
    // On Linux a work area of 1366 by 768 at the top left corner leaves y from 40 and a height of
    // 720, so a frame 800 high becomes 720 high at y 40.
    const { top, bottom } = SYSTEM_FRAME
    return fitInto({ x, y: y + top, width, height: height - top - bottom }, frame)
  }

  private async readContentSize(): Promise<Size> {
    const { cssVisualViewport: viewport } = await this.page.command<{
      cssVisualViewport: { clientWidth: number; clientHeight: number }
    }>('Page.getLayoutMetrics')
    return { width: viewport.clientWidth, height: viewport.clientHeight }
  }

  private async measure(): Promise<void> {
    const [size, { windowState, width, height }] = await Promise.all([this.readContentSize(), readBounds(this.page)])
    // Taken after the awaits: from here to the last event nothing waits, so measurements that
    // overlap don't report one change twice.
    const before = { size: this.content, isMaximized: this.isMaximized() }
    this.content = size
    this.state = windowState
    this.keepPlace(windowState, { width, height })
    if (size.width !== before.size.width || size.height !== before.size.height) this.resized.fire()
    if (this.isMaximized() && !before.isMaximized) this.maximized.fire()
    if (!this.isMaximized() && before.isMaximized) this.unmaximized.fire()
  }

  private keepPlace(state: Bounds['windowState'], size: Size): void {
    const { placeFile } = this.options
    // Minimised and fullscreen states leave the file alone, and a write that is already planned
    // still goes ahead.
    if (!placeFile || (state !== 'normal' && state !== 'maximized')) return
    clearTimeout(this.placeTimer)
    // Each call starts the wait anew, so a steady drag ends in one write. The timer is unref'd and
    // doesn't hold the process open.
    this.placeTimer = setTimeout(() => {
      // After 1000 by 700 in the normal state, maximising to 1366 by 738 writes 1000, 700 and
      // isMaximized true. Without a readable file the measured size is written instead.
      const isMaximized = state === 'maximized'
      // A maximised window has the screen's size; its own is the one that stands in the file.
      const place: WindowPlace = { ...((isMaximized && readPlace(placeFile)) || size), isMaximized }
      try {
        writePlace(placeFile, place)
      } catch {
        // Only the next start's size is lost.
      }
    }, KEEP_PLACE_AFTER_MS).unref()
  }
}

export const windowSize = ({ width = 800, height = 600 }: Partial<Size>): Size => ({ width, height })
