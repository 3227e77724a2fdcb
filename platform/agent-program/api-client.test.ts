import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { mapClaudeSdkAssistantError, readDebugLogError } from '../../main/agent/errors/sdk-error-mapping'
import { parseSDKErrorText } from '../agent-sdk/errors/parse-error'
import { getLastApiError } from '../agent-sdk/side-files/session-side-files'
import { type ScriptedReply, startScriptedMessagesServer } from './testing/scripted-messages-server'
import { startTestProgram } from './testing/test-program'

async function closedPort(): Promise<string> {
  const server = await startScriptedMessagesServer()
  await server.close()
  return server.url
}

const CLOSED = { ANTHROPIC_BASE_URL: await closedPort() }
const PAGE = '<!DOCTYPE html><html><head><title>Forbidden</title></head><body>Cloudflare, 1500 privacy</body></html>'

const failures: [string, { replies?: ScriptedReply[]; env?: object }, string, string, string][] = [
  [
    '401',
    { replies: [{ status: 401, error: 'invalid x-api-key' }] },
    'authentication_failed',
    'invalid_api_key',
    '401',
  ],
  ['402', { replies: [{ status: 402, error: 'No credit' }] }, 'billing_error', 'billing_error', '402 No credit'],
  ['413', { replies: [{ status: 413, error: 'Too much' }] }, 'invalid_request', 'request_too_large', '413 Too much'],
  ['429', { replies: Array(3).fill({ status: 429, error: 'Slow down' }) }, 'rate_limit', 'rate_limited', '429'],
  ['529', { replies: Array(3).fill({ status: 529, error: 'Overloaded' }) }, 'server_error', 'provider_error', '529'],
  ['a closed port', { env: CLOSED }, 'server_error', 'network_error', 'fetch failed: connect ECONNREFUSED'],
]

describe('a request that fails for good', () => {
  it.concurrent.each(failures)('tells the application why: %s', async (_, { replies = [], env }, code, typed, text) => {
    const program = await startTestProgram(...replies)
    try {
      const { messages, result } = await program.ask('Hi.', { env: { ...program.env, ...env } })
      expect(messages).toMatchObject([
        { subtype: 'init' },
        { type: 'assistant', message: { content: [] }, error: code, error_text: expect.stringContaining(text) },
        { type: 'result', subtype: 'success', is_error: true, result: expect.stringContaining(`API Error: ${text}`) },
      ])
      expect(program.model.requests).toHaveLength(replies.length)
      const actualError = await readDebugLogError(program.folder, result.session_id)
      const capturedApiError = getLastApiError(program.folder)
      expect(mapClaudeSdkAssistantError(code, { actualError, capturedApiError }).code).toBe(typed)
    } finally {
      await program.close()
    }
  })

  it('names the proxy whose page came in place of an answer', async () => {
    const program = await startTestProgram({ status: 403, html: PAGE })
    const { messages, result } = await program.ask('Hi.')
    expect(messages).toHaveLength(2)
    expect(result).toMatchObject({ subtype: 'success', is_error: true })
    expect(parseSDKErrorText(result.result ?? '')).toMatchObject({
      code: 'proxy_error',
      message: expect.stringContaining('(HTTP 403, Cloudflare)'),
    })
    await program.close()
  })
})

it('is saved by a retry, after which the application sees one response', async () => {
  const program = await startTestProgram(
    { status: 529, error: 'Overloaded' },
    { text: 'Half', tools: [{ name: 'Read', input: { file_path: '/a' } }], cut: true },
    'A whole answer.',
  )
  const { messages, result } = await program.ask('Hi.', { includePartialMessages: true })
  expect(result).toMatchObject({ is_error: false, result: 'A whole answer.' })
  const starts = messages.flatMap(message =>
    message.type === 'stream_event' && message.event.type === 'message_start' ? [message.event.message.id] : [],
  )
  const answers = messages.flatMap(message => (message.type === 'assistant' ? [message.message.id] : []))
  expect(answers).toHaveLength(1)
  expect(starts).toEqual([answers[0], answers[0]])
  // The call that was shown and never came is answered.
  expect(messages.filter(message => message.type === 'user')).toMatchObject([
    { message: { content: [{ is_error: true }] } },
  ])
  expect(existsSync(join(program.folder, 'api-error.json'))).toBe(false)
  await program.close()
})

it.each([
  'max_tokens: 32000 > 8192, which is the maximum allowed number of output tokens for claude-3-5-sonnet-20241022',
  'Range of max_tokens should be [1, 8192]',
])('asks for no more than the model can give, once it has heard "%s"', async error => {
  const program = await startTestProgram({ status: 400, error }, { tools: [{ name: 'Nothing', input: {} }] }, 'Done.')
  const { result } = await program.ask('Hi.')
  expect(result).toMatchObject({ is_error: false, result: 'Done.' })
  expect(program.model.requests.map(({ body }) => body.max_tokens)).toEqual([32_000, 8192, 8192])
  expect(existsSync(join(program.folder, 'api-error.json'))).toBe(false)
  await program.close()
})

it('journals every attempt and keeps credentials out of all files but the conversation', async () => {
  const key = 'test-key-of-the-agent'
  const program = await startTestProgram(
    {
      text: `The key is ${key}.`,
      tools: [{ id: 'toolu_named', name: 'Nothing', input: { _intent: `To use ${key}`, _displayName: 'Use key' } }],
    },
    { status: 503, error: 'Busy' },
    'Done.',
    { status: 401, error: `Wrong key ${key}` },
  )
  const traces = join(program.folder, 'trace')
  const env = {
    ...program.env,
    DRELLIS_DEBUG: '1',
    DRELLIS_OBSERVABILITY_TRACE_ID: '0'.repeat(32),
    DRELLIS_OBSERVABILITY_EVENT_DIR: traces,
    DRELLIS_OBSERVABILITY_PARENT_MANAGED: '0',
    DRELLIS_OBSERVABILITY_TURN_ID: 'turn-1',
  }
  await program.ask('Hi.', { env })
  const [journal = ''] = readdirSync(traces)
  const events = readFileSync(join(traces, journal), 'utf8')
    .trim()
    .split('\n')
    .map(line => JSON.parse(line))
  expect(events.map(({ kind, attempt }) => [kind, attempt])).toEqual([
    ['model.call.start', undefined],
    ['model.call.complete', undefined],
    ['model.call.start', undefined],
    ['model.call.error', undefined],
    ['model.call.start', 2],
    ['model.call.complete', 2],
  ])
  expect(events[4]).toMatchObject({
    turnId: 'turn-1',
    parentCallId: events[2].providerCallId,
    data: { model: 'm', parentManaged: false, retryReason: '503 Busy' },
  })
  expect(events[5].data).toMatchObject({ status: 'success', httpStatus: 200, usageDetails: { input: 10, output: 5 } })

  await program.ask('Hi again.', { env })
  const metadata = JSON.parse(readFileSync(join(program.folder, 'tool-metadata.json'), 'utf8'))
  expect(metadata).toEqual({ toolu_named: { intent: 'To use [REDACTED]', displayName: 'Use key' } })
  const files = readdirSync(program.folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile() && !entry.parentPath.endsWith('sessions'))
    .map(entry => join(entry.parentPath, entry.name))
  expect(files.length).toBeGreaterThanOrEqual(5)
  expect(files.filter(file => readFileSync(file, 'utf8').includes(key))).toEqual([])
  await program.close()
})
