/*
 * Tests the outbox from the insert of an event to its delivery, on an in-memory database and a
 * fake clock. Events enter through `insertOutbox` or `appendDomainEvent`, a dispatcher hands them
 * to a consumer that the test supplies, and the outcome is mostly read back from the raw rows. The
 * clock stands still until a test advances it, so attempt times and due times can be compared
 * exactly.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { DatabaseRuntime } from './database-runtime'
import { appendDomainEvent, insertOutbox } from './domain-events'
import {
  type OutboxConsumer,
  OutboxDispatcher,
  type OutboxDispatcherOptions,
  type OutboxEvent,
} from './outbox-dispatcher'

const START = 1_000_000

let database: DatabaseRuntime
let dispatcher: OutboxDispatcher | undefined

beforeEach(() => {
  vi.useFakeTimers({ now: START })
  database = DatabaseRuntime.open(':memory:')
})
afterEach(() => {
  // Stopping comes before the close, so that no timer is left to reach a closed database. Tests of
  // the events alone may run before any dispatcher exists.
  dispatcher?.stop()
  database.close()
  vi.useRealTimers()
})

/**
 * The name serves as event type and as payload, so a test can tell its events apart; `time` sets
 * both when the event was created and when it is due.
 */
const record = (name: string, time = START) =>
  database.transaction(connection => insertOutbox(connection, name, 'workspace', 'ws', { name }, time))
const rows = (table = 'outbox_events') =>
  database.read(connection => connection.prepare<[], Record<string, unknown>>(`SELECT * FROM ${table}`).all())

function dispatch(consumer: OutboxConsumer, options?: OutboxDispatcherOptions): OutboxDispatcher {
  // Only the latest dispatcher is remembered for the clean-up, so a test that starts a second one
  // has to stop the first itself.
  dispatcher = new OutboxDispatcher(database, consumer, options)
  return dispatcher
}

describe('a domain event', () => {
  const append = () =>
    database.transaction(connection => {
      // This insert plays the change that the event reports, which lets the rollback test check
      // that both disappear together.
      connection.exec(
        `INSERT INTO workspaces (id, name, slug, created_at, updated_at) VALUES ('ws', 'Home', 'h', 1, 1)`,
      )
      const identity = { aggregateType: 'runtime', aggregateId: 'r1', workspaceId: 'ws' }
      appendDomainEvent(connection, 'runtime.started', identity, 'running', { step: 1 }, START)
    })

  it('leaves an audit row and an outbox row with the same data', () => {
    append()
    const shared = { event_type: 'runtime.started', aggregate_type: 'runtime', aggregate_id: 'r1' }
    expect(rows('audit_events')).toMatchObject([
      { ...shared, workspace_id: 'ws', status: 'running', details_json: '{"step":1}', occurred_at: START },
    ])
    expect(rows()).toMatchObject([
      { ...shared, payload_json: '{"step":1}', delivery_status: 'pending', attempts: 0, available_at: START },
    ])
  })

  it('vanishes with the change when the transaction throws', () => {
    const failing = () =>
      database.transaction(() => {
        // The inner transaction has already finished when the error is thrown, so the outer one
        // must undo its work as well.
        append()
        throw new Error('too late')
      })
    expect(failing).toThrow('too late')
    expect([...rows('workspaces'), ...rows('audit_events'), ...rows()]).toEqual([])
  })

  it('takes the change with it when it names another thing than it is about', () => {
    const mismatched = () =>
      database.transaction(connection => {
        record('change')
        // The aggregate id "a" and the workset id "b" disagree, which the table's CHECK refuses.
        // The event recorded just before shares the transaction and goes too.
        const identity = { aggregateType: 'workset', aggregateId: 'a', workspaceId: null, worksetId: 'b' }
        appendDomainEvent(connection, 'workset.created', identity, null, {}, START)
      })
    expect(mismatched).toThrow('CHECK constraint failed')
    expect(rows()).toEqual([])
  })

  it('refuses a payload that JSON cannot hold', () => {
    // `JSON.stringify` returns undefined for the first two and throws for the bigint; both ways
    // must end in the same message.
    const payloads = [undefined, () => 1, 1n]
    for (const payload of payloads) {
      const insert = () => database.transaction(connection => insertOutbox(connection, 'e', 't', 'id', payload, START))
      expect(insert).toThrow('Value is not JSON serializable')
    }
  })
})

