/*
 * Serves the built pages from a local port and starts a Chromium that is led there, so the server
 * must listen before the browser starts.
 */
import { join } from 'node:path'
import { type Browser, chromium } from 'playwright-core'
import { PAGE_ORIGIN } from '../common/app-constants'
import { ADDRESS_BAR_PAGES } from '../platform/desktop-shell/chromium/address-bar-pages'
import { PageServer } from '../platform/desktop-shell/chromium/page-server'
import { findChromium } from '../platform/desktop-shell/chromium/process'

export interface PagesAlone {
  browser: Browser
  close(): Promise<void>
}

/** A Chromium that finds built pages at their usual origin, with no program behind them. */
export async function openPagesAlone(folder = join(import.meta.dirname, '../dist/pages')): Promise<PagesAlone> {
  // A page's socket is cut at once, as nobody would answer it.
  const server = new PageServer(folder, (_request, socket) => socket.destroy())
  const port = await server.listen()
  // Maps port 80 of the origin's host to whichever port the server got, so addresses stay as they
  // are.
  const hostRule = `--host-resolver-rules=MAP ${new URL(PAGE_ORIGIN).hostname}:80 127.0.0.1:${port}`
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: ['--no-sandbox', '--disable-gpu', `--disable-features=${ADDRESS_BAR_PAGES}`, hostRule],
  })
  return {
    browser,
    async close() {
      await browser.close()
      server.close()
    },
  }
}
