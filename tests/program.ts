import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { expect, vi } from 'vitest'
import { type Cloud, startCloud } from '../platform/cloud/server'

const PROGRAM = resolve(import.meta.dirname, '../dist/main/index.js')

/** The built program as a user has it, on an empty machine with a cloud of its own. */
export class Machine {
  readonly errors: string[] = []
  /** What the program has written to the terminal since its start. Without a screen, its error boxes stand there. */
  complaints = ''
  /** Further variables for the next start. */
  environment: Record<string, string> = {}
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
    return new Machine(folder, await startCloud({ port: 0, dataFolder: join(folder, 'cloud') }))
  }

  /** Starts the program and shows its window's page. */
  async open(): Promise<Page> {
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
        page.setDefaultTimeout(30_000)
        page.on('pageerror', error => this.errors.push(String(error.stack)))
        return page
      },
      { timeout: 30_000, interval: 50 },
    )
  }

  async quit(signal?: NodeJS.Signals) {
    await this.browser?.close()
    await this.stopProgram(signal)
    this.stopProgram = async () => {}
  }

  /** Comes back at the same address. */
  async restartCloud(pause: () => Promise<void>) {
    const port = Number(new URL(this.cloud.url).port)
    await this.cloud.close()
    await pause()
    this.cloud = await startCloud({ port, dataFolder: join(this.folder, 'cloud') })
  }

  async remove() {
    await this.quit()
    await this.cloud.close()
    await rm(this.folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  }
}
