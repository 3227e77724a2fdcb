/*
 * The tests drive the tracking service against a content store opened anew for each test, and
 * check the outcome both through the service and by SQL on the stored rows. Ids, hashes and JSON
 * texts are written out where they are stored formats, so a change to one of these fails here.
 * Within a test the steps build on each other: refused commands come before the one that succeeds
 * under the same key.
 */
import { createHash } from 'node:crypto'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { type ContentOfTest, openContent } from '../../content/testing'
import { WorkspaceTaskTrackingService } from './workspace-task-tracking-service'

const ann = { principalId: 'ann', workspaceId: 'w1', sessionId: 's1', directUser: true }

let content: ContentOfTest
let tasks: WorkspaceTaskTrackingService
let notices: string[]

beforeEach(async () => {
  content = await openContent()
  tasks = new WorkspaceTaskTrackingService(content.database)
  notices = []
  tasks.on('changed', ({ action }) => notices.push(action))
})
afterEach(() => content.remove())

/**
 * With the default key, a second call for the same task repeats the same command. A new attempt
 * needs another key.
 */
const start = (taskId: string, idempotencyKey = 'key') =>
  tasks.startTask(ann, { taskId, sessionId: 's1', idempotencyKey })
const hash = (text: string) => createHash('sha256').update(text).digest('hex')

/** Delivers a new version of one report. */
async function deliver(text: string) {
  await content.present(content.write('w1/report.md', text))
  // The row inserted last is the delivery just made. The inner json() keeps the manifest an
  // object; without it the parsed result would hold it as a string.
  const [row] = content.column(`SELECT json_object('id', id, 'worksetId', workset_id, 'revisionId', revision_id,
    'outputKey', output_key, 'policyManifest', json(effective_policy_manifest)) FROM artifacts ORDER BY rowid DESC`)
  return JSON.parse(String(row))
}

it('makes tasks for the user only, and lists them by scope', () => {
  expect(() => tasks.createTask({ ...ann, directUser: false }, {})).toThrow('authenticated direct user')
  expect(() => tasks.createTask({ ...ann, sessionId: 's2' }, {})).toThrow('same workspace')
  // The second 'report' counts as a repeat and the blank step is dropped, which puts 'Send' at
  // position 1. With no goal given, the title serves as one.
  const first = tasks.createTask(ann, { title: ' 周\n报 ', steps: ['Report', { title: 'report ' }, '  ', 'Send'] })
  expect(first).toMatchObject({
    title: '周 报',
    goal: '周 报',
    steps: [{ title: 'Report' }, { title: 'Send', position: 1 }],
  })
  // This task has neither title nor session and is archived at once, so only a query that asks for
  // 'archived' shows it below.
  tasks.archiveTask(ann, tasks.createTask({ ...ann, sessionId: undefined }, {}).id)

  const titles = (query: object, workspaceId = 'w1') => tasks.listTasks(workspaceId, query).map(({ title }) => title)
  // The scope defaults to the session, and no session is given, so even existing tasks are not
  // found.
  expect(titles({})).toEqual([])
  // A limit of 0 is raised to 1, so the task is still listed.
  expect(titles({ sessionId: 's1', limit: 0 })).toEqual(['周 报'])
  expect(titles({ scope: 'workspace_all' })).toEqual(['周 报'])
  expect(titles({ scope: 'workspace_all', statuses: ['archived', 'odd'] })).toEqual(['未命名任务'])
  expect(titles({ scope: 'workspace_active', statuses: ['archived'] })).toEqual([])
  expect([titles({ scope: 'workspace_all' }, 'w2'), tasks.getTask('w2', first.id)]).toEqual([[], null])
})

it('ends the attempt of a conversation that is deleted before its first turn', () => {
  const { id } = tasks.createTask(ann, {})
  start(id)
  tasks.interruptAttemptsOfSession('s1')
  expect(tasks.getTask('w1', id)?.attempts).toMatchObject([{ status: 'interrupted' }])
  // The key has to differ: under the first one the call would answer with the interrupted attempt
  // instead of starting another.
  expect(start(id, 'again').attempt.status).toBe('running')
})

