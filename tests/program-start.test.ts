/*
 * Runs the built program as a child process and judges it from outside: by exit code, output,
 * logs, database file and what its page answers over Chromium's debugging port. Each test has a
 * fresh user data folder, and `start` notes each child so that `afterEach` can end it, however the
 * test went. Port and page don't exist right after a start, so questions to the page are repeated
 * in `vi.waitFor` until one succeeds.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { WebSocket } from 'ws'
import { damageMark } from '../main/store/damage'
import { CLEAN_FORMAT_APPLICATION_ID } from '../main/store/database-file'
import { LATEST_SCHEMA_VERSION } from '../main/store/schema/migrations'
import { build } from '../scripts/build.mjs'
import { endProcessesIn } from './processes'

const PROGRAM = resolve(import.meta.dirname, '../dist/main/index.js')

interface Program {
  process: ChildProcess
  output(): string
  /**
   * Settles on 'close', which comes after both streams have ended, so `output()` is complete by
   * then. It gives null when a signal ended the process.
   */
  exitCode: Promise<number | null>
}

let userData: string
let databaseFile: string
let programs: Program[]

beforeAll(() => build())

beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), 'korvane-start-'))
  databaseFile = join(userData, 'database/korvane.db')
  programs = []
})

afterEach(async () => {
  for (const program of programs) program.process.kill('SIGKILL')
  // The folder can only be removed reliably once its users are gone: first the children are
  // awaited, then other processes that name the folder are ended. A program that had already quit
  // has its promise settled and costs no wait.
  await Promise.all(programs.map(program => program.exitCode))
  endProcessesIn(userData)
  await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

function start(): Program {
  const child = spawn(process.execPath, [PROGRAM], {
    env: {
      ...process.env,
      HOME: join(userData, 'home'),
      KORVANE_USER_DATA: userData,
      KORVANE_HEADLESS: '1',
      KORVANE_DEBUG_PORT: '0',
      // Without a real Python, no environment is made for it.
      DRELLIS_PYTHON_BASE: process.execPath,
    },
  })
  // Chunks stay bytes until they are joined, so a Chinese character split between two of them is
  // still decoded whole. Reading both streams also keeps a full pipe from blocking the child.
  const chunks: Buffer[] = []
  for (const stream of [child.stdout, child.stderr]) stream.on('data', chunk => chunks.push(chunk))
  const program = {
    process: child,
    output: () => Buffer.concat(chunks).toString(),
    exitCode: once(child, 'close').then(([code]) => code as number | null),
  }
  programs.push(program)
  return program
}

/** Runs a script in the program's page, as the page's own code would. */
async function askPage(script: string): Promise<unknown> {
  // With port 0 Chromium chooses a free port and writes it in the first line of this file. Until
  // the file exists the read rejects, and the caller's `vi.waitFor` tries again.
  const port = (await readFile(join(userData, 'chromium/DevToolsActivePort'), 'utf8')).split('\n')[0]
  const targets: { webSocketDebuggerUrl: string }[] = JSON.parse(
    await (await fetch(`http://127.0.0.1:${port}/json/list`)).text(),
  )
  const socket = new WebSocket(targets[0]?.webSocketDebuggerUrl ?? expect.fail('Chromium shows no page.'))
  await once(socket, 'open')
  // A promise is awaited in the page, and its value comes back as JSON. Scripts therefore have to
  // end in plain values, such as an array instead of a Uint8Array.
  const params = { expression: script, awaitPromise: true, returnByValue: true }
  socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params }))
  // No events are enabled on this connection, so the first message is the answer to the request.
  const [answer] = await once(socket, 'message')
  socket.close()
  const { result, exceptionDetails } = JSON.parse(String(answer)).result
  return exceptionDetails ? expect.fail(result.description) : result.value
}

/** Each day has a file of its own. */
async function readLog(): Promise<string> {
  const names = (await readdir(join(userData, 'logs'))).filter(name => name.startsWith('main-'))
  return (await Promise.all(names.map(name => readFile(join(userData, 'logs', name), 'utf8')))).join('')
}

it('starts once for each user, answers its page and quits in order', async () => {
  const first = start()
  const version = "genericChannelBridge.invoke('updater:get-current-version')"
  await vi.waitFor(async () => expect(await askPage(version)).toBe('1.0.0'))

  // The second start uses the same user data folder, finds the first one running and leaves with
  // 0.
  expect(await start().exitCode).toBe(0)
  await vi.waitFor(async () => expect(await readLog()).toContain('检测到第二个实例启动，显示主窗口'))

  first.process.kill('SIGTERM')
  // Had the signal itself ended the process, the code would be null; 0 shows that the program
  // handled it and quit in order.
  expect(await first.exitCode).toBe(0)
  expect(await readLog()).toContain('[bootstrap] 主进程退出')
  const database = new Database(databaseFile)
  expect(database.pragma('user_version', { simple: true })).toBe(LATEST_SCHEMA_VERSION)
  database.close()
})

it('brings a large file to its page as it is', async () => {
  const path = join(userData, 'home/film.mp4')
  await mkdir(join(userData, 'home'))
  const film = randomBytes(30 * 1024 * 1024)
  await writeFile(path, film)
  start()
  // The page hashes the 30 MiB itself, so only the 32 bytes of the digest cross the debugging
  // connection.
  const digest = `aiApi.readFileBinary(${JSON.stringify(path)})
    .then(bytes => crypto.subtle.digest('SHA-256', bytes))
    .then(digest => [...new Uint8Array(digest)])`
  const expected = [...createHash('sha256').update(film).digest()]
  await vi.waitFor(async () => expect(await askPage(digest)).toEqual(expected))
})

it.each([
  ['sound', false],
  // It can't be rescued, and a further start would not change that.
  ['damaged', true],
])('leaves a %s database of a newer version alone and says so', async (_name, isDamaged) => {
  await mkdir(join(userData, 'database'))
  const database = new Database(databaseFile)
  database.pragma('journal_mode = WAL')
  database.pragma(`application_id = ${CLEAN_FORMAT_APPLICATION_ID}`)
  // One above the latest version this program knows.
  database.pragma(`user_version = ${LATEST_SCHEMA_VERSION + 1}`)
  // Closing the only connection writes the write-ahead log back, so the bytes read below are the
  // whole database.
  database.close()
  if (isDamaged) await writeFile(damageMark(databaseFile), '')
  const before = await readFile(databaseFile)

  const program = start()
  expect(await program.exitCode).toBe(1)
  expect(program.output()).toMatch(/Korvane 启动失败\n.*更新的版本/)
  // Compared byte for byte, so that even a changed journal mode, which SQLite keeps in the file's
  // header, would show.
  expect(await readFile(databaseFile)).toEqual(before)
})
