/*
 * Assembles the runtime for tests from a real SQLite store, a folder of its own, a controlled
 * clock and agents given by slug. The environment and the global store are set before the service
 * is made, and `remove` has to run after each test to undo the stubs.
 */
import { join } from 'node:path'
import { vi } from 'vitest'
import type { RunnableAgent } from '../../../common/partners/runnable-agent'
import { createFileAssetFixture } from '../../store/file-assets/testing'
import type { RuntimeClock } from '../runtime-clock'
import { configureDigitalHumanRuntimeStore } from '../runtime-registry'
import { SqliteDigitalHumanRuntimeStore } from '../sqlite-runtime-store'
import { DigitalHumanRuntimeService } from './digital-human-runtime-service'

/** The whole runtime over a database of its own, with the partner "ws" and its sessions "s1" and "s2". */
export function createRuntimeFixture(agents: Record<string, RunnableAgent> = {}) {
  const fixture = createFileAssetFixture()
  // Both homes point into the fixture's folder, so files that a test makes there don't mix with
  // those of the machine.
  vi.stubEnv('KORVANE_RUNTIME_HOME', join(fixture.folder, 'runtime'))
  vi.stubEnv('KORVANE_EXECUTION_ENVS_HOME', join(fixture.folder, 'envs'))
  const store = new SqliteDigitalHumanRuntimeStore(fixture.database)
  // The foundation gets its store from the registry and not as an argument, so it must be
  // registered before a session is bound.
  configureDigitalHumanRuntimeStore(store)
  const exec = (sql: string) => fixture.database.transaction(connection => connection.exec(sql))
  exec(`
    INSERT INTO workspaces (id, name, slug, root_path, created_at, updated_at) VALUES ('ws', 'A', 'a', '/partner', 1, 1);
    INSERT INTO sessions (id, workspace_id, token_usage_json, created_at, last_used_at)
      VALUES ('s1', 'ws', '{}', 1, 1), ('s2', 'ws', '{}', 1, 1);
  `)
  // Shared by times and ids. From a fresh clock, `now` gives 00:00:00, `createId('run')` gives
  // `run-1` and the next `now` gives 00:00:02, so ids stay distinct and a test's values depend on
  // the order of its calls.
  let ticks = 0
  // Each call is a second later, so that every change of a time shows.
  const clock: RuntimeClock = {
    now: () => new Date(Date.UTC(2026, 0, 1) + 1000 * ticks++).toISOString(),
    createId: prefix => `${prefix}-${ticks++}`,
  }
  const service = new DigitalHumanRuntimeService({
    databaseRuntime: fixture.database,
    fileAssetService: fixture.files,
    agentResolver: { get: slug => agents[slug] },
    clock,
  })
  return {
    ...fixture,
    store,
    service,
    clock,
    exec,
    // Raw rows are arrays in the order of the selected columns, which is why tests address columns
    // by position.
    rows: (sql: string) => fixture.database.read(connection => connection.prepare(sql).raw().all()),
    // Replaces the `remove` that came with the spread and calls it, then restores the environment.
    remove() {
      fixture.remove()
      vi.unstubAllEnvs()
    },
  }
}
