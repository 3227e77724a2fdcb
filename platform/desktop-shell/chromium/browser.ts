import { errorText } from '../../../common/error-text'
import { createShellEvent } from '../shell-event'
import type { ProcessGone, Size } from '../types'
import type { DevToolsSession } from './devtools-pipe'
import { gpuProcessEnd } from './gpu-process-end'
import { openingAddress } from './page-server'
import { type Chromium, type ChromiumEnd, type ChromiumOptions, startChromium } from './process'

/** A page in the browser, ready for commands. */
export interface Target {
  readonly id: string
  readonly browser: DevToolsSession
  readonly session: DevToolsSession
  readonly gone: Promise<void>
}

interface TargetInfo {
  targetId: string
  type: string
  url: string
  openerId?: string
}

interface Opening {
  address: string
  target: Promise<Target>
}

const DEFAULT_SIZE: Size = { width: 1200, height: 800 }
/** The slowest start answers sooner. One that hangs would leave the user without any window or message. */
const LONGEST_SILENCE_MS = 60_000
const ignoreEnd = () => {}

/** The one Chromium process that shows all windows. Started again when a window is wanted after its end. */
export class Browser {
  product = 'Chromium'
  private running: Promise<Chromium> | undefined
  /** The window that Chromium starts with. The first `open` takes it. */
  private startWindow: Opening | undefined
  private readonly expected = new Map<string, { resolve: (target: Target) => void; reject: (error: Error) => void }>()
  private readonly leaving = new Map<string, () => void>()
  private readonly processGone = createShellEvent<ProcessGone>()
  private readonly startFailed = createShellEvent<ChromiumEnd>()
  private openings = 0
  private headless = false
  private hasAnswered = false
  private closing = false

  readonly onProcessGone = this.processGone.event
  /** Chromium ended before it answered for the first time. */
  readonly onStartFailed = this.startFailed.event

  constructor(private readonly options: () => Promise<ChromiumOptions>) {}

  start(size = DEFAULT_SIZE): Promise<Chromium> {
    this.running ??= this.launch(size).catch(error => {
      // The next window tries again: an update may have taken Chromium's files away for a moment.
      this.running = undefined
      if (this.hasAnswered) {
        this.processGone.fire({ type: 'Browser', reason: 'launch-failed', exitCode: -1, detail: errorText(error) })
      }
      throw error
    })
    return this.running
  }

  async open(size = DEFAULT_SIZE): Promise<Target> {
    const { devtools, openAppWindow } = await this.start(size)
    const prepared = this.startWindow
    this.startWindow = undefined
    if (prepared) return prepared.target
    const { address, target } = this.expectWindow()
    // Headless, a second start fails; else it is the only way to a window without tabs and address bar.
    if (this.headless) await devtools.send('Target.createTarget', { url: address, newWindow: true, ...size })
    else await openAppWindow(address)
    return target
  }

  /** A page without any window. */
  async openUnseen(): Promise<Target> {
    const { devtools, ended } = await this.start()
    const hidden = { url: 'about:blank', hidden: true, background: true }
    const { targetId } = await devtools.send<{ targetId: string }>('Target.createTarget', hidden)
    const { sessionId } = await devtools.send<{ sessionId: string }>('Target.attachToTarget', {
      targetId,
      flatten: true,
    })
    // Nobody but us can close it.
    const gone = ended.then(ignoreEnd)
    return { id: targetId, browser: devtools, session: devtools.session(sessionId), gone }
  }

  /** Ends Chromium once it has stored what the pages wrote. */
  async close(): Promise<void> {
    this.closing = true
    const chromium = await this.running?.catch(ignoreEnd)
    await chromium?.close()
  }

  private expectWindow(): Opening {
    const address = openingAddress(++this.openings)
    const target = new Promise<Target>((resolve, reject) => this.expected.set(address, { resolve, reject }))
    target.catch(ignoreEnd)
    return { address, target }
  }

  private async launch(size: Size): Promise<Chromium> {
    const opening = this.expectWindow()
    this.startWindow = opening
    const options = await this.options()
    this.headless = options.headless
    const chromium = await startChromium({
      ...options,
      args: [
        ...(options.args ?? []),
        // Without it Chromium ends with its last window, while the next may be on its way.
        '--keep-alive-for-test',
        `--window-size=${size.width},${size.height}`,
        `--app=${opening.address}`,
      ],
    })
    this.watch(chromium)
    return chromium
  }

  private watch(chromium: Chromium): void {
    const { devtools } = chromium
    devtools.on<{ sessionId: string; targetInfo: TargetInfo }>('Target.attachedToTarget', event =>
      this.receive(devtools.session(event.sessionId), event.sessionId, event.targetInfo, devtools),
    )
    devtools.on<{ targetId: string }>('Target.targetDestroyed', event => this.leaving.get(event.targetId)?.())
    chromium.onLine(line => {
      const gone = gpuProcessEnd(line)
      if (gone) this.processGone.fire(gone)
    })
    const silence = setTimeout(() => void chromium.close(), LONGEST_SILENCE_MS)
    void chromium.ended.then(end => {
      clearTimeout(silence)
      const hadPages = this.leaving.size + this.expected.size > 0
      this.running = undefined
      this.startWindow = undefined
      for (const { reject } of this.expected.values()) reject(new Error('Chromium has ended.'))
      this.expected.clear()
      for (const leave of [...this.leaving.values()]) leave()
      if (this.closing) return
      if (this.hasAnswered) this.processGone.fire(describeEnd(end, hadPages))
      else this.startFailed.fire(end)
    })

    const pages = [{ type: 'page' }]
    devtools.send('Target.setDiscoverTargets', { discover: true, filter: pages }).catch(ignoreEnd)
    // A page must not start before its bridge script is in place.
    const attach = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: pages }
    devtools.send('Target.setAutoAttach', attach).catch(ignoreEnd)
    devtools.send<{ product: string }>('Browser.getVersion').then(version => {
      clearTimeout(silence)
      this.hasAnswered = true
      this.product = version.product
    }, ignoreEnd)
  }

  private receive(session: DevToolsSession, sessionId: string, info: TargetInfo, browser: DevToolsSession): void {
    // An unseen page, to which we have attached ourselves.
    if (info.type !== 'page') return
    const expected = this.expected.get(info.url)
    if (!expected && (info.openerId || info.url.startsWith('chrome:'))) {
      // A page or a browser shortcut opened a window. It ends before it loads anything.
      browser.send('Target.closeTarget', { targetId: info.targetId }).catch(ignoreEnd)
      return
    }
    session.send('Runtime.runIfWaitingForDebugger').catch(ignoreEnd)
    if (!expected) {
      // Somebody else's, such as a test's that joined by the debugging port.
      browser.send('Target.detachFromTarget', { sessionId }).catch(ignoreEnd)
      return
    }
    this.expected.delete(info.url)
    const gone = new Promise<void>(resolve => {
      this.leaving.set(info.targetId, () => {
        this.leaving.delete(info.targetId)
        if (this.startWindow?.address === info.url) this.startWindow = undefined
        resolve()
      })
    })
    expected.resolve({ id: info.targetId, browser, session, gone })
  }
}

/** Told to end by a signal, Chromium also answers with code 0; only after its last window is that its own end. */
function describeEnd({ exitCode, signal, lastLines }: ChromiumEnd, hadPages: boolean): ProcessGone {
  const reason = exitCode ? 'crashed' : signal || hadPages ? 'killed' : 'clean-exit'
  return { type: 'Browser', reason, exitCode: exitCode ?? -1, detail: [signal ?? [], lastLines].flat().join('\n') }
}