describe('OutboxDispatcher', () => {
  it('repeats a failing event after 1, 2 and 4 seconds until it is delivered', async () => {
    record('change')
    const attempts: number[] = []
    dispatch(async event => {
      attempts.push(Date.now() - START)
      // The count covers earlier failures: calls that see 0, 1 and 2 throw, and the fourth, which
      // sees 3, succeeds.
      if (event.attempts < 3) throw new Error('x'.repeat(5000))
    }).start()

    // Waits of 1, 2 and 4 seconds put the calls at 0, 1000, 3000 and 7000 ms, so at 6000 the row
    // still shows the third failure. Its error text is cut from 5000 characters to 2000.
    await vi.advanceTimersByTimeAsync(6000)
    expect(attempts).toEqual([0, 1000, 3000])
    expect(rows()).toMatchObject([{ delivery_status: 'failed', attempts: 3, last_error: 'x'.repeat(2000) }])

    await vi.advanceTimersByTimeAsync(60_000)
    expect(attempts).toEqual([0, 1000, 3000, 7000])
    expect(rows()).toMatchObject([
      { delivery_status: 'delivered', attempts: 4, last_error: null, delivered_at: START + 7000 },
    ])
  })

  it('waits a minute from the seventh failure on and names a failure without words', async () => {
    record('change')
    // With nine failures preset, the next is the tenth. Doubling from one second would make it
    // wait 512 seconds, and already 64 after the seventh, but the limit is 60.
    database.transaction(connection => connection.exec('UPDATE outbox_events SET attempts = 9'))
    await dispatch(async () => Promise.reject(new Error('  '))).dispatchPending()
    expect(rows()).toMatchObject([
      { attempts: 10, available_at: START + 60_000, last_error: 'Unknown outbox consumer failure' },
    ])
  })

  it('hands over whole events one at a time, new ones before repeated ones', async () => {
    record('failed before', START - 9)
    // The update touches every row, so it has to run before the other events are recorded. This
    // event is the oldest and still comes last, because it has failed before.
    database.transaction(connection => connection.exec(`UPDATE outbox_events SET delivery_status = 'failed'`))
    record('first', START - 1)
    record('second')
    // Due one millisecond after the frozen clock, so it must not be delivered.
    record('not due yet', START + 1)

    const received: OutboxEvent[] = []
    let running = 0
    await dispatch(async event => {
      // The await below gives a second event the chance to start; if one did, the counter would
      // reach 2.
      expect(++running).toBe(1)
      await Promise.resolve()
      running -= 1
      received.push(event)
    }).dispatchUntilIdle()

    expect(received.map(event => event.eventType)).toEqual(['first', 'second', 'failed before'])
    // Versions follow the order of insertion, not of delivery, so the repeated event carries 1.
    expect(received.map(event => event.version)).toEqual([2, 3, 1])
    expect(received[0]).toEqual({
      id: expect.stringMatching(/^[0-9a-f-]{36}$/),
      version: 2,
      eventType: 'first',
      aggregateType: 'workspace',
      aggregateId: 'ws',
      payload: { name: 'first' },
      attempts: 0,
      availableAt: START - 1,
      createdAt: START - 1,
    })
  })

  it('works through a backlog in pages, which everybody who asks shares', async () => {
    for (let index = 0; index < 250; index += 1) record('change')
    const consumer = vi.fn(async () => {})
    const outbox = dispatch(consumer)
    // The second call arrives while the first page is running and gets that page's very result, so
    // its own limit of 5 has no effect. The 250 events then take pages of 100, 100 and 50.
    const [page, shared] = await Promise.all([outbox.dispatchPending(), outbox.dispatchPending(5)])
    expect(page).toEqual({ scanned: 100, delivered: 100, failed: 0, hasMore: true })
    expect(shared).toBe(page)
    expect(await outbox.dispatchPending()).toMatchObject({ scanned: 100, hasMore: true })
    expect(await outbox.dispatchPending()).toMatchObject({ scanned: 50, hasMore: false })
    expect(consumer).toHaveBeenCalledTimes(250)
  })

  it('reports a database that closes under a running page, and an event that somebody else delivered', async () => {
    const onError = vi.fn()
    record('change')
    // The consumer marks the row delivered behind the dispatcher's back, so the dispatcher finds
    // nothing left to update and reports that.
    const markDelivered = async () => {
      database.transaction(connection => connection.exec(`UPDATE outbox_events SET delivery_status = 'delivered'`))
    }
    dispatch(markDelivered, { onError }).start()
    // Advancing by 0 ms leaves the clock alone but lets the first page run to its end.
    await vi.advanceTimersByTimeAsync(0)
    dispatcher?.stop()
    expect(onError).toHaveBeenLastCalledWith(
      expect.objectContaining({ message: expect.stringMatching('Outbox event is no longer retryable: ') }),
    )

    record('late')
    // The database closes while the event is being handled, so recording the outcome fails and the
    // error reaches `onError`.
    dispatch(async () => database.close(), { onError }).start()
    await vi.advanceTimersByTimeAsync(0)
    expect(onError).toHaveBeenLastCalledWith(new Error('SQLite database is closed'))
  })

  it('keeps one timer and refuses numbers out of range', async () => {
    const outbox = dispatch(async () => {})
    outbox.start()
    outbox.start()
    expect(vi.getTimerCount()).toBe(1)
    outbox.stop()
    expect(vi.getTimerCount()).toBe(0)

    // Each number lies just outside its range. `start` and the constructor throw at once, while
    // `dispatchPending` rejects its promise.
    expect(() => outbox.start(49)).toThrow('Outbox interval must be an integer of at least 50ms')
    const badSize = 'Outbox batch size must be an integer between 1 and 500'
    await expect(outbox.dispatchPending(501)).rejects.toThrow(badSize)
    expect(() => dispatch(async () => {}, { batchSize: 0 })).toThrow(badSize)
  })
})
