import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, expect, onTestFinished, TestRunner, vi } from 'vitest'
import { type Cloud, startCloud } from '../platform/cloud/server'
import { PageErrors } from './page-errors'
import { endProcessesIn } from './processes'
import { LONGEST_WAIT_MS } from './time-limits'

const PROGRAM = resolve(import.meta.dirname, '../dist/main/index.js')

/** A program that hangs must not outlive its journey. */
const LONGEST_LAST_QUIT_MS = 15_000

// Pages ask the cloud by themselves, so nobody knows which request meets a trouble, or when the page says so.
const MODEL_NOT_RENEWED = 'managed LLM setup failed'
const LOGIN_REFUSED = ['login_time_out', '登录已过期', MODEL_NOT_RENEWED]
const cloudOutOfReach = ({ url }: Cloud) => [
  `${url}/`,
  '无法连接服务',
  'fetch failed',
  'Sync app schemas error',
  MODEL_NOT_RENEWED,
]

/** Its practice model writes faster than people read. */
const startCloudOf = (folder: string, port: number) =>
  startCloud({ port, dataFolder: join(folder, 'cloud'), modelPace: 4 })

/** Those that were made before the tests of a file, for all of them. */
const sharedMachines: Machine[] = []
afterAll(() => Promise.all(sharedMachines.map(finish)))

async function finish(machine: Machine): Promise<void> {
  await machine.remove()
  expect(machine.errors, 'errors of the page, but for those that `allowErrors` names').toEqual([])
}

/**
 * The built program as a user has it, on an empty machine with a cloud of its own. The machine goes with the test that
 * made it, also with one that timed out, and then an error of its pages fails that test.
 */
export class Machine {
  /** What the program has written to the terminal since its start. Without a screen, its error boxes stand there. */
  complaints = ''
  /** Further variables for the next start. */
  environment: Record<string, string> = {}
  private readonly pageErrors = new PageErrors()
  private stopHearing = () => {}
  private removal?: Promise<void>
  private browser?: Browser
  private stopProgram: (signal?: NodeJS.Signals) => Promise<void> = async () => {}

  private constructor(
    readonly folder: string,
    public cloud: Cloud,
    /** The data folder of the next start. */
    public userData = join(folder, 'user'),
  ) {}

  static async create(): Promise<Machine> {
    const folder = await mkdtemp(join(tmpdir(), 'korvane-journey-'))
    const machine = new Machine(folder, await startCloudOf(folder, 0))
    if (TestRunner.getCurrentTest()) onTestFinished(() => finish(machine))
    else sharedMachines.push(machine)
    return machine
  }

  /** Of its pages so far, uncaught or in the console, without those that are allowed. */
  get errors(): string[] {
    return this.pageErrors.unexpected
  }

  /** Names console errors that the journey provokes, as narrowly as it can. */
  allowErrors(...provoked: (string | RegExp)[]): void {
    this.pageErrors.allow(...provoked)
  }

  /** Starts the program and shows its window's page. */
  async open(): Promise<Page> {
    if (this.removal) throw new Error('The journey is over.')
    const program = spawn(process.execPath, [PROGRAM], {
      // With a channel to its starter, the program leaves its new start after a sign-out to the test.
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
      env: {
        ...process.env,
        HOME: join(this.folder, 'home'),
        LANG: 'zh_CN.UTF-8',
        LC_ALL: '',
        KORVANE_USER_DATA: this.userData,
        KORVANE_CLOUD_URL: this.cloud.url,
        KORVANE_CLOUD_DATA: join(this.folder, 'cloud'),
        KORVANE_HEADLESS: '1',
        KORVANE_DEBUG_PORT: '0',
        // Without a real Python, no environment is made for it.
        DRELLIS_PYTHON_BASE: process.execPath,
        ...this.environment,
      },
    })
    const ended = once(program, 'exit')
    this.complaints = ''
    program.stderr?.on('data', text => {
      this.complaints += text
    })
    const portFile = join(this.userData, 'chromium/DevToolsActivePort')
    this.stopProgram = async (signal = 'SIGTERM') => {
      program.kill(signal)
      await ended
      await rm(portFile, { force: true })
    }
    return vi.waitFor(
      async () => {
        const [port] = (await readFile(portFile, 'utf8')).split('\n')
        this.browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
        const page = this.browser.contexts()[0]?.pages()[0] ?? expect.fail('The program shows no page.')
        page.setDefaultTimeout(LONGEST_WAIT_MS)
        await leaveToastsAlone(page)
        const stopWatching = this.pageErrors.watch(page)
        // The program closes its window after a sign-out, in the middle of whatever the page has asked.
        const onClose = () => this.allowErrors(...cloudOutOfReach(this.cloud), ...LOGIN_REFUSED)
        page.once('close', onClose)
        this.stopHearing = () => {
          stopWatching()
          page.off('close', onClose)
        }
        return page
      },
      { interval: 50 },
    )
  }

  async quit(signal?: NodeJS.Signals) {
    this.stopHearing()
    await this.browser?.close()
    await this.stopProgram(signal)
    this.stopProgram = async () => {}
  }

  /** From now on the cloud refuses every login that it has given. */
  expireLogins(): void {
    this.allowErrors(...LOGIN_REFUSED)
    this.cloud.switches.expireLogins()
  }

  /** Comes back at the same address. */
  async restartCloud(meanwhile: () => Promise<void>) {
    const port = Number(new URL(this.cloud.url).port)
    this.allowErrors(...cloudOutOfReach(this.cloud))
    await this.cloud.close()
    await meanwhile()
    if (this.removal) throw new Error('The journey is over.')
    this.cloud = await startCloudOf(this.folder, port)
  }

  remove(): Promise<void> {
    this.removal ??= this.clearAway()
    return this.removal
  }

  private async clearAway(): Promise<void> {
    await Promise.race([this.quit(), pause(LONGEST_LAST_QUIT_MS, undefined, { ref: false })])
    await this.stopProgram('SIGKILL')
    // A partner's Chrome is meant to outlive the program.
    endProcessesIn(this.folder)
    await this.cloud.close()
    await rm(this.folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  }
}

/** A toast that appears under the resting mouse stays there, over the next thing to click, until the mouse moves away. */
const leaveToastsAlone = (page: Page) =>
  page.addLocatorHandler(
    page.locator('[data-sonner-toast]:hover'),
    // The window may be closing.
    () => page.mouse.move(0, 0).catch(() => {}),
    { noWaitAfter: true },
  )
