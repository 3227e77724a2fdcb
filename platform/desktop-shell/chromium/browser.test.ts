/*
 * Tests how Browser deals with a Chromium that hangs or can't be started. A shell script in a
 * temporary folder stands in for the executable, so real processes start and end while each test
 * decides their behaviour.
 */
import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { Browser } from './browser'
import type { ChromiumEnd, ChromiumOptions } from './process'

let folder: string

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'korvane-browser-'))
})

afterEach(async () => {
  vi.useRealTimers()
  await rm(folder, { recursive: true })
})

/** A browser whose Chromium is this shell script, and how its first start ends. */
async function openBrowser(script: string, check = () => {}) {
  const options: ChromiumOptions = {
    profile: join(folder, 'profile'),
    headless: true,
    executable: join(folder, 'chromium'),
  }
  await writeFile(join(folder, 'chromium'), `#!/bin/sh\n${script}\n`)
  await chmod(join(folder, 'chromium'), 0o700)
  const browser = new Browser(async () => {
    check()
    return options
  })
  // Subscribed before any start, so that even an immediate end is caught.
  return { browser, failed: new Promise<ChromiumEnd>(resolve => void browser.onStartFailed(resolve)) }
}

it('reports a Chromium that starts but never answers', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { browser, failed } = await openBrowser('echo waiting for a lock >&2; exec sleep 600')
  const { onLine } = await browser.start()
  // The script's line proves that it runs before the clock is moved.
  await new Promise<void>(resolve => onLine(() => resolve()))
  // Passes the 60 seconds of silence that Browser allows, with 10 more for closing to end in
  // SIGKILL.
  await vi.advanceTimersByTimeAsync(70_000)
  expect(await failed).toMatchObject({ signal: 'SIGKILL', lastLines: ['waiting for a lock'] })
})

it('tries anew for the next window when Chromium could not be started for the last', async () => {
  let isMissing = true
  const { browser, failed } = await openBrowser('exit 7', () => {
    if (isMissing) throw new Error('There is no Chromium.')
  })
  // This failure comes from the options, before any process exists, so only the second start can
  // report exit code 7.
  await expect(browser.start()).rejects.toThrow('There is no Chromium.')
  isMissing = false
  await browser.start()
  expect(await failed).toMatchObject({ exitCode: 7 })
})
