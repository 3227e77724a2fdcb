/*
 * Runs the product log and the debug logger against a temporary folder and an in-memory shell,
 * then reads back the files they leave. Each test starts shortly before midnight on a faked date,
 * with the environment, the shell and the log configuration set up afresh.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createInMemoryShell, type InMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell, PAGE_LOG_CHANNEL } from '../../platform/desktop-shell/main'
import type { AiObservabilityEvent } from '../../platform/journal/journal'
import { createLogger, formatMessage } from './debug-logger'
import { configureElectronLog, log } from './product-log'

let folder: string
let shell: InMemoryShell

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'korvane-log-'))
  vi.stubEnv('KORVANE_LOG_HOME', folder)
  vi.stubEnv('KORVANE_OBSERVABILITY_HOME', ' ')
  // Timers stay real; the tests need control over the date alone.
  vi.useFakeTimers({ toFake: ['Date'] })
  vi.setSystemTime(new Date(2025, 2, 3, 23, 59, 59, 900))
  shell = createInMemoryShell({ userData: folder })
  installDesktopShell(shell)
  // Comes last, since it reads the log folder from the environment and registers the page handler
  // on the installed shell.
  configureElectronLog()
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

const readLog = (name: string) => readFileSync(join(folder, name), 'utf8')

/**
 * Gathers the events of this process over all days; the process id is part of the file name.
 */
function journal(): AiObservabilityEvent[] {
  const days = join(folder, 'ai-observability/runtime')
  return readdirSync(days).flatMap(day =>
    readFileSync(join(days, day, `events-${process.pid}.ndjson`), 'utf8')
      .trim()
      .split('\n')
      .map(line => JSON.parse(line)),
  )
}

describe('the product log', () => {
  it('writes one file a day for the program and one for the pages, without debug lines', async () => {
    log.info('before midnight', { count: 1 })
    await shell.page.invoke(PAGE_LOG_CHANNEL, 'error', 'page broke')
    log.debug('too much')
    // 200 ms later it is the next day. The file name follows from each line's own time, so nothing
    // has to switch files at midnight.
    vi.setSystemTime(new Date(2025, 2, 4, 0, 0, 0, 100))
    log.warn('after midnight')

    expect(readLog('main-2025-03-03.log')).toBe('[2025-03-03 23:59:59.900] [info] before midnight { count: 1 }\n')
    expect(readLog('renderer-2025-03-03.log')).toContain('page broke')
    expect(readLog('main-2025-03-04.log')).toContain('after midnight')
  })

  it('copies each line to the journal with the ids that its arguments carry', () => {
    // Configuring a second time must not double the lines, which the empty `others` confirms.
    configureElectronLog()
    log.warn('slow', { sessionId: 7, workspaceId: 'w1' }, { sessionId: 's1', token: 'secret' }, { sessionId: 's2' })

    const [event, ...others] = journal()
    expect(others).toEqual([])
    // The number 7 is passed over because ids must be strings; then the first string wins, so `s1`
    // stays and `s2` is ignored.
    expect(event).toMatchObject({ kind: 'product.log', level: 'WARNING', sessionId: 's1', workspaceId: 'w1' })
    expect(event?.data).toMatchObject({
      level: 'warn',
      processType: 'main',
      data: ['slow', {}, { token: '[REDACTED]' }, {}],
    })
  })
})

describe('the debug logger', () => {
  it.each([
    ['1', true],
    ['true', false],
  ])('with DRELLIS_DEBUG=%s writes: %s', (value, writes) => {
    // The value must be exactly `1`; `true` leaves the logger silent.
    vi.stubEnv('DRELLIS_DEBUG', value)
    const stderr = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
    createLogger('permissions').info('loaded', 3)

    const line = '2025-03-03 23:59:59.900 [permissions] INFO  loaded 3\n'
    expect(stderr.mock.calls.map(([text]) => text)).toEqual(writes ? [line] : [])
    // With debugging on, the line also reaches the product log's file, not just stderr.
    expect(readdirSync(folder).includes('main-2025-03-03.log')).toBe(writes)
    stderr.mockRestore()
  })

  it('survives values that have no JSON form', () => {
    const shared = { a: 1 }
    // `shared` appears twice without being a cycle and must be written out both times. A bigint
    // would make plain `JSON.stringify` throw.
    const cyclic: Record<string, unknown> = { first: shared, second: shared, size: 2n }
    cyclic.self = cyclic
    expect(formatMessage('', 'odd', [cyclic])).toContain(
      'odd {"first":{"a":1},"second":{"a":1},"size":"2","self":"[Circular]"}',
    )
  })
})
