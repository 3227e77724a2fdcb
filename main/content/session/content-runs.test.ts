/*
 * Checks the life of a root run against a real repository: it begins as running, ends once with
 * the status that its outcome maps to, and serves only the session that began it. Each test gets a
 * workspace of its own, removed afterwards.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { SqliteExecutionRunRepository } from '../../digital-humans/runs/execution-run-repository'
import { openSourceWorkspace } from '../../sources/testing'
import { ContentRuns } from './content-runs'

const owner = { workspaceId: 'w1', sessionId: 's1' }
let workspace: ReturnType<typeof openSourceWorkspace>
let runs: ContentRuns
beforeEach(() => {
  workspace = openSourceWorkspace()
  runs = new ContentRuns(workspace.database)
})
afterEach(() => workspace.remove())

it.each([
  ['complete', { status: 'succeeded', output: { outcome: 'complete' } }],
  ['interrupted', { status: 'interrupted', error: { outcome: 'interrupted' } }],
  ['timeout', { status: 'failed', error: { outcome: 'timeout' } }],
])('ends the run of a turn once, after "%s"', (outcome, expected) => {
  // The returned id is the only link to the run; the calls below find it by that and the
  // workspace.
  const { rootExecutionRunId } = runs.beginPersistentContentTurn({ ...owner, intent: 'transform' })
  expect(rootExecutionRunId).toMatch(/^root_[0-9a-f]{32}$/)
  expect(runs.ensureRoot({ ...owner, rootExecutionRunId })).toMatchObject({
    status: 'running',
    input: { contentIntent: 'transform' },
  })
  runs.finishPersistentContentTurn({ workspaceId: 'w1', rootExecutionRunId, outcome })
  // The second end must change nothing. After "timeout" the status would be "failed" either way,
  // so the stored outcome is what tells the two apart.
  runs.finishPersistentContentTurn({ workspaceId: 'w1', rootExecutionRunId, outcome: 'error' })
  const stored = new SqliteExecutionRunRepository(workspace.database).get('w1', rootExecutionRunId)
  expect(stored).toMatchObject(expected)
  expect(() => runs.ensureRoot({ ...owner, rootExecutionRunId })).toThrow('is terminal')
})

it('refuses a run of another session, and begins one where none is given', () => {
  const { id: rootExecutionRunId } = runs.ensureRoot(owner)
  // The workspace is the same, so only the session can be the ground for the refusal.
  const stranger = { workspaceId: 'w1', sessionId: 's2', rootExecutionRunId }
  expect(() => runs.ensureRoot(stranger)).toThrow('Persistent content root Execution Run is invalid')
})
