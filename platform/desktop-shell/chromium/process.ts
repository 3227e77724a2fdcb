import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { localeFallback, localeLanguage } from '../locale-fallback'
import { ADDRESS_BAR_PAGES } from './address-bar-pages'
import { chromiumPlaces } from './chromium-places.mjs'
import { DevToolsPipe } from './devtools-pipe'
import { isProfileInUse } from './profile-owner'

export interface ChromiumOptions {
  /** The folder of cookies, local storage and caches. One process at a time uses it. */
  profile: string
  headless: boolean
  args?: readonly string[]
  executable?: string
}

export interface ChromiumEnd {
  exitCode: number | null
  signal?: NodeJS.Signals
  /** The last lines that Chromium wrote, to say why it ended. */
  lastLines: readonly string[]
}

export interface Chromium {
  readonly devtools: DevToolsPipe
  readonly ended: Promise<ChromiumEnd>
  /** Each line of Chromium's error output. */
  onLine(listener: (line: string) => void): void
  /** Opens one more app window in this process. */
  openAppWindow(url: string): Promise<void>
  /** Lets Chromium write what it holds, then ends it. */
  close(): Promise<void>
}

const QUIET = [
  // Or a bar above every page warns of the switch that leads the pages' host name to our server.
  '--test-type',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-quic',
  '--disable-sync',
  // Pages that come back out of a cache would not report that they have loaded. A spare process for the next tab
  // would start just when the first window needs the machine, and then wait in vain.
  `--disable-features=BackForwardCache,SpareRendererForSitePerProcess,Translate,${ADDRESS_BAR_PAGES}`,
  '--hide-crash-restore-bubble',
  '--password-store=basic',
  // The first page would wait for the network's own process to start. On Linux that one has no sandbox to lose.
  ...(process.platform === 'linux' ? ['--enable-features=NetworkServiceInProcess2'] : []),
]

const CLOSING_MS = 5_000

/**
 * Many Linux distributions ship Chromium in English alone, and it then tells pages that this is the user's language.
 * Where the system has no language, the program's own counts.
 */
export function languageArguments(environment: NodeJS.ProcessEnv, platform = process.platform): string[] {
  if (platform !== 'linux') return []
  return [`--accept-lang=${localeLanguage(environment)?.replace('_', '-') ?? 'zh-CN'}`]
}

export function findChromium(): string {
  const found = chromiumPlaces().find(place => existsSync(place))
  if (!found) throw new Error('找不到 Chromium。请安装 Chromium（Debian：apt install chromium）后重新启动。')
  return found
}

/** Starts a Chromium of its own, driven over the DevTools pipe. It ends when this process ends, however that happens. */
export async function startChromium(options: ChromiumOptions): Promise<Chromium> {
  const { profile, headless, args = [], executable = findChromium() } = options
  await prepareProfile(profile)
  const common = [`--user-data-dir=${profile}`, ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])]
  const mode = headless ? ['--headless=new', '--disable-gpu', '--screen-info={1920x1080}'] : []
  const child = spawn(
    executable,
    [...common, ...QUIET, ...languageArguments(process.env), ...mode, '--remote-debugging-pipe', ...args],
    {
      env: { ...process.env, ...localeFallback() },
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // A group of its own: Ctrl+C in the terminal goes to us, and we close Chromium in good order.
      detached: process.platform !== 'win32',
    },
  )
  const [, , errors, output, input] = child.stdio as unknown as [null, null, Readable, Writable, Readable]
  const lines = createInterface({ input: errors })
  const ended = endOf(child, lines)
  const devtools = new DevToolsPipe(output, input)

  return {
    devtools,
    ended,
    onLine: listener => void lines.on('line', listener),
    openAppWindow: url =>
      new Promise((resolve, reject) => {
        // The new process only hands the address over to the running one, then ends.
        const messenger = spawn(executable, [...common, `--app=${url}`], { stdio: 'ignore' })
        messenger.once('error', reject)
        messenger.once('exit', code => {
          if (code === 0) resolve()
          else reject(new Error(`Chromium opened no further window (exit code ${code}).`))
        })
      }),
    async close() {
      devtools.close()
      const late = setTimeout(() => child.kill('SIGKILL'), CLOSING_MS)
      await ended
      clearTimeout(late)
    },
  }
}

function endOf(child: ChildProcess, lines: ReturnType<typeof createInterface>): Promise<ChromiumEnd> {
  const lastLines: string[] = []
  lines.on('line', line => {
    lastLines.push(line)
    if (lastLines.length > 5) lastLines.shift()
  })
  return new Promise(resolve => {
    child.once('error', error => resolve({ exitCode: null, lastLines: [error.message] }))
    child.once('exit', (exitCode, signal) => resolve({ exitCode, signal: signal ?? undefined, lastLines }))
  })
}

async function prepareProfile(profile: string): Promise<void> {
  if (!existsSync(profile)) {
    await mkdir(join(profile, 'Default'), { recursive: true, mode: 0o700 })
    // The program's own pages need no offer to translate them, or to keep passwords and addresses.
    const preferences = {
      credentials_enable_service: false,
      profile: { password_manager_enabled: false },
      autofill: { profile_enabled: false, credit_card_enabled: false },
      translate: { enabled: false },
    }
    await writeFile(join(profile, 'Default', 'Preferences'), JSON.stringify(preferences))
    return
  }
  // A Chromium whose program was killed still needs a moment to end. One started meanwhile would only hand its
  // window over to the dying one.
  for (let waited = 0; waited < CLOSING_MS && (await isProfileInUse(profile)); waited += 20) await sleep(20)
}
