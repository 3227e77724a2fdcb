/*
 * Compares the built program with bare Chromium at start-up, reads the memory of its idle main
 * process, and compares the outbox with plain inserts. Both starts are watched in the same way:
 * the browser's port is read from its profile, a socket is opened to its page, and expressions are
 * evaluated there until they are true. Every run gets a temporary folder of its own, so no profile
 * or database is carried over to the next.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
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
  const windows: number[] = []
  const pages: number[] = []
  let memory = 0
  // Bare Chromium and the program take turns, so a slow spell of the machine touches both series.
  // Memory is not a median: the last round's value stays.
  for (let round = 0; round < 7; round++) {
    bare.push(await inTemporaryFolder(startBareChromium))
    const start = await inTemporaryFolder(startProgram)
    windows.push(start.windowAfter)
    pages.push(start.pageAfter)
    memory = start.megabytes
  }
  return [
    {
      name: 'start until the window stands, against bare Chromium',
      value: median(windows) / median(bare),
      limit: 1.5,
      unit: 'times',
    },
    { name: 'start until the first page is drawn', value: median(pages), limit: 1500, unit: 'ms' },
    { name: 'memory of the idle main process', value: memory, limit: 150, unit: 'MB' },
    {
      name: '10,000 events written and delivered, against plain rows',
      value: await inTemporaryFolder(measureOutbox),
      limit: 4,
      unit: 'times',
    },
  ]
}

/**
 * The empty page a browser begins with is also `complete`, so the address has to be checked as
 * well.
 */
const WINDOW_STANDS = "location.href !== 'about:blank' && document.readyState === 'complete'"
/**
 * While there is no root element the comparison is `undefined > 0`, which is false, so the polling
 * simply goes on.
 */
const PAGE_IS_DRAWN = "document.getElementById('root')?.innerText.trim().length > 0"

async function startBareChromium(folder: string): Promise<number> {
  const started = performance.now()
  // Port 0 lets Chromium choose a free port, which it writes into the profile for `addressOfPage`
  // to read. Chromium does not start as root with its sandbox on, and `getuid` does not exist on
  // Windows, hence the optional call.
  const browser = spawn(
    findChromium(),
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
    const page = await connectToPage(folder)
    await page.becomesTrue(WINDOW_STANDS)
    return performance.now() - started
  } finally {
    // The browser must be gone before the caller removes the folder, since it still writes to its
    // profile until then.
    await ended(browser)
  }
}

async function startProgram(folder: string): Promise<{ windowAfter: number; pageAfter: number; megabytes: number }> {
  const started = performance.now()
  const child = spawn(process.execPath, [program], {
    stdio: 'ignore',
    detached: true,
    env: {
      ...process.env,
      KORVANE_USER_DATA: folder,
      KORVANE_HEADLESS: '1',
      KORVANE_DEBUG_PORT: '0',
      HOME: folder,
    },
  })
  try {
    const page = await connectToPage(join(folder, 'chromium'))
    // Both times count from the same start, so the second includes the first. The order matters,
    // as the window is expected to stand before its content is drawn.
    await page.becomesTrue(WINDOW_STANDS)
    const windowAfter = performance.now() - started
    await page.becomesTrue(PAGE_IS_DRAWN)
    const pageAfter = performance.now() - started
    // Gives the work of starting time to settle, so that the memory read next is that of an idle
    // process.
    await sleep(4_000)
    return { windowAfter, pageAfter, megabytes: residentMegabytes(child.pid ?? 0) }
  } finally {
    await ended(child)
  }
}

/** One connection to the first page of the browser that works in this profile; more would slow its start down. */
async function connectToPage(profile: string) {
  let address: string | undefined
  while (!address) {
    await sleep(3)
    // Failures are expected at first: the port file is not written yet, or nothing answers on the
    // port. They count as no address, and the next attempt follows after 3 ms.
    address = await addressOfPage(profile).catch(() => undefined)
  }
  const socket = new WebSocket(address)
  await once(socket, 'open')
  const params = (expression: string) => JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: { expression } })
  return {
    // One request is out at a time, so the fixed id is enough and the next message is taken as its
    // answer. An answer without a result, such as an error, is not `true` and leads to another
    // attempt.
    async becomesTrue(expression: string): Promise<void> {
      for (;;) {
        socket.send(params(expression))
        const [answer] = await once(socket, 'message')
        if (JSON.parse(String(answer)).result?.result?.value === true) return
        await sleep(3)
      }
    },
  }
}

async function addressOfPage(profile: string): Promise<string | undefined> {
  // The first line of this file holds the port. Reading throws while the file is missing, which
  // the caller turns into another attempt.
  const [port] = readFileSync(join(profile, 'DevToolsActivePort'), 'utf8').split('\n')
  const targets: { type: string; webSocketDebuggerUrl: string }[] = JSON.parse(
    await (await fetch(`http://127.0.0.1:${port}/json/list`)).text(),
  )
  return targets.find(({ type }) => type === 'page')?.webSocketDebuggerUrl
}

/**
 * Linux reports this figure in kB, so 153,600 becomes 150 MB. Without a match the result is 0.
 */
const residentMegabytes = (pid: number): number =>
  Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1] ?? 0) / 1024

async function ended(child: ChildProcess): Promise<void> {
  // The listener is set before the signal is sent, so the exit cannot be missed.
  const end = new Promise(done => child.once('exit', done))
  child.kill('SIGTERM')
  await end
}

async function measureOutbox(folder: string): Promise<number> {
  const database = DatabaseRuntime.open(join(folder, 'events.db'))
  const count = 10_000
  const plainStart = performance.now()
  // One transaction for each row, just as for the events below, so that both sides pay for the
  // same number of commits.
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
  // Delivery starts only when all 10,000 events are written, and the handler that counts the last
  // one stops the dispatcher and ends the wait. The time therefore covers writing and delivery
  // together.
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

/**
 * Sorts a copy, so the caller's array keeps its order. Seven values give the fourth smallest, an
 * even count the upper of the middle two, and an empty array 0.
 */
const median = (values: number[]): number => [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0
