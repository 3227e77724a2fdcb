import type { Rectangle, ShellView } from '../types'
import { changeBounds, readBounds } from './bounds'
import type { ChromiumPage } from './page'

/** Chromium can't lay one page into another, so a view is a window of its own that lies over its part of the parent. */
export class ChromiumView implements ShellView {
  private parent: ChromiumPage | undefined
  private area: Rectangle | undefined

  constructor(readonly page: ChromiumPage) {}

  setBounds(bounds: Rectangle): void {
    this.area = bounds
    if (this.parent) this.place(this.parent)
  }

  show(parent: ChromiumPage): void {
    this.parent = parent
    this.place(parent)
    this.page.background('Page.bringToFront')
  }

  hide(): void {
    this.parent = undefined
    changeBounds(this.page, { windowState: 'minimized' }).catch(() => {})
  }

  private place(parent: ChromiumPage): void {
    const { area } = this
    const move = async () => {
      await changeBounds(this.page, { windowState: 'normal' })
      if (!area) return
      const { left, top } = await readBounds(parent)
      await changeBounds(this.page, { left: left + area.x, top: top + area.y, width: area.width, height: area.height })
    }
    // Either page may be gone meanwhile.
    move().catch(() => {})
  }
}
