/*
 * Draws the picker's frames, menu and verdict in one layer over the page. The methods hover and
 * select only store elements; draw then rebuilds the frames from where those elements stand at
 * that moment, and does so again on scrolling and resizing. All three parts are put in place by
 * show, which also moves the host to where it can be clicked. Until a part is needed, the host
 * isn't in the page.
 */
import styles from './overlay.css?inline'
import { presentOf } from './xpaths'

const VERDICT_MS = 4_000
const MARGIN = 8
const MOST_FRAMES = 300

export function create<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
): HTMLElementTagNameMap[Tag] {
  return Object.assign(document.createElement(tag), properties)
}

/** All that the picker draws, above the site and out of reach of its styles. */
export class Overlay {
  /** With a tag of its own it changes the number of none of the site's elements. */
  readonly host = document.createElement('korvane-picker')
  private readonly layer = create('div', { className: 'layer', popover: 'manual' })
  private readonly frames = create('div')
  private readonly menu = create('div', { className: 'menu', role: 'menu' })
  private readonly verdict = create('div', { className: 'verdict', role: 'status' })
  private verdictTimer?: number
  private hovered: Element | null = null
  private selected: readonly Element[] = []

  constructor() {
    const root = this.host.attachShadow({ mode: 'open' })
    // A sheet made by script passes a strict content policy; a style tag would not.
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(styles)
    root.adoptedStyleSheets = [sheet]
    root.append(this.layer)
    this.layer.append(this.frames)
    // The menu's own controls have had the event by the time it bubbles up to the host. Stopped
    // here, typing in the menu sets off none of the shortcuts that the site listens for further
    // up.
    for (const type of ['keydown', 'keyup', 'keypress', 'input', 'mousedown', 'pointerdown', 'click'])
      this.host.addEventListener(type, event => event.stopPropagation())
    for (const type of ['scroll', 'resize']) addEventListener(type, () => this.draw(), { capture: true, passive: true })
  }

  hover(element: Element | null): void {
    this.hovered = element
    this.draw()
  }

  select(elements: readonly Element[]): void {
    this.selected = elements
    this.draw()
  }

  openMenu(entries: HTMLElement[], { x, y }: { x: number; y: number }): void {
    this.menu.replaceChildren(...entries)
    this.show(this.menu)
    // Measured after show, since a detached menu has no size. If it is 200 wide in a window of
    // 1000, the room is 800, and a wanted 958 becomes 792, which leaves the margin of 8.
    const { width, height } = this.menu.getBoundingClientRect()
    const within = (wanted: number, room: number) => `${Math.max(MARGIN, Math.min(wanted, room - MARGIN))}px`
    this.menu.style.left = within(x + MARGIN, innerWidth - width)
    this.menu.style.top = within(y + MARGIN, innerHeight - height)
    this.menu.querySelector<HTMLElement>('textarea, select, button')?.focus({ preventScroll: true })
  }

  closeMenu(): void {
    this.menu.remove()
  }

  tell(text: string): void {
    this.verdict.textContent = text
    this.show(this.verdict)
    // Otherwise the timer of a text told 3 seconds ago would remove this one after 1 second.
    clearTimeout(this.verdictTimer)
    this.verdictTimer = window.setTimeout(() => this.verdict.remove(), VERDICT_MS)
  }

  private draw(): void {
    const frameOf = (element: Element, className: string) => {
      const { left, top, width, height } = element.getBoundingClientRect()
      const frame = create('div', { className })
      frame.style.cssText = `left:${left - 2}px;top:${top - 2}px;width:${width + 4}px;height:${height + 4}px`
      return frame
    }
    // Cut first, because presentOf may run an XPath for each element. One without a successor
    // comes back detached, and the filter drops it.
    const shown = this.selected.slice(0, MOST_FRAMES).map(presentOf)
    const frames = shown.filter(element => element.isConnected).map(element => frameOf(element, 'frame'))
    if (this.hovered) frames.push(frameOf(this.hovered, 'frame hovered'))
    this.frames.replaceChildren(...frames)
    if (frames.length > 0) this.show(this.frames)
  }

  private show(part: HTMLElement): void {
    // Beside a modal dialog nothing can be clicked.
    const parent = document.querySelector('dialog:modal') ?? document.documentElement
    if (this.host.parentNode !== parent) parent.append(this.host)
    if (!part.isConnected) this.layer.append(part)
    // Moving the host closes the popover, so it has to be opened again; true leaves an open one
    // open.
    this.layer.togglePopover(true)
  }
}
