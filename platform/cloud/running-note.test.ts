/*
 * Checks the port notes against real processes in a temporary folder.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { isOwnCloudRunning, noteRunning } from './running-note'

it("takes a port for the own cloud's only while the process that noted it lives", () => {
  const folder = mkdtempSync(join(tmpdir(), 'korvane-note-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  noteRunning(folder, 1)
  // `spawnSync` returns after the child has ended, so this note names a finished process. Port 3
  // gets no note at all, which covers the failing read.
  writeFileSync(join(folder, 'running-2.pid'), String(spawnSync(process.execPath, ['--version']).pid))
  expect([1, 2, 3].map(port => isOwnCloudRunning(folder, port))).toEqual([true, false, false])
})
