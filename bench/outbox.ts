/*
 * Compares the cost of an event with that of a plain row. It times 10,000 small transactions, then
 * as many outbox inserts together with their delivery, and reports the quotient. Both use one
 * fresh database in a temporary folder.
 */
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { DatabaseRuntime } from '../main/store/database-runtime'
import { insertOutbox } from '../main/store/domain-events'
import { OutboxDispatcher } from '../main/store/outbox-dispatcher'
import { inTemporaryFolder, type Measurement } from './measurement'

/** What events cost. */
export async function measureOutbox(): Promise<Measurement[]> {
  return [
    {
      name: '10,000 events written and delivered, against plain rows',
      value: await inTemporaryFolder(eventsAgainstRows),
      limit: 4,
      unit: 'times',
    },
  ]
}

async function eventsAgainstRows(folder: string): Promise<number> {
  const database = DatabaseRuntime.open(join(folder, 'events.db'))
  const count = 10_000
  const plainStart = performance.now()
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
  // Delivery starts only after the last insert. The promise resolves at the 10,000th call of the
  // handler and has no time limit of its own.
  let delivered = 0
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
  // The dispatcher is stopped from within its own last delivery, so the database stays open a
  // little longer. This pause is outside the measured time.
  await sleep(100)
  database.close()
  // 500 ms of rows and 1,500 ms of events give 3, below the limit of 4.
  return events / plain
}
