import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { PAGE_ORIGIN } from '../common/app-constants'
import { PageServer } from '../platform/desktop-shell/chromium/page-server'
import { findChromium } from '../platform/desktop-shell/chromium/process'
import { build } from '../scripts/build.mjs'

/** One group of the workbench in a real page. An uncaught error of the page fails the journey. */
export const workbenchJourney = (name: string, group: string, walk: (page: Page) => Promise<void>) =>
  it(name, async () => {
    await build({ only: ['pages'] })
    const server = new PageServer(join(import.meta.dirname, '../dist/pages'), (_request, socket) => socket.destroy())
    const port = await server.listen()
    const browser = await chromium.launch({
      executablePath: findChromium(),
      args: [
        '--no-sandbox',
        '--disable-gpu',
        `--host-resolver-rules=MAP ${new URL(PAGE_ORIGIN).hostname}:80 127.0.0.1:${port}`,
      ],
    })
    try {
      const page = await browser.newPage({
        viewport: { width: 1200, height: 800 },
        locale: 'zh-CN',
        reducedMotion: 'reduce',
        permissions: ['clipboard-read', 'clipboard-write'],
      })
      page.setDefaultTimeout(30_000)
      const errors: string[] = []
      page.on('pageerror', error => errors.push(String(error.stack)))
      await page.goto(`${PAGE_ORIGIN}/#/test?only=${group}`)
      await walk(page)
      expect(errors).toEqual([])
    } finally {
      await browser.close()
      server.close()
    }
  }, 60_000)
