/*
 * Times three kinds of work on the outbox and prints milliseconds per round, without checking a
 * result: plain inserts, writes through insertOutbox, and delivery to a handler that does nothing.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { it } from 'vitest'
import { DatabaseRuntime } from './database-runtime'
import { insertOutbox } from './domain-events'
import { OutboxDispatcher } from './outbox-dispatcher'
it('measures', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'ob-'))
  const db = DatabaseRuntime.open(join(dir, 'a/korvane.db'))
  const N = 10000
  const out: string[] = []
  for (let round = 0; round < 3; round++) {
    const t0 = performance.now()
    // Each row has its own transaction, so the cost of a commit is counted 10,000 times. The round
    // in the id keeps ids unique across rounds.
    for (let i = 0; i < N; i++) db.transaction(c => { c.prepare(`INSERT INTO outbox_events (id, event_type, aggregate_type, aggregate_id, payload_json, delivery_status, available_at, created_at) VALUES (?, 'e', 'a', 'i', '{"a":1}', 'delivered', 1, 1)`).run(`s${round}-${i}`) })
    const t1 = performance.now()
    for (let i = 0; i < N; i++) db.transaction(c => insertOutbox(c, 'e', 'a', 'i', { a: 1 }, 1))
    const t2 = performance.now()
    await new OutboxDispatcher(db, async () => {}).dispatchUntilIdle()
    const t3 = performance.now()
    // Subtraction binds tighter than `|`, so the difference is what loses its fraction.
    out.push(`ROW single ${t1 - t0 | 0} write ${t2 - t1 | 0} deliver ${t3 - t2 | 0}`)
  }
  console.log(out.join('\n'))
  db.close()
  rmSync(dir, { recursive: true })
}, 60000)
