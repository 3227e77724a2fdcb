import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { cp, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import WebSocket from 'ws'
import { PICKER_ORIGIN } from '../../../common/apps/designer-messages'
import { reasonOf } from '../../../platform/chrome/reason-of'
import { type PageReport, pickerScript } from '../../../platform/element-picker/page-messages'
import { PickerLink } from '../../../platform/element-picker/picker-link'
import { sha256 } from '../../../platform/sha256'
import { log } from '../../logging/product-log'
import type { SocketSecret } from '../socket-secret'
import type { EngineState } from './engine-state'

const EXTENSION_MS = 3_000
const FIRST_TAB_NUMBER = 1000

/** What the picker needs of the designer server. */
export interface PickerServer {
  readonly port: number
  readonly secret: SocketSecret
  readonly hasBrowserWindow: boolean
}

/** Gets the element picker into a Chrome: as an extension, or page by page where Chrome takes none. */
export class PickerSetup {
  constructor(
    /** Holds what the build made of the picker. */
    private readonly builtFolder: string,
    private readonly runtimeFolder: string,
    private readonly server: () => PickerServer,
  ) {}

  /** A copy of the extension is told the server's port and secret. */
  async extensionSwitches(): Promise<string[]> {
    const built = join(this.builtFolder, 'chrome-extension')
    if (!existsSync(built)) {
      log.warn('No extension directory found, browser will start without custom extensions')
      return []
    }
    const copy = join(this.runtimeFolder, 'extensions', 'chrome-extension')
    await cp(built, copy, { recursive: true })
    await renameWorker(copy)
    const { port, secret } = this.server()
    await writeFile(join(copy, 'link.json'), JSON.stringify({ port, secret: secret.text }))
    return [`--load-extension=${copy}`, `--disable-extensions-except=${copy}`]
  }

  /** Google's own builds ignore the switch, and say nothing about it. */
  async injectUnlessLoaded(state: EngineState): Promise<void> {
    const { context } = state.chrome
    // On a busy machine the worker is there a while before its connection.
    const isLoaded = () =>
      this.server().hasBrowserWindow || context.serviceWorkers().some(worker => worker.url().startsWith(PICKER_ORIGIN))
    for (const deadline = Date.now() + EXTENSION_MS; !isLoaded() && Date.now() < deadline; ) await pause(50)
    if (isLoaded()) return
    await this.inject(state).catch(error => log.error(`[picker] cannot be put into the pages: ${reasonOf(error)}`))
  }

  private async inject(state: EngineState): Promise<void> {
    const { browser, context } = state.chrome
    const binding = `k${randomBytes(20).toString('hex')}`
    const tabs: Page[] = []
    const inFrames = (pages: Page[], script: string) =>
      Promise.allSettled(pages.flatMap(page => page.frames()).map(frame => frame.evaluate(script)))
    const { port, secret } = this.server()
    const link = new PickerLink(
      () => new WebSocket(`ws://127.0.0.1:${port}`, secret.text, { origin: PICKER_ORIGIN }),
      (tab, detail) => {
        // A site can watch events being sent, so this one's name gives away only a part of the binding's.
        const event = `new CustomEvent("${binding.slice(0, 12)}-order", ${JSON.stringify({ detail })})`
        void inFrames(tabs.slice(tab - FIRST_TAB_NUMBER).slice(0, 1), `dispatchEvent(${event})`)
      },
    )
    browser.once('disconnected', () => link.close())

    await context.exposeBinding(binding, async ({ page }, report: PageReport) => {
      if (!tabs.includes(page)) {
        const number = FIRST_TAB_NUMBER + tabs.push(page) - 1
        page.once('close', () => link.tabClosed(number))
      }
      const tab = FIRST_TAB_NUMBER + tabs.indexOf(page)
      const answer = link.receive(tab, report)
      if (report.kind !== 'hello' || !report.isNew || state.ledTo(report.url)) return answer
      if (await wasTyped(page, report.url)) link.addressTyped(tab, report.url)
      return answer
    })
    const script = pickerScript(await readFile(join(this.builtFolder, 'injected.js'), 'utf8'), binding)
    await context.addInitScript(script)
    await inFrames(state.pages, script)
  }
}

/** A profile keeps the worker that it knows under a name and a version, so each build of the worker has its own. */
async function renameWorker(extension: string): Promise<void> {
  const manifestFile = join(extension, 'manifest.json')
  const manifest = JSON.parse(await readFile(manifestFile, 'utf8'))
  const worker = await readFile(join(extension, manifest.background.service_worker))
  const build = sha256(worker).slice(0, 8)
  const version = `1.${Number.parseInt(build.slice(0, 4), 16)}.${Number.parseInt(build.slice(4), 16)}`
  const service_worker = `service-worker-${build}.js`
  await writeFile(join(extension, service_worker), worker)
  await writeFile(manifestFile, JSON.stringify({ ...manifest, version, background: { service_worker } }))
}

/** The tab may have gone on to another address by the time that it answers. */
async function wasTyped(page: Page, url: string): Promise<boolean> {
  const devtools = await page.context().newCDPSession(page)
  const { entries, currentIndex } = await devtools.send('Page.getNavigationHistory').finally(() => devtools.detach())
  const entry = entries.slice(0, currentIndex + 1).findLast(visited => visited.url === url) ?? entries[currentIndex]
  return ['typed', 'generated'].includes(entry?.transitionType ?? '')
}
