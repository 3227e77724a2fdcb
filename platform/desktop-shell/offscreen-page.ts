import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { DevToolsSession } from './chromium/devtools-pipe'
import { type Chromium, startChromium } from './chromium/process'

interface Size {
  width: number
  height: number
}

interface Tab {
  targetId: string
  session: DevToolsSession
  /** Of a world beside the document's own, whose names the document can't shadow. */
  contextId: number
}

/** Connecting in advance and looking a name up are no requests, and would pass the filter for those. */
const NO_NETWORK = ['--host-resolver-rules=MAP * ~NOTFOUND', '--no-proxy-server']
/** Else Chromium first loads its page for new tabs, which takes longer than most documents. */
const NO_FIRST_PAGE = ['--no-startup-window', '--keep-alive-for-test']

/**
 * A page that nobody sees and that loads nothing from outside. It has a Chromium of its own, since a hidden page of
 * the visible one gets no animation frames.
 */
export async function openOffscreenPage(size: Size): Promise<OffscreenPage> {
  const folder = await mkdtemp(join(tmpdir(), `korvane-offscreen-korvane${process.pid}-`))
  const removeFolder = () => rm(folder, { recursive: true, force: true, maxRetries: 10 })
  try {
    const args = [...NO_NETWORK, ...NO_FIRST_PAGE]
    const chromium = await startChromium({ profile: join(folder, 'profile'), headless: true, args })
    return new OffscreenPage(chromium, size, removeFolder)
  } catch (error) {
    await removeFolder()
    throw error
  }
}

export class OffscreenPage {
  private tab?: Tab
  private closing?: Promise<void>

  constructor(
    private readonly chromium: Chromium,
    private readonly size: Size,
    private readonly removeProfile: () => Promise<void>,
  ) {}

  /** Each document gets a new tab: one whose navigation was stopped hangs at the next. */
  async load(html: string): Promise<void> {
    const { devtools } = this.chromium
    const last = this.tab
    this.tab = undefined
    const { targetId } = await devtools.send<{ targetId: string }>('Target.createTarget', { url: 'about:blank' })
    // Only now, so that their window stays.
    if (last) await devtools.send('Target.closeTarget', { targetId: last.targetId })
    const attached = await devtools.send<{ sessionId: string }>('Target.attachToTarget', { targetId, flatten: true })
    const session = devtools.session(attached.sessionId)
    session.on<{ requestId: string }>('Fetch.requestPaused', ({ requestId }) => {
      // Any other reason puts an error page in the document's place. The tab may be gone by now.
      session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(() => {})
    })
    await Promise.all([
      session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      session.send('Emulation.setDeviceMetricsOverride', { ...this.size, deviceScaleFactor: 1, mobile: false }),
      session.send('Emulation.setScrollbarsHidden', { hidden: true }),
    ])
    // Not by a data address, which fails above 2 MB. A tab's main frame has the tab's id.
    await session.send('Page.setDocumentContent', { frameId: targetId, html })
    const world = await session.send<{ executionContextId: number }>('Page.createIsolatedWorld', { frameId: targetId })
    this.tab = { targetId, session, contextId: world.executionContextId }
  }

  /** The script's value; a promise is waited for. Fails when the document has left the tab. */
  async run(script: string): Promise<unknown> {
    const { session, contextId } = this.loaded()
    const { result, exceptionDetails } = await session.send<{
      result: { value?: unknown; description?: string }
      exceptionDetails?: object
    }>('Runtime.evaluate', { expression: script, contextId, awaitPromise: true, returnByValue: true })
    if (exceptionDetails) throw new Error(result.description ?? 'The script failed.')
    return result.value
  }

  /** These rows of the document, as PNG. */
  async capture(rows: { y: number; height: number }): Promise<Buffer> {
    const clip = { x: 0, width: this.size.width, ...rows, scale: 1 }
    const { data } = await this.loaded().session.send<{ data: string }>('Page.captureScreenshot', {
      format: 'png',
      clip,
      captureBeyondViewport: true,
    })
    return Buffer.from(data, 'base64')
  }

  close(): Promise<void> {
    this.closing ??= this.chromium.close().then(this.removeProfile)
    return this.closing
  }

  private loaded(): Tab {
    if (!this.tab) throw new Error('No document is loaded.')
    return this.tab
  }
}
