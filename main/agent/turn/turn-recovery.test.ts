import { expect, it } from 'vitest'
import { type AttemptRecord, decideFailure, decideStreamEnd } from './turn-recovery'

const record = (fields: Partial<AttemptRecord> = {}): AttemptRecord => ({
  isRetry: false,
  wasResuming: false,
  receivedAssistantContent: false,
  suppressedSessionExpiredError: false,
  suppressedBranchCutoffError: false,
  ...fields,
})

const EXIT = 'Agent program process exited with code 1'
const reported = (code: string) => ({ action: 'report', event: { type: 'typed_error', error: { code } } })
const afresh = (info: string) => ({ action: 'start-afresh', info })

it.each<[error: string, output: string, fields: Partial<AttemptRecord>, recovery: object]>([
  ['401 Unauthorized', '', { wasResuming: true }, reported('invalid_api_key')],
  ['Too many requests', '', { wasResuming: true }, reported('rate_limited')],
  [EXIT, 'claude.json is corrupted', {}, { action: 'repair-configuration' }],
  [EXIT, 'claude.json is corrupted', { isRetry: true }, { action: 'diagnose' }],
  ['x', '', { wasResuming: true, suppressedBranchCutoffError: true }, { action: 'resume-fork' }],
  [
    EXIT,
    'No conversation found with session ID: 1',
    { wasResuming: true },
    afresh('Session expired, restoring context...'),
  ],
  [EXIT, 'no conversation found with session id', { wasResuming: true }, { action: 'diagnose' }],
  [EXIT, '--dangerously-skip-permissions cannot be used with root/sudo privileges', {}, reported('invalid_request')],
  [`${EXIT}: spawn /node ENOENT`, '', {}, { action: 'start-program-again' }],
  [`${EXIT}: spawn /node ENOENT`, '', { isRetry: true }, { action: 'diagnose' }],
  ['Cannot resume', '', { wasResuming: true }, afresh('Conversation sync failed, restoring context...')],
  ['Boom', '', { wasResuming: true }, afresh('Request failed, retrying with context...')],
  ['Boom', '', {}, { action: 'report', event: { type: 'error', message: 'Boom' } }],
])('after "%s" with the output "%s" and %j', (error, output, fields, recovery) => {
  expect(decideFailure(new Error(error), output, record(fields))).toMatchObject(recovery)
})

it.each<[fields: Partial<AttemptRecord>, recovery: object]>([
  [{ heldComplete: { type: 'complete' }, wasResuming: true }, { action: 'ask-again' }],
  [{ heldComplete: { type: 'complete' }, isRetry: true }, reported('provider_error')],
  [{ suppressedBranchCutoffError: true, wasResuming: true }, { action: 'resume-fork' }],
  [{ wasResuming: true }, afresh('Restoring conversation context...')],
  [{ wasResuming: true, receivedAssistantContent: true }, { action: 'finish' }],
  [{}, { action: 'finish' }],
])('after messages that end with %j', (fields, recovery) => {
  expect(decideStreamEnd(record(fields))).toMatchObject(recovery)
})
