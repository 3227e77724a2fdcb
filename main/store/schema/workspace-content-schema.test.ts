/*
 * Tests the schema's triggers and constraints on a real in-memory SQLite database. One database is
 * migrated and filled with a linked set of rows, then serialized, and each test opens its own
 * copy, so a change made in one test can't reach another. Lists of cases drive most checks: stored
 * rows copied with a few changes that must be refused, updates that must be refused, and updates
 * that must pass. The last group tries every pair of statuses in the three transition maps.
 * Expected messages are fragments that tell which guard or constraint refused.
 */
import Database from 'better-sqlite3'
import { beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { runSchemaMigrations } from './migrations'
import { ATTEMPT_TRANSITIONS, RUN_TRANSITIONS, TASK_TRANSITIONS } from './state-machines'

type Row = Record<string, unknown>

/**
 * Sixty-four hex digits, the length of a SHA-256 written in hex.
 */
const HASH = 'a'.repeat(64)
const OTHER_HASH = 'b'.repeat(64)

/**
 * Reassigned before each test; the helpers read it when called, so they act on the current copy.
 */
let db: Database.Database

function insert(table: string, row: Row) {
  // pluck returns the bare column names instead of row objects, which the includes test below
  // relies on.
  const columns = db.prepare(`SELECT name FROM pragma_table_info('${table}')`).pluck().all()
  const times = Object.fromEntries(['created_at', 'updated_at'].filter(name => columns.includes(name)).map(n => [n, 1]))
  // The row is spread last, so its own times win over the default of 1, and a copied row keeps the
  // times it had.
  const full = { ...times, ...row }
  const names = Object.keys(full)
  db.prepare(`INSERT INTO ${table} (${names}) VALUES (${names.map(name => `@${name}`)})`).run(full)
}

/** Inserts the row again under a new id, with these changes. */
function again(table: string, id: string, changes: Row) {
  const row = db.prepare(`SELECT * FROM ${table} WHERE id = ?`).get(id) as Row
  // The changes come after the default id, so a caller can name the copy, as fillDatabase does for
  // 'evidence' and 'failure'.
  insert(table, { ...row, id: 'new', ...changes })
}

/** A task whose running attempt made a report that was judged, published and accepted as the task's delivery. */
function fillDatabase() {
  // These fragments are shared because the guards compare the same columns across tables; one
  // differing value would make a later insert fail.
  const inWorkset = { workspace_id: 'w', workset_id: 'set' }
  const ofOutput = { ...inWorkset, revision_id: 'rev', output_key: 'report' }
  const inTask = { workspace_id: 'w', task_id: 'task' }
  // The completion guard compares this fingerprint with the requirement's, so 'policy' must also
  // be the requirement's policy_fingerprint below.
  const policy = { effective_policy_manifest: '{}', effective_policy_fingerprint: 'policy' }
  const spec = { workset_output_spec_version: 1, workset_output_policy_fingerprint: 'base' }

  // The second workspace has a session and a root run of its own, so the cases that cross
  // workspaces point at rows that exist.
  for (const id of ['w', 'elsewhere']) {
    insert('workspaces', { id, name: id, slug: id })
    insert('sessions', { id: `session-${id}`, workspace_id: id, token_usage_json: '{}', last_used_at: 1 })
    // A root run names itself as its root.
    insert('execution_runs', {
      id: `root-${id}`,
      workspace_id: id,
      root_execution_run_id: `root-${id}`,
      kind: 'agent',
      status: 'running',
      input_json: '{}',
      started_at: 1,
    })
  }
  // 'file' and 'delivered' hold the same hash under two ids, one for the working content and one
  // for the published copy. No row refers to 'unused', so its hash and size may still be changed.
  for (const [id, sha256] of Object.entries({ file: HASH, delivered: HASH, preview: OTHER_HASH, unused: HASH })) {
    insert('file_assets', { id, storage_area: 'content', relative_path: id, status: 'available', size: 5, sha256 })
  }

  insert('workspace_worksets', { id: 'set', workspace_id: 'w', workset_kind: 'generated-content' })
  insert('workset_outputs', {
    id: 'output',
    ...inWorkset,
    output_key: 'report',
    media_intent: 'document',
    delivery_intent: 'deliver',
    delivery_profile: 'rich-markdown',
    base_policy_manifest: '{}',
    base_policy_fingerprint: 'base',
    specification_version: 1,
  })
  // No provenance is given, which the guard accepts because all three ids are NULL.
  insert('workset_revisions', {
    id: 'rev',
    ...inWorkset,
    revision_kind: 'file_asset_only',
    content_fingerprint: 'c',
    input_manifest_fingerprint: 'i',
  })
  // The workset is inserted before the revision it points to, so the link is set in a second step.
  db.exec(`UPDATE workspace_worksets SET head_revision_id = 'rev'`)
  // Hash and size must equal those of 'file', or the asset guard refuses the row.
  insert('workset_revision_assets', {
    id: 'asset',
    ...inWorkset,
    revision_id: 'rev',
    role: 'content',
    logical_key: 'report.md',
    file_asset_id: 'file',
    sha256: HASH,
    size: 5,
    media_type: 'text/markdown',
  })

  insert('workspace_tasks', { id: 'task', workspace_id: 'w', title: 'Report', goal: 'Write it', status: 'active' })
  insert('task_attempts', { id: 'attempt', ...inTask, status: 'running', started_at: 1 })
  // This run is the root of its own tree and serves the attempt, so it can stand as both root and
  // producer in the provenance below.
  insert('execution_runs', {
    id: 'run',
    workspace_id: 'w',
    attempt_id: 'attempt',
    root_execution_run_id: 'run',
    kind: 'agent',
    status: 'running',
    input_json: '{}',
    started_at: 1,
  })
  const provenance = {
    produced_by_root_execution_run_id: 'run',
    produced_by_execution_run_id: 'run',
    produced_by_attempt_id: 'attempt',
  }
  insert('derived_files', {
    id: 'candidate',
    ...ofOutput,
    ...provenance,
    file_asset_id: 'file',
    content_sha256: HASH,
    producer_fingerprint: 'p',
  })
  // File and hash change together; changing only one would break the match that the derived file
  // guard demands.
  again('derived_files', 'candidate', { id: 'evidence', file_asset_id: 'preview', content_sha256: OTHER_HASH })
  insert('revision_observations', {
    id: 'verdict',
    ...ofOutput,
    ...spec,
    ...policy,
    subject_derived_file_id: 'candidate',
    subject_sha256: HASH,
    purpose: 'publication',
    verdict: 'pass',
    observed_at: 1,
  })
  // Differs from 'verdict' only in its id and result, so an artifact that cites it is refused for
  // the failed result alone.
  again('revision_observations', 'verdict', { id: 'failure', verdict: 'fail' })
  // A human review must repeat the hash of the observed subject and that of the evidence file,
  // here HASH and OTHER_HASH.
  insert('observation_scopes', {
    id: 'scope',
    ...ofOutput,
    observation_id: 'verdict',
    required_stage: 'approval',
    evaluator_kind: 'human',
    scope_kind: 'document',
    scope_key: 'whole',
    verdict: 'pass',
    evidence_derived_file_id: 'evidence',
    evaluator_fingerprint: 'e',
    reviewed_by_principal_id: 'user',
    reviewer_authority: 'owner',
    reviewed_subject_sha256: HASH,
    reviewed_evidence_sha256: OTHER_HASH,
    findings_json: '[]',
    token_usage_json: '{}',
  })
  // The publication guard looks up the candidate, the passed observation and the delivered file,
  // so all three are stored by now, with equal hash, specification and policy values.
  insert('artifacts', {
    id: 'artifact',
    ...ofOutput,
    ...provenance,
    ...spec,
    ...policy,
    source_derived_file_id: 'candidate',
    content_sha256: HASH,
    validation_observation_id: 'verdict',
    file_asset_id: 'delivered',
    published_by_principal_id: 'user',
    idempotency_key: 'first',
    status: 'available',
    published_at: 1,
    available_at: 1,
  })

  insert('workspace_task_workset_refs', { id: 'ref', ...inTask, workset_id: 'set', role: 'output' })
  insert('attempt_workset_snapshots', {
    id: 'snapshot',
    ...inTask,
    attempt_id: 'attempt',
    task_workset_ref_id: 'ref',
    workset_id: 'set',
    revision_id: 'rev',
    role: 'output',
  })
  // The turn guard wants a root run that serves the same attempt; 'root-w' serves none and is used
  // for the refused case.
  insert('attempt_provider_turns', {
    id: 'turn',
    workspace_id: 'w',
    attempt_id: 'attempt',
    root_execution_run_id: 'run',
    provider: 'p',
    provider_session_id: 's',
    provider_turn_id: 't',
    sequence: 0,
  })
  insert('workspace_task_output_requirements', {
    id: 'requirement',
    ...inTask,
    workset_id: 'set',
    task_workset_ref_id: 'ref',
    output_key: 'report',
    required: 1,
    policy_manifest: '{}',
    policy_fingerprint: 'policy',
    contract_version: 1,
  })
  // The second completion has no outputs yet, so the outdated case can copy the delivery to it.
  for (const id of ['completion', 'second-completion']) {
    insert('workspace_task_completions', { id, ...inTask, completed_by_principal_id: 'user', completed_at: 1 })
  }
  // Version, fingerprint, hash and ids must agree with both the requirement and the available
  // artifact, which makes this row the last link of the chain.
  insert('workspace_task_completion_outputs', {
    id: 'delivery',
    ...ofOutput,
    ...inTask,
    completion_id: 'completion',
    task_output_requirement_id: 'requirement',
    output_contract_version: 1,
    requirement_fingerprint: 'policy',
    derived_file_id: 'candidate',
    publication_observation_id: 'verdict',
    artifact_id: 'artifact',
    content_sha256: HASH,
  })

  // One round used out of two leaves room to test a step down to 0, a step up to 2, and a step
  // past the limit to 3.
  insert('execution_run_output_budgets', {
    id: 'budget',
    ...inWorkset,
    root_execution_run_id: 'run',
    output_key: 'report',
    repair_round_limit: 2,
    repair_rounds_used: 1,
    visual_request_limit: 0,
    visual_input_token_limit: 0,
    visual_output_token_limit: 0,
  })
}

let filled: Buffer

beforeAll(() => {
  db = new Database(':memory:')
  // SQLite keeps this setting per connection, not in the database, so the copies opened before
  // each test need it again.
  db.pragma('foreign_keys = ON')
  runSchemaMigrations(db)
  fillDatabase()
  // The image must be taken before the connection closes, as an in-memory database ends with it.
  filled = db.serialize()
  db.close()
})

beforeEach(() => {
  // Opening a buffer gives an in-memory database with that content, which is much cheaper than
  // migrating and filling again.
  db = new Database(filled)
  db.pragma('foreign_keys = ON')
  // Vitest runs a function returned from beforeEach as the cleanup after the test.
  return () => db.close()
})

const child = { root_execution_run_id: 'run', parent_execution_run_id: 'run' }
const nextDelivery = { idempotency_key: 'second' }
/**
 * SQLite's own wording, used where a table constraint rather than a trigger is expected to refuse
 * the row.
 */
const KEY = 'FOREIGN KEY constraint failed'
const CHECK = 'CHECK constraint failed'

/**
 * File and hash agree with each other, so the refusal comes from the candidate and its
 * observation, which hold another hash.
 */
const otherContent = { ...nextDelivery, content_sha256: OTHER_HASH, file_asset_id: 'preview' }
const failedCheck = { ...nextDelivery, validation_observation_id: 'failure' }
/**
 * The delivered file is already available, so a pending artifact doesn't match its status.
 */
const notYetThere = { ...nextDelivery, status: 'pending', available_at: null }
/**
 * Keeps the run in a valid tree, so that the session is the only thing wrong with it.
 */
const foreignSession = { ...child, session_id: 'session-elsewhere' }
/**
 * The requirement stands at version 1, so a delivery that claims version 2 finds none.
 */
const outdated = { completion_id: 'second-completion', output_contract_version: 2 }
/**
 * An update may reach this state by way of completion, but an insert may not.
 */
const archivedAndCompleted = { status: 'archived', archived_at: 1, completed_at: 1 }

/**
 * Each case copies the stored row with that id, applies the changes and expects a message
 * containing the last entry. The changes keep the rest of the row valid where they can, so that
 * the named rule is the one that refuses.
 */
const refusedRows: [what: string, table: string, id: string, changes: Row, message: string][] = [
  ['an artifact whose hash was not observed', 'artifacts', 'artifact', otherContent, 'exact passed publication'],
  ['an artifact that failed its check', 'artifacts', 'artifact', failedCheck, 'exact passed publication'],
  ['an artifact ahead of its file', 'artifacts', 'artifact', notYetThere, 'exact passed publication'],
  ['an observation of another hash', 'revision_observations', 'verdict', { subject_sha256: OTHER_HASH }, KEY],
  ['a review of other evidence', 'observation_scopes', 'scope', { reviewed_evidence_sha256: HASH }, 'human review'],
  ['a model that signs as a person', 'observation_scopes', 'scope', { evaluator_kind: 'model' }, CHECK],
  ['a reviewer without authority', 'observation_scopes', 'scope', { reviewer_authority: null }, CHECK],
  ['a commit without its id', 'workset_revisions', 'rev', { revision_kind: 'editable' }, CHECK],
  ['half a provenance', 'workset_revisions', 'rev', { produced_by_execution_run_id: 'run' }, 'one execution tree'],
  [
    "a file that hides its run's attempt",
    'derived_files',
    'candidate',
    { produced_by_attempt_id: null },
    'one execution tree',
  ],
  ['revision content of another size', 'workset_revision_assets', 'asset', { size: 0 }, 'must match its FileAsset'],
  ["a run in another workspace's tree", 'execution_runs', 'root-elsewhere', child, KEY],
  ['a child run without parent', 'execution_runs', 'run', { root_execution_run_id: 'run' }, CHECK],
  [
    "a run in another workspace's session",
    'execution_runs',
    'run',
    foreignSession,
    'must belong to the same workspace',
  ],
  ['an ended run without its end', 'execution_runs', 'run', { ...child, status: 'succeeded' }, CHECK],
  ['a second open attempt', 'task_attempts', 'attempt', { status: 'queued' }, 'UNIQUE constraint failed'],
  [
    "a turn of another attempt's run",
    'attempt_provider_turns',
    'turn',
    { root_execution_run_id: 'root-w' },
    'root execution run',
  ],
  ['a snapshot under another role', 'attempt_workset_snapshots', 'snapshot', { role: 'input' }, 'exactly copy'],
  [
    'a delivery for an outdated requirement',
    'workspace_task_completion_outputs',
    'delivery',
    outdated,
    'exact available Artifact',
  ],
  ['a task born archived and completed', 'workspace_tasks', 'task', archivedAndCompleted, 'timestamps do not match'],
]

/**
 * Setting id = id changes no value but is refused, since that trigger has no condition. The two
 * updates of workset_outputs each move only one of version and time, where both must move. The
 * artifact can't become missing while its file is still available.
 */
const refusedChanges: [statement: string, message: string][] = [
  [`UPDATE workspace_worksets SET workset_kind = 'x'`, 'identity and kind are immutable'],
  [`UPDATE workset_outputs SET updated_at = 2`, 'specification version must advance'],
  [`UPDATE workset_outputs SET specification_version = 2`, 'specification version must advance'],
  [`UPDATE workset_revisions SET id = id`, 'workset revisions are immutable'],
  [`UPDATE file_assets SET sha256 = NULL WHERE id = 'delivered'`, 'referenced FileAsset identity is immutable'],
  [`UPDATE artifacts SET file_asset_id = 'unused'`, 'publication binding is immutable'],
  [`UPDATE artifacts SET available_at = 2`, 'invalid artifact lifecycle transition'],
  [`UPDATE artifacts SET status = 'missing'`, 'must match exact FileAsset state'],
  [`UPDATE workspace_tasks SET status = 'completed'`, 'task timestamps do not match state'],
  [`UPDATE workspace_task_output_requirements SET required = 0`, 'version must advance by one'],
  [`UPDATE task_attempts SET status = 'succeeded'`, 'attempt timestamps do not match state'],
  [`DELETE FROM attempt_provider_turns`, 'provider turn bindings are immutable'],
  [`UPDATE execution_runs SET session_id = 'session-w' WHERE id = 'run'`, 'identity and input are immutable'],
  [`UPDATE execution_runs SET ended_at = 2 WHERE id = 'run'`, 'run timestamps do not match state'],
  [`UPDATE execution_run_output_budgets SET repair_rounds_used = 0`, 'budget consumption is monotonic'],
  [`UPDATE execution_run_output_budgets SET repair_round_limit = 9`, 'budget consumption is monotonic'],
  [`UPDATE execution_run_output_budgets SET repair_rounds_used = 3`, CHECK],
]

/**
 * Where an update above fails for want of a second column, its counterpart here supplies it. The
 * file is marked missing before the artifact, and the archived task keeps its completion time of
 * 2.
 */
const acceptedChanges = [
  `UPDATE workspace_worksets SET title = 'New', updated_at = 2`,
  `UPDATE workset_outputs SET specification_version = 2, updated_at = 2`,
  `UPDATE file_assets SET sha256 = NULL, size = NULL WHERE id = 'unused'`,
  `UPDATE artifacts SET delivery_path = '/home/user/report.md'`,
  `UPDATE file_assets SET status = 'missing' WHERE id = 'delivered'; UPDATE artifacts SET status = 'missing'`,
  `UPDATE workspace_tasks SET status = 'completed', completed_at = 2;
   UPDATE workspace_tasks SET status = 'archived', archived_at = 3`,
  `UPDATE workspace_task_output_requirements SET required = 0, contract_version = 2`,
  `UPDATE execution_runs SET status = 'succeeded', ended_at = 2, output_json = '{}' WHERE id = 'run'`,
  `UPDATE execution_run_output_budgets SET repair_rounds_used = 2`,
]

describe('the content and task model', () => {
  it.each(refusedRows)('refuses %s', (_what, table, id, changes, message) => {
    expect(() => again(table, id, changes)).toThrow(message)
  })

  it.each(refusedChanges)('refuses %s', (statement, message) => {
    expect(() => db.exec(statement)).toThrow(message)
  })

  it.each(acceptedChanges)('accepts %s', statement => {
    // Passes when nothing throws; the statements' effects aren't read back.
    db.exec(statement)
  })

  it('accepts a run below a run of the same tree, and a second delivery of the same file', () => {
    again('execution_runs', 'run', child)
    again('artifacts', 'artifact', nextDelivery)
  })
})

describe('status moves', () => {
  // The run used here is a root without an attempt, so its copies need no attempt either.
  const machines = [
    { table: 'workspace_tasks', id: 'task', moves: TASK_TRANSITIONS, message: 'invalid workspace task transition' },
    { table: 'task_attempts', id: 'attempt', moves: ATTEMPT_TRANSITIONS, message: 'invalid task attempt transition' },
    { table: 'execution_runs', id: 'root-w', moves: RUN_TRANSITIONS, message: 'invalid execution run transition' },
  ]

  /** The times that a row needs to stand in this status. */
  function timesOf(table: string, status: string): Row {
    if (table === 'workspace_tasks') {
      // An archived row gets no completion time, because these rows are inserted directly and the
      // insert guard refuses both times together.
      return { completed_at: status === 'completed' ? 2 : null, archived_at: status === 'archived' ? 2 : null }
    }
    // started_at is set for every status, since the guards only object when it is absent. Statuses
    // outside this list count as ended and need ended_at.
    return { started_at: 1, ended_at: ['queued', 'running', 'waiting_input'].includes(status) ? null : 2 }
  }

  it.each(machines)('$table moves only as its map says', ({ table, id, moves, message }) => {
    // The walk inserts many open attempts for one task, which this unique index forbids. Only this
    // test's copy of the database loses it.
    db.exec(`DROP INDEX task_attempts_one_non_terminal_per_task`)
    const root = table === 'execution_runs'
    for (const [from, next] of Object.entries<readonly string[]>(moves)) {
      // The target runs over all statuses, including the starting one, so staying in place is
      // tested as well as each allowed and forbidden move.
      for (const to of Object.keys(moves)) {
        const row = `${from}-${to}`
        // A copied run must become its own root; with the old root id and no parent it would be
        // refused as a child without parent.
        again(table, id, {
          id: row,
          status: from,
          ...timesOf(table, from),
          ...(root && { root_execution_run_id: row }),
        })
        // Status and matching times go into one update, so the timestamp guards are satisfied and
        // a refusal can be put down to the transition.
        const change = { status: to, ...timesOf(table, to) }
        const assignments = Object.keys(change).map(column => `${column} = @${column}`)
        const move = () => db.prepare(`UPDATE ${table} SET ${assignments} WHERE id = '${row}'`).run(change)
        // The row id, such as queued-running, is passed to expect so that a failure names the
        // pair.
        if (to === from || next.includes(to)) move()
        else expect(move, row).toThrow(message)
      }
    }
  })

  it('never reopens an archived task', () => {
    db.exec(`UPDATE workspace_tasks SET status = 'archived', archived_at = 2`)
    // Clearing archived_at makes the times fit an active task, which leaves the transition guard
    // as the one to refuse.
    expect(() => db.exec(`UPDATE workspace_tasks SET status = 'active', archived_at = NULL`)).toThrow(
      'invalid workspace task transition',
    )
  })
})
