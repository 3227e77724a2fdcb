/*
 * Runs the run log repository and its service against a database in memory that is new for each
 * test. The repository asks for the current user through a function, so a test changes accounts by
 * assigning to the shared variable and can see what one user's calls do to another's runs. The
 * clock stands still until a test moves it, which makes the order and the start times predictable.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { APP_STATUS, type RunLogQuery } from '../../../common/apps/run-log'
import { DatabaseRuntime } from '../../store/database-runtime'
import { RunLogRepository } from './run-log-repository'
import { RunLogService } from './run-log-service'

let database: DatabaseRuntime
let repository: RunLogRepository
let user: string

beforeEach(() => {
  // Only Date is faked, so timers and file access go on as usual. The clock starts at 1000 ms,
  // which is the start time expected further down.
  vi.useFakeTimers({ now: 1000, toFake: ['Date'] })
  database = DatabaseRuntime.open(':memory:')
  user = 'ann'
  repository = new RunLogRepository(database, () => user)
})
afterEach(() => {
  database.close()
  vi.useRealTimers()
})

const names = (query: RunLogQuery) => repository.getRunLogs(query).data.map(log => log.appName)

it('each user finds the own runs, the latest first', () => {
  for (const appName of ['Reads 50% off', 'Reads 500', ' Mails ']) {
    // A second between the runs gives each its own time, so that "latest first" has one right
    // answer.
    vi.advanceTimersByTime(1000)
    repository.createRunLog({ appName, triggerType: appName.includes('Reads') ? 'manual' : 'scheduled' })
  }
  repository.createRunLog({ appName: 'Failed', status: APP_STATUS.FAILED })
  user = 'bob'
  repository.createRunLog({ appName: "Bob's" })
  user = 'ann'
  // The percent sign is searched for as a character. As a wildcard it would find "Reads 500", too.
  expect(names({ search: '50%' })).toEqual(['Reads 50% off'])
  expect(names({ search: 'READS' })).toEqual(['Reads 500', 'Reads 50% off'])
  // The name was stored with its outer spaces cut off, and a status given as text filters like the
  // number.
  expect(names({ triggerType: 'scheduled', status: '0' })).toEqual(['Mails'])
  expect(names({ status: 3 })).toEqual(['Failed'])
  // A status that is no number does not filter at all, so all four runs of ann come back, without
  // the one of bob.
  expect(names({ status: 'abc' })).toHaveLength(4)
  // Four runs in pages of three leave one for page 2, the oldest.
  expect(repository.getRunLogs({ pageNo: 2, pageSize: 3 })).toMatchObject({
    data: [{ appName: 'Reads 50% off' }],
    totalCount: 4,
    hasNextPage: false,
  })
  // Values out of range are moved to the nearest allowed one: page 0 becomes 1, and a size of 500
  // becomes 100.
  expect(repository.getRunLogs({ pageNo: 0, pageSize: 500 })).toMatchObject({ pageNo: 1, pageSize: 100 })
})

it('every change leaves its trace', () => {
  const { logId } = repository.createRunLog({ appName: 'A', triggerType: 'agent' })
  repository.updateRunLog(logId, { path: '/log' })
  repository.updateRunLog(logId, { status: APP_STATUS.SUCCESS })
  // An empty change to an unknown run neither throws nor leaves an event, as the list of events
  // below shows.
  repository.updateRunLog('unknown', {})
  expect(repository.getRunLogById(logId)).toMatchObject({
    status: 2,
    path: '/log',
    startTime: '1970-01-01T00:00:01.000Z',
  })
  // Another user's run looks like one that does not exist, unless the call names the owner as its
  // third argument.
  user = 'bob'
  expect(() => repository.updateRunLog(logId, { status: APP_STATUS.FAILED })).toThrow(`Run log not found: ${logId}`)
  repository.updateRunLog(logId, { status: APP_STATUS.FAILED }, 'ann')
  // This runs as bob, so it deletes nothing and leaves no event. Only the second call, as ann,
  // appears below.
  repository.deleteRunLog(logId)
  user = 'ann'
  repository.deleteRunLog(logId)
  // The join yields an event only if the audit table and the outbox both hold it with the same
  // text, so one missing on either side would shorten the list.
  const events = database.read(connection =>
    connection
      .prepare(
        `SELECT a.event_type AS type, a.status, o.payload_json AS payload FROM audit_events a
         JOIN outbox_events o ON o.event_type = a.event_type AND o.payload_json = a.details_json ORDER BY a.rowid`,
      )
      .all(),
  )
  const updated = (status: number) => JSON.stringify({ logId, status, path: '/log', userId: 'ann' })
  expect(events).toEqual([
    { type: 'run-log.created', status: '0', payload: expect.stringContaining('"triggerType":"agent","path":""}') },
    { type: 'run-log.updated', status: '0', payload: updated(0) },
    { type: 'run-log.updated', status: '2', payload: updated(2) },
    { type: 'run-log.updated', status: '3', payload: updated(3) },
    { type: 'run-log.deleted', status: 'deleted', payload: JSON.stringify({ logId, userId: 'ann' }) },
  ])
})

it('runs that were cut off end as they did, or as failed', () => {
  const create = (appName: string, status: 0 | 1 | 4 | 5) => repository.createRunLog({ appName, status, path: appName })
  create('done', 1)
  create('lost', 5)
  create('cancelled', 4)
  user = 'bob'
  create("bob's", 0)
  // The callback is asked by path and knows an outcome for "done" only. The runs belong to two
  // users, and one call settles them all.
  repository.settleInterruptedRuns(path => (path === 'done' ? APP_STATUS.SUCCESS : undefined))
  const settled = database.read(connection =>
    connection.prepare('SELECT status FROM run_logs ORDER BY rowid').pluck().all(),
  )
  // Status 1 becomes 2 by the callback, 5 and 0 become 3 for want of an outcome, and the cancelled
  // 4 stays.
  expect(settled).toEqual([2, 3, 4, 3])
})

it('reads the log files of own runs and no others', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'korvane-run-logs-'))
  const [own, other] = [join(folder, 'own.log'), join(folder, 'secret')]
  for (const path of [own, other]) writeFileSync(path, '日志')
  repository.createRunLog({ appName: 'A', path: own })
  repository.createRunLog({ appName: 'B', status: APP_STATUS.FAILED, path: join(folder, 'gone.log') })
  repository.createRunLog({ appName: 'C', path: join(folder, 'queued.log') })
  const service = new RunLogService(repository)
  expect(await service.getLogDetail(own)).toEqual({ content: '日志', error: null })
  expect(await service.getLogDetail(join(folder, 'queued.log'))).toMatchObject({
    error: expect.stringContaining('排队'),
  })
  // The first file exists but belongs to no run, the second belongs to a failed run but does not
  // exist. Both get the same answer.
  for (const path of [other, join(folder, 'gone.log')]) {
    expect(await service.getLogDetail(path)).toEqual({ content: '', error: '日志文件不存在' })
  }
  rmSync(folder, { recursive: true })
})
