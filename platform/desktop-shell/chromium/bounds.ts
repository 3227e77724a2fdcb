/*
 * Reads and changes a page's window frame through DevTools commands, which find the window from
 * the page that sends them.
 */
import type { ChromiumPage } from './page'

export interface Bounds {
  left: number
  top: number
  width: number
  height: number
  windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen'
}

/** The outer frame of the browser window that shows the page. */
export async function readBounds(page: ChromiumPage): Promise<Bounds> {
  return (await page.command<{ bounds: Bounds }>('Browser.getWindowForTarget')).bounds
}

/**
 * Fields left out stay unchanged. The protocol takes no position or size together with a state
 * other than normal.
 */
export async function changeBounds(page: ChromiumPage, bounds: Partial<Bounds>): Promise<void> {
  const { windowId } = await page.command<{ windowId: number }>('Browser.getWindowForTarget')
  await page.command('Browser.setWindowBounds', { windowId, bounds })
}
