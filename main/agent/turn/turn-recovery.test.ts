/*
 * Checks the recovery rules as tables, without starting an agent program: the record of an attempt
 * goes in, and the chosen action or the decision to withhold comes out. The rules are plain
 * functions, so each row stands alone.
 */
import { expect, it } from 'vitest'
import { explainFailure, failureOf } from '../../../common/sessions/typed-error'
import { AgentProcessError } from '../../../platform/agent-sdk'
import { type AttemptRecord, decideFailure, decideStreamEnd, withholdFailure } from './turn-recovery'

/**
 * The defaults describe a first attempt in a new conversation that has produced nothing yet. Rows
 * name only what differs.
 */
const record = (fields: Partial<AttemptRecord> = {}): AttemptRecord => ({
  isRetry: false,
  wasResuming: false,
  receivedAssistantContent: false,
  ...fields,
})

const reported = (code: string) => ({ action: 'report', error: { code } })
const missing = new AgentProcessError(127, { message: 'spawn /node ENOENT', code: 'ENOENT', syscall: 'spawn /node' })

// The third row shows that the program's output is preferred to the error's own message. In the
// fourth, a failed process is diagnosed even though the attempt was resuming, while any other
// error in that state starts afresh.
it.each<[error: Error, output: string, fields: Partial<AttemptRecord>, recovery: object]>([
  [missing, '', {}, { action: 'start-program-again' }],
  [missing, '', { isRetry: true }, { action: 'diagnose' }],
  [new AgentProcessError(1), 'ENOENT: no such folder, skills', {}, reported('broken_installation')],
  [new AgentProcessError(1), 'Out of luck', { wasResuming: true }, { action: 'diagnose' }],
  [new Error('Boom'), '', { wasResuming: true }, { action: 'start-afresh' }],
  [new Error('Boom'), '', {}, reported('unknown_error')],
])('after "%s" with the output "%s" and %j', (error, output, fields, recovery) => {
  expect(decideFailure(error, output, record(fields))).toMatchObject(recovery)
})

// The first row would also count as an empty resumed attempt. What was withheld is looked at
// first, so the fork is resumed instead.
it.each<[fields: Partial<AttemptRecord>, recovery: object]>([
  [{ withheld: 'branch_point_lost', wasResuming: true }, { action: 'resume-fork' }],
  [{ withheld: 'damaged_configuration' }, { action: 'repair-configuration' }],
  [{ wasResuming: true }, { action: 'start-afresh' }],
  [{ wasResuming: true, receivedAssistantContent: true }, { action: 'finish' }],
  [{}, { action: 'finish' }],
])('after messages that end with %j', (fields, recovery) => {
  expect(decideStreamEnd(record(fields))).toMatchObject(recovery)
})

// A lost conversation can be mended only if one was being resumed, and a damaged configuration
// only on the first attempt.
it.each([
  ['conversation_lost', { wasResuming: true }, true],
  ['conversation_lost', {}, false],
  ['damaged_configuration', {}, true],
  ['damaged_configuration', { isRetry: true }, false],
  ['rate_limited', { wasResuming: true }, false],
] as const)('tells nobody of %s with %j, since it mends that: %s', (code, fields, isWithheld) => {
  expect(withholdFailure(record(fields), explainFailure(failureOf(code)))).toBe(isWithheld)
})
