import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeAll, beforeEach, expect, it } from 'vitest'
import { build } from '../scripts/build.mjs'

const program = resolve(import.meta.dirname, '../dist/main/index.js')
let userData: string
let running: ChildProcess[]

beforeAll(() => build(), 120_000)

beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), 'korvane-start-'))
  running = []
})

afterEach(async () => {
  for (const child of running) if (child.exitCode === null && child.signalCode === null) child.kill('SIGKILL')
  await rm(userData, { recursive: true, force: true, maxRetries: 10 })
})