it('keeps the tasks of a partner that is gone, for nobody else to reach', () => {
  const { id } = tasks.createTask(ann, {})
  const mark = (status: string) =>
    content.database.transaction(connection =>
      connection.prepare("UPDATE workspaces SET status = ? WHERE id = 'w1'").run(status),
    )
  mark('deleted')
  // Reads answer as if there were nothing, while the write below throws. The rows themselves stay,
  // as the last check shows once the workspace is active again.
  expect([tasks.getTask('w1', id), tasks.listTasks('w1', { scope: 'workspace_all' })]).toEqual([null, []])
  expect(() => tasks.archiveTask(ann, id)).toThrow('Workspace not found')
  mark('active')
  expect(tasks.getTask('w1', id)?.status).toBe('todo')
})

it('carries a command out once, and answers its repeat before any check', () => {
  const [{ id }, other] = [tasks.createTask(ann, {}), tasks.createTask(ann, {})]
  const { attempt } = start(id)
  // The id is the first 32 hex digits of a hash over workspace, principal, command kind and key,
  // joined by a zero character.
  expect(attempt.id).toBe(`attempt_${hash('w1\0ann\0start\0key').slice(0, 32)}`)
  // The payload's hash depends on the order of its members. If they were swapped, the repeat of an
  // already stored command would be taken for a conflict.
  expect(content.column('SELECT payload_sha256 FROM workspace_task_commands')).toEqual([
    hash(`{"taskId":"${id}","sessionId":"s1"}`),
  ])
  // A refused command stores no result, so 'second' can be used again and again here and is
  // checked afresh each time.
  expect(() => start(id, 'second')).toThrow(`Task already has active Attempt: ${attempt.id}`)
  expect(() => start(other.id, 'second')).toThrow('Session already owns active Task Attempt')
  expect(() => start(other.id)).toThrow('TASK_COMMAND_IDEMPOTENCY_CONFLICT')
  // The refusal leaves 'done' unused, so the same key completes the task once pausing has ended
  // its attempt.
  expect(() => tasks.completeTask(ann, { taskId: id, idempotencyKey: 'done' })).toThrow('has active Attempt')
  expect(() => tasks.archiveTask(ann, id)).toThrow('has active Attempt')

  tasks.pauseTask(ann, id)
  tasks.completeTask(ann, { taskId: id, idempotencyKey: 'done' })
  // The repeat finds the same attempt but reports it as it stands now, 'cancelled', although the
  // task is completed and a new start would be refused.
  expect(start(id).attempt).toMatchObject({ id: attempt.id, status: 'cancelled' })
  expect(() => start(id, 'second')).toThrow('Task cannot start from completed')
  expect(tasks.reopenTask(ann, id)).not.toHaveProperty('completedAt')
  // The repeated command does not complete the reopened task a second time: its status stays
  // 'active'.
  expect(tasks.completeTask(ann, { taskId: id, idempotencyKey: 'done' }).status).toBe('active')
  // The first two notices come from creating the two tasks. Neither repeats nor refusals add one.
  expect(notices.slice(2)).toEqual(['attempt-started', 'paused', 'completed', 'reopened'])
  expect(content.column("SELECT event_type FROM outbox_events WHERE event_type LIKE 'task_a%' ORDER BY rowid")).toEqual(
    ['task_attempt.started', 'task_attempt.finished'],
  )
})

