import { type ChildProcess, spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { WebSocket } from 'ws'
import { DatabaseRuntime } from '../main/store/database-runtime'
import { insertOutbox } from '../main/store/domain-events'
import { OutboxDispatcher } from '../main/store/outbox-dispatcher'
import { findChromium } from '../platform/desktop-shell/chromium/process'
import type { Measurement } from './measurement'

const program = resolve(import.meta.dirname, '../dist/main/index.js')

/** How fast the built program shows its window, what it needs while idle, and what events cost. */
export async function measureFoundation(): Promise<Measurement[]> {
  const bare: number[] = []
  const own: number[] = []
  let memory = 0
  for (let round = 0; round < 5; round++) {
    bare.push(await inTemporaryFolder(startBareChromium))
    const { shownAfter, megabytes } = await inTemporaryFolder(startProgram)
    own.push(shownAfter)
    memory = megabytes
  }
  return [
    {
      name: 'start until the window stands, against bare Chromium',
      value: median(own) / median(bare),
      limit: 1.5,
      unit: 'times',
    },
    { name: 'start until the window stands', value: median(own), limit: 1500, unit: 'ms' },
    { name: 'memory of the idle main process', value: memory, limit: 150, unit: 'MB' },
    {
      name: '10,000 events written and delivered, against plain rows',
      value: await inTemporaryFolder(measureOutbox),
      limit: 4,
      unit: 'times',
    },
  ]
}

async function startBareChromium(folder: string): Promise<number> {
  const started = performance.now()
  const executable = findChromium()
  if (!executable) throw new Error('No Chromium found.')
  const browser = spawn(
    executable,
    [
      '--headless=new',
      '--remote-debugging-port=0',
      `--user-data-dir=${folder}`,
      '--no-first-run',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      '--app=data:text/html,<title>x</title>',
    ],
    { stdio: 'ignore', detached: true },
  )
  try {
    await pageStands(() => Number(readFileSync(join(folder, 'DevToolsActivePort'), 'utf8').split('\n')[0]))
    return performance.now() - started
  } finally {
    await ended(browser)
  }
}

async function startProgram(folder: string): Promise<{ shownAfter: number; megabytes: number }> {
  const port = 20_000 + Math.floor(Math.random() * 10_000)
  const started = performance.now()
  const child = spawn(process.execPath, [program], {
    stdio: 'ignore',
    detached: true,
    env: {
      ...process.env,
      KORVANE_USER_DATA: folder,
      KORVANE_HEADLESS: '1',
      KORVANE_DEBUG_PORT: String(port),
      HOME: folder,
    },
  })
  try {
    await pageStands(() => port)
    const shownAfter = performance.now() - started
    await sleep(5_000)
    return { shownAfter, megabytes: residentMegabytes(child.pid ?? 0) }
  } finally {
    await ended(child)
  }
}

/** Waits until the first page of a browser has loaded. */
async function pageStands(port: () => number): Promise<void> {
  for (;;) {
    try {
      const pages = (await (await fetch(`http://127.0.0.1:${port()}/json/list`)).json()) as {
        type: string
        webSocketDebuggerUrl: string
      }[]
      const page = pages.find(({ type }) => type === 'page')
      if (page && (await readyState(page.webSocketDebuggerUrl)) === 'complete') return
    } catch {
      // Not listening yet.
    }
    await sleep(5)
  }
}

const readyState = (address: string): Promise<unknown> =>
  new Promise((done, fail) => {
    const socket = new WebSocket(address)
    socket.once('error', fail)
    socket.once('open', () =>
      socket.send(
        JSON.stringify({
          id: 1,
          method: 'Runtime.evaluate',
          params: { expression: 'location.href === "about:blank" ? "" : document.readyState' },
        }),
      ),
    )
    socket.once('message', data => {
      socket.close()
      done(JSON.parse(String(data)).result?.result?.value)
    })
  })

const residentMegabytes = (pid: number): number =>
  Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1] ?? 0) / 1024

async function ended(child: ChildProcess): Promise<void> {
  const end = new Promise(done => child.once('exit', done))
  child.kill('SIGTERM')
  await end
}

async function measureOutbox(folder: string): Promise<number> {
  const database = DatabaseRuntime.open(join(folder, 'events.db'))
  const count = 10_000
  const plainStart = performance.now()
  for (let index = 0; index < count; index++) {
    database.transaction(connection =>
      connection
        .prepare('INSERT INTO app_settings (key, value_json, updated_at) VALUES (?, ?, ?)')
        .run(`bench-${index}`, '{}', index),
    )
  }
  const plain = performance.now() - plainStart

  const start = performance.now()
  for (let index = 0; index < count; index++) {
    database.transaction(connection => insertOutbox(connection, 'bench', 'bench', String(index), { index }, Date.now()))
  }
  let delivered = 0
  await new Promise<void>(done => {
    const dispatcher = new OutboxDispatcher(database, async () => {
      delivered += 1
      if (delivered === count) {
        dispatcher.stop()
        done()
      }
    })
    dispatcher.start(50)
  })
  const events = performance.now() - start
  await sleep(100)
  database.close()
  return events / plain
}

async function inTemporaryFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), 'korvane-bench-'))
  try {
    return await work(folder)
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 })
  }
}

const median = (values: number[]): number => [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0
