/*
 * Checks createSystem against a fake program runner, so that no real opener starts: platform and
 * exit code are chosen per call, and each command line is kept for comparison. Paths are real,
 * though, since openPath asks the file system itself whether its target exists. One temporary
 * folder serves all tests, and the fake clock of the sleep test is taken away after each.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterAll, afterEach, describe, expect, it, vi } from 'vitest'
import { createSystem } from './system'

const folder = mkdtempSync(join(tmpdir(), 'korvane-system-'))
const file = join(folder, 'a, b.txt')
writeFileSync(file, '')
afterAll(() => rmSync(folder, { recursive: true }))
afterEach(() => void vi.useRealTimers())

/** Every program ends with the same exit code; what was started is noted. */
function systemWith(platform: NodeJS.Platform, code: number) {
  const calls: string[][] = []
  const system = createSystem({
    platform,
    warn() {},
    async run(command, args) {
      calls.push([command, ...args])
      return { code, output: '', errorOutput: '' }
    },
  })
  return { system, calls }
}

describe('system', () => {
  it('reports a path that is missing or that nothing can open', async () => {
    expect(await systemWith('linux', 0).system.openPath(join(folder, 'gone'))).toContain('gone')
    expect(await systemWith('linux', 3).system.openPath(file)).toContain(file)
    expect(await systemWith('linux', 0).system.openPath(file)).toBe('')
  })

  it('opens only what is an address, and fails when there is no browser', async () => {
    const { system, calls } = systemWith('linux', 0)
    // The address fails to parse before anything is run, so the list below holds only the second
    // call.
    await expect(system.openExternal('--help')).rejects.toThrow()
    await system.openExternal('https://example.com/?a=1&b=2')
    expect(calls).toEqual([['xdg-open', 'https://example.com/?a=1&b=2']])
    await expect(systemWith('linux', 3).system.openExternal('https://example.com')).rejects.toThrow('xdg-open')
  })

  it('shows a file in its folder, also without a file manager service', async () => {
    const { system, calls } = systemWith('linux', 1)
    system.showItemInFolder(file)
    // There is no promise to await here. Exit code 1 makes dbus-send fail first, which leads to
    // xdg-open with the folder.
    await vi.waitFor(() => expect(calls.at(-1)).toEqual(['xdg-open', folder]))
    const address = pathToFileURL(file).href.replace(',', '%2C')
    expect(calls[0]).toContain(`array:string:${address}`)
  })

  it('notices that the machine slept', () => {
    vi.useFakeTimers()
    const { system } = systemWith('linux', 0)
    const events: string[] = []
    system.onSuspend(() => events.push('suspend'))
    system.onResume(() => events.push('resume'))
    vi.advanceTimersByTime(60_000)
    expect(events).toEqual([])
    // Moves the clock without firing timers. The next tick finds 3,610 s since the last, above the
    // limit of 40 s; the one after finds 10 s, hence a single pair.
    vi.setSystemTime(Date.now() + 3_600_000)
    vi.advanceTimersByTime(20_000)
    expect(events).toEqual(['suspend', 'resume'])
  })
})
