import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { chromium } from 'playwright-core'
import { PAGE_ORIGIN } from '../common/app-constants'
import { findChromium } from '../platform/desktop-shell/chromium/process'
import { inTemporaryFolder, type Measurement, median } from './measurement'

const PROGRAM = resolve(import.meta.dirname, '../dist/main/index.js')
const ROUNDS = 11
/** Watching a start slows it down, so nobody looks before it is over. The page's own clock tells what happened when. */
const UNWATCHED_MS = 2_000
/** Without a colour Chromium reports no painting. */
const EMPTY_PAGE = 'data:text/html,<body bgcolor=silver>'

/** Milliseconds from the start of the process. */
interface PageTimes {
  /** The page is painted and its scripts have run. */
  shown: number
  /** Its largest text or picture is painted. */
  drawn: number
}

/** How fast the built program shows its window on the first day, and what it needs while idle. */
export async function measureStart(): Promise<Measurement[]> {
  const bare: PageTimes[] = []
  const starts: (PageTimes & { megabytes: number })[] = []
  for (let round = 0; round < ROUNDS; round++) {
    bare.push(await inTemporaryFolder(startBareChromium))
    starts.push(await inTemporaryFolder(startProgram))
  }
  const shown = (all: PageTimes[]) => median(all.map(times => times.shown))
  return [
    {
      name: 'start until the window is shown, against bare Chromium',
      value: shown(starts) / shown(bare),
      limit: 1.5,
      unit: 'times',
    },
    {
      name: 'start until the sign-in page is drawn',
      value: median(starts.map(({ drawn }) => drawn)),
      limit: 1500,
      unit: 'ms',
    },
    {
      name: 'memory of the idle main process',
      value: median(starts.map(({ megabytes }) => megabytes)),
      limit: 150,
      unit: 'MB',
    },
  ]
}

async function startBareChromium(folder: string): Promise<PageTimes> {
  const started = Date.now()
  const browser = spawn(
    findChromium(),
    [
      '--headless=new',
      '--disable-gpu',
      '--remote-debugging-port=0',
      `--user-data-dir=${folder}`,
      '--no-first-run',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      `--app=${EMPTY_PAGE}`,
    ],
    { stdio: 'ignore', env: { ...process.env, HOME: folder } },
  )
  try {
    return await readPageTimes(folder, EMPTY_PAGE, started)
  } finally {
    await end(browser)
  }
}

async function startProgram(folder: string): Promise<PageTimes & { megabytes: number }> {
  const started = Date.now()
  const program = spawn(process.execPath, [PROGRAM], {
    stdio: 'ignore',
    env: { ...process.env, KORVANE_USER_DATA: folder, KORVANE_HEADLESS: '1', KORVANE_DEBUG_PORT: '0', HOME: folder },
  })
  try {
    const times = await readPageTimes(join(folder, 'chromium'), `${PAGE_ORIGIN}/#/login`, started)
    const status = readFileSync(`/proc/${program.pid}/status`, 'utf8')
    return { ...times, megabytes: Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) / 1024 }
  } finally {
    await end(program)
  }
}

const READ_TIMES = `{
  const largest = new PerformanceObserver(() => {})
  largest.observe({ type: 'largest-contentful-paint', buffered: true })
  const painted = performance.getEntriesByName('first-paint')[0]?.startTime ?? NaN
  const loaded = performance.getEntriesByType('navigation')[0].loadEventEnd || NaN
  const drawn = largest.takeRecords().at(-1)?.startTime ?? painted
  ;[Math.max(painted, loaded), drawn].map(time => performance.timeOrigin + time)
}`

/** Fails unless the window shows this address: the empty page that ours opens with must never be the one that is timed. */
async function readPageTimes(profile: string, address: string, started: number): Promise<PageTimes> {
  await sleep(UNWATCHED_MS)
  const [port] = readFileSync(join(profile, 'DevToolsActivePort'), 'utf8').split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  try {
    const page = browser.contexts()[0]?.pages()[0]
    if (page?.url() !== address) throw new Error(`After ${UNWATCHED_MS} ms the window shows ${page?.url()}.`)
    const [shown, drawn] = await page.evaluate<[number, number]>(READ_TIMES)
    if (Number.isNaN(shown)) throw new Error(`After ${UNWATCHED_MS} ms the page is not shown.`)
    return { shown: shown - started, drawn: drawn - started }
  } finally {
    await browser.close()
  }
}

async function end(child: ChildProcess): Promise<void> {
  if (child.kill('SIGTERM')) await once(child, 'exit')
}
