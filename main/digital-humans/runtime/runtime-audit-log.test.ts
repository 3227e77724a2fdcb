/*
 * Pins what the audit log stores: which values are redacted, which ids reach the columns, and when
 * an event is refused. The table of cases calls the sanitiser directly. The other tests write
 * through the runtime service into a fresh database and read the rows back with SQL, so they cover
 * the whole path from payload to tables.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { sanitizeAuditValue } from './audit-redaction'
import { createRuntimeFixture } from './testing'

it.each([
  [
    { prompt: 'a', rolePrompt: 'b', messages: [1] },
    { prompt: '[redacted]', rolePrompt: '[redacted]', messages: '[redacted]' },
  ],
  [
    { systemPromptHash: 'f0', messageCount: 2, api_key: 'k' },
    { systemPromptHash: 'f0', messageCount: 2, api_key: 'k' },
  ],
  [{ credential: { user: 'me' } }, { credential: '[redacted]' }],
  [
    [{ ' ApiKey ': 'k' }, null, true],
    [{ ' ApiKey ': '[redacted]' }, null, true],
  ],
  ['/home/me/My Files', '<local-path>'],
  ['saved C:\\Users\\me\\a b.txt\nnext', 'saved <local-path>\nnext'],
  ['saved /home/me/a.txt as /tmp', 'saved <local-path> as /tmp'],
  ['see https://example.com/a/b', 'see https://example.com/a/b'],
])('stores %j as %j', (value, stored) => {
  expect(sanitizeAuditValue(value)).toEqual(stored)
})

describe('an audit event', () => {
  let runtime: ReturnType<typeof createRuntimeFixture>
  beforeEach(() => {
    runtime = createRuntimeFixture()
  })
  afterEach(() => runtime.remove())
  const write = (...event: Parameters<typeof runtime.service.runtimeService.writeAuditEvent>) =>
    runtime.service.runtimeService.writeAuditEvent(...event)
  const rows = () =>
    runtime.rows('SELECT event_type, aggregate_type, aggregate_id, workspace_id, session_id FROM audit_events')

  it('names what exists, and its outbox row what was said', () => {
    // No run "gone" exists, so the row falls back to the session as its subject, while the outbox
    // payload still carries the id as it was given.
    write(' a ', { sessionId: 's1', executionRunId: 'gone', extra: 1, details: { token: 't' } })
    expect(rows()).toEqual([['a', 'runtime', 's1', 'ws', 's1']])
    const [[type, payload] = []] = runtime.rows('SELECT event_type, payload_json FROM outbox_events') as string[][]
    expect(type).toBe('a')
    expect(JSON.parse(payload ?? '')).toMatchObject({
      event: 'a',
      sessionId: 's1',
      executionRunId: 'gone',
      extra: 1,
      details: { token: '[redacted]' },
    })
  })

  it('is about the run rather than its session, and about itself when it names nothing', () => {
    // The run has to exist before the event names it, or the event would be filed under the
    // session.
    runtime.exec(`INSERT INTO execution_runs (id, workspace_id, root_execution_run_id, kind, status, input_json,
      created_at, updated_at) VALUES ('run', 'ws', 'run', 'agent', 'queued', '{}', 1, 1)`)
    write('a', { sessionId: 's1', executionRunId: 'run' })
    // With no known session or digital human, the event's own UUID of 36 characters serves as the
    // aggregate id.
    write('b', { sessionId: 'gone' })
    expect(rows()).toEqual([
      ['a', 'execution_run', 'run', 'ws', 's1'],
      ['b', 'runtime', expect.stringMatching(/^[\w-]{36}$/), null, null],
    ])
  })

  it('is refused as a whole', () => {
    // The second workspace must be real: an unknown id would be dropped before the comparison, and
    // nothing would clash.
    runtime.exec("INSERT INTO workspaces (id, name, slug, created_at, updated_at) VALUES ('other', 'B', 'b', 1, 1)")
    expect(() => write(' ')).toThrow('event is required')
    expect(() => write('a', { sessionId: 's1', workspaceId: 'other' })).toThrow(
      'Runtime audit Workspace scope mismatch',
    )
    expect(rows()).toEqual([])
    expect(runtime.rows('SELECT * FROM outbox_events')).toEqual([])
  })
})
