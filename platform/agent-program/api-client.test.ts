/*
 * Runs the agent program against a scripted model endpoint and checks what the application hears
 * when requests fail, break off or are refused. The replies go to `startTestProgram` in the order
 * in which the attempts use them up, so the recorded requests show how often the program asked.
 * The tests that start a program close it again at their end. The last test needs no server and
 * builds an `ApiFailure` directly.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { ApiFailure } from './api-failure'
import { type ScriptedReply, startScriptedMessagesServer } from './testing/scripted-messages-server'
import { startTestProgram } from './testing/test-program'

/**
 * A port that was open a moment ago refuses connections at once, where an invented address might
 * run into a timeout.
 */
async function closedPort(): Promise<string> {
  const server = await startScriptedMessagesServer()
  await server.close()
  return server.url
}

/**
 * Awaited while the module loads, because the table below needs the address before any test
 * starts.
 */
const CLOSED = { ANTHROPIC_BASE_URL: await closedPort() }
/**
 * With status 403 only `HTTP 403, Cloudflare, Forbidden` may remain of this page as the reason.
 */
const PAGE = '<!DOCTYPE html><html><head><title>Forbidden</title></head><body>Cloudflare, 1500 privacy</body></html>'

const KEY = 'test-key-of-the-agent'
/**
 * Name, what is given, and the expected failure. The 429 needs three replies, since two pauses
 * allow three attempts. The same page is a proxy error with 403 but is about the size with 413.
 */
const failures: [string, { replies?: ScriptedReply[]; env?: object }, object][] = [
  [
    '401',
    { replies: [{ status: 401, error: `Wrong key ${KEY}`, headers: { 'request-id': 'req_1' } }] },
    { code: 'invalid_api_key', status: 401, reason: 'Wrong key [REDACTED]', requestId: 'req_1', canRetry: false },
  ],
  [
    '429',
    { replies: Array(3).fill({ status: 429, error: 'Slow down' }) },
    { code: 'rate_limited', status: 429, reason: 'Slow down', canRetry: true },
  ],
  [
    'a page',
    { replies: [{ status: 403, html: PAGE }] },
    { code: 'proxy_error', reason: 'HTTP 403, Cloudflare, Forbidden' },
  ],
  ['a page about the size', { replies: [{ status: 413, html: PAGE }] }, { code: 'request_too_large' }],
  [
    'no connection',
    { env: { ANTHROPIC_BASE_URL: '', ANTHROPIC_API_KEY: '', ANTHROPIC_AUTH_TOKEN: '', CLAUDE_CODE_OAUTH_TOKEN: '' } },
    { code: 'invalid_credentials' },
  ],
  ['a closed port', { env: CLOSED }, { code: 'network_error', reason: expect.stringContaining('ECONNREFUSED') }],
]

// The 429 and the closed port sit through pauses of 1 and 2 seconds, so the cases run side by
// side, with a program for each.
it.concurrent.each(failures)('tells the application why a request failed for good: %s', async (_, given, failure) => {
  const { replies = [], env } = given
  const program = await startTestProgram(...replies)
  try {
    const { messages } = await program.ask('Hi.', { env: { ...program.env, ...env } })
    // An array must match in length too, so nothing may come between the start and the failed
    // result.
    expect(messages).toMatchObject([{ subtype: 'init' }, { type: 'result', is_error: true, failure }])
    // A 401 is asked once and a 429 three times; without a connection no request arrives.
    expect(program.model.requests).toHaveLength(replies.length)
  } finally {
    await program.close()
  }
})

it('is saved by a retry, after which the application sees one response', async () => {
  // The overload and the break cost one retry each, so the third reply is the last that can still
  // save the answer.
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
  // The broken attempt and the whole one each have a start, the 529 has none. Both carry the id of
  // the final answer, so the application can take them for one message.
  expect(starts).toEqual([answers[0], answers[0]])
  // The call that was shown and never came is answered.
  expect(messages.filter(message => message.type === 'user')).toMatchObject([
    { message: { content: [{ is_error: true }] } },
  ])
  await program.close()
})

// The limit has to be picked from among other numbers: the refused 32000 and the digits of the
// model's name, or the lower end of a range.
it.each([
  'max_tokens: 32000 > 8192, which is the maximum allowed number of output tokens for claude-3-5-sonnet-20241022',
  'Range of max_tokens should be [1, 8192]',
])('asks for no more than the model can give, once it has heard "%s"', async error => {
  const program = await startTestProgram({ status: 400, error }, { tools: [{ name: 'Nothing', input: {} }] }, 'Done.')
  const { result } = await program.ask('Hi.')
  expect(result).toMatchObject({ is_error: false, result: 'Done.' })
  // The second request repeats the refused one. The third follows the tool call and shows that the
  // limit outlasts a single call of `streamResponse`.
  expect(program.model.requests.map(({ body }) => body.max_tokens)).toEqual([32_000, 8192, 8192])
  await program.close()
})

it('journals every attempt and keeps credentials out of all files but the conversation', async () => {
  const key = 'test-key-of-the-agent'
  // The first question uses up three replies, the second gets the 401. The key appears in a text,
  // in a tool's input and in an error, three ways by which it could reach a file.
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
  // Read before the second question, so the events are those of the first alone.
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
  // The retry points back to the first attempt of its call, `events[2]`, and not to the call
  // before that.
  expect(events[4]).toMatchObject({
    turnId: 'turn-1',
    parentCallId: events[2].providerCallId,
    data: { model: 'm', parentManaged: false, retryReason: '503 Busy' },
  })
  expect(events[5].data).toMatchObject({ status: 'success', httpStatus: 200, usageDetails: { input: 10, output: 5 } })

  await program.ask('Hi again.', { env })
  const metadata = JSON.parse(readFileSync(join(program.folder, 'tool-metadata.json'), 'utf8'))
  expect(metadata).toEqual({ toolu_named: { intent: 'To use [REDACTED]', displayName: 'Use key' } })
  // The conversation keeps what the model said, key included, so files directly in a `sessions`
  // folder are left out.
  const files = readdirSync(program.folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile() && !entry.parentPath.endsWith('sessions'))
    .map(entry => join(entry.parentPath, entry.name))
  // Keeps the next check from passing merely because no files were found.
  expect(files.length).toBeGreaterThanOrEqual(4)
  expect(files.filter(file => readFileSync(file, 'utf8').includes(key))).toEqual([])
  await program.close()
})

it('gives up an endpoint that has been silent for hours', () => {
  // `fetch` hides the timeout in `cause`. `noReply` walks down that chain and finds the code
  // there, which turns a failure without a status, otherwise worth a retry, into a final one.
  const cause = Object.assign(new Error('Headers Timeout Error'), { code: 'UND_ERR_HEADERS_TIMEOUT' })
  const failure = ApiFailure.noReply(new TypeError('fetch failed', { cause }))
  expect([failure.canRetry, failure.toModelFailure(text => text).code]).toEqual([false, 'model_silent'])
})