it.each([
  ['complete', 'succeeded', '{}'],
  ['timeout', 'failed', '{"attemptStatus":"failed"}'],
  ['a restart', 'interrupted', '{"attemptStatus":"interrupted"}'],
])('ends attempt and run together after %s', (outcome, status, result) => {
  const { id } = tasks.createTask(ann, {})
  start(id)
  const turn = { ...ann, provider: 'p', providerSessionId: 'ps' }
  // Binding 'a' twice counts once, so the turns checked below have the sequences 0 and 1.
  for (const providerTurnId of ['a', 'a', 'b']) tasks.bindProviderTurn({ ...turn, providerTurnId })
  if (outcome === 'a restart') tasks.interruptOpenAttempts()
  else expect(tasks.finishActiveAttemptForSession('w1', 's1', outcome)).toBe(true)

  // Only the attempt ends; the task stays active and can be started again.
  expect(tasks.getTask('w1', id)).toMatchObject({ status: 'active', attempts: [{ status }] })
  // Each expected text is the run's status followed by its output or, where that is null, its
  // error, such as 'succeeded{}'.
  expect(content.column('SELECT status || coalesce(output_json, error_json) FROM execution_runs')).toEqual([
    status + result,
  ])
  expect(content.column('SELECT sequence FROM attempt_provider_turns ORDER BY 1')).toEqual([0, 1])
  expect(tasks.buildTaskContextSummary('w1', 's1')).toBeNull()
  start(id, 'again')
  // Turn 'a' belongs to the run of the first attempt and cannot move to that of the second.
  expect(() => tasks.bindProviderTurn({ ...turn, providerTurnId: 'a' })).toThrow('PROVIDER_TURN_ALREADY_BOUND')
})

it('pins the revisions of its start, and completes only with an artifact of the head', async () => {
  const { worksetId, revisionId, outputKey, policyManifest } = await deliver('# One')
  const { id: taskId } = tasks.createTask(ann, {})
  const attach = () => tasks.attachWorkset(ann, { taskId, worksetId, role: 'output', selectedOutputKey: outputKey })
  // The id is taken from the first attachment and still fits after detaching and attaching again,
  // because the same workset and role give the same reference.
  const reference = { taskId, taskWorksetReferenceId: attach().worksetReferences[0]?.id ?? '' }
  expect(tasks.detachWorkset(ann, reference).worksetReferences).toEqual([])
  attach()
  const demand = (manifest: unknown) =>
    tasks.setOutputRequirement(ann, { ...reference, outputKey, required: true, policyManifest: manifest })
  // Members are sorted at both levels before hashing, so the order in which a manifest is written
  // does not change its fingerprint.
  expect(demand({ b: [{ d: 1, c: 2 }], a: 1 }).outputRequirements).toMatchObject([
    { policyFingerprint: hash('{"a":1,"b":[{"c":2,"d":1}]}') },
  ])
  expect(() => tasks.detachWorkset(ann, reference)).toThrow('still has output requirement')

  start(taskId)
  const second = await deliver('# Two')
  expect(second.revisionId).not.toBe(revisionId)
  // The head has moved on to the second report, but the summary still names the revision that was
  // current at the start.
  expect(tasks.buildTaskContextSummary('w1', 's1')).toContain(`"revisionId":"${revisionId}","outputKey"`)
  tasks.finishActiveAttemptForSession('w1', 's1', 'complete')

  const complete = () => tasks.completeTask(ann, { taskId, idempotencyKey: 'done' })
  // The demand made above has a manifest of its own, so its fingerprint matches neither delivered
  // artifact.
  expect(complete).toThrow('Required output has no available Artifact')
  // The second save of the same requirement makes its contract version 2, which the completion
  // records below.
  demand(policyManifest)
  // A newer head that nobody has delivered.
  const files = [{ displayName: 'report.md', sourcePath: content.write('run/report.md', '# Draft') }]
  // The head now has a revision without an artifact. The second report meets the policy but no
  // longer belongs to the head, so completing fails until the third is delivered.
  await content.service.applyDeclaredFiles({ ...content.actor, operationId: 'run', origin: 'app', files })
  expect(complete).toThrow('Required output has no available Artifact')
  const third = await deliver('# Three')
  expect(complete().completion?.outputs).toMatchObject([{ artifactId: third.id, outputContractVersion: 2 }])
  tasks.reopenTask(ann, taskId)
  // The completion's output outlives the reopening, so the next attempt's snapshot lists it.
  expect(start(taskId, 'again').snapshot.completionArtifacts).toMatchObject([{ id: third.id }])
})
