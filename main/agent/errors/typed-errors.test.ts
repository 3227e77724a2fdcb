/*
 * Pins how failures become coded errors, for three kinds of input. Thrown values and result texts
 * go through the two parse functions, the agent program's error codes are mapped together with a
 * context of captured details, and the debug log is read back from disk. The cases are mostly
 * tables of an input and the code expected for it. Just the debug log group touches the file
 * system, so it alone has a setup and a cleanup around each test.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { parseError, parseSDKErrorText } from '../../../platform/agent-sdk/errors/parse-error'
import { type ApiErrorContext, mapClaudeSdkAssistantError, readDebugLogError } from './sdk-error-mapping'

/**
 * The title holds the status and the body the sender's name; the message expected further down
 * must contain both.
 */
const forbiddenPage = '<html><head><title>403 Forbidden</title></head><body>cloudflare</body></html>'

describe('a thrown failure', () => {
  // Several texts match more than one rule, so the table also fixes which one wins. A privacy text
  // with a 401 is a policy error and an ended session with a 401 an expired token, while a bare
  // 401 means the key. The exit code of the process counts only when no better reason follows it.
  it.each([
    { text: '401 about your privacy', code: 'data_policy_error' },
    { text: 'model: acme/mini does not support tool use', code: 'model_no_tool_support' },
    { text: '401 Unauthorized', code: 'invalid_api_key' },
    { text: '401 your session has ended', code: 'expired_oauth_token' },
    { text: 'gave up after 1500 ms', code: 'service_error' },
    { text: 'read ECONNRESET: connection reset', code: 'network_error' },
    { text: 'image exceeds 5MB', code: 'image_too_large' },
    { text: 'Could not process image', code: 'invalid_request' },
    { text: 'Agent program process exited with code 1', code: 'service_error' },
    { text: 'Agent program process exited with code 1: missing credential', code: 'invalid_api_key' },
    { text: 'something odd', code: 'unknown_error' },
  ])('"$text" is $code', ({ text, code }) => {
    expect(parseError(new Error(text))).toMatchObject({ code, originalError: text })
  })

  it('is judged by its cause and its output too', () => {
    const failed = new Error('request failed', { cause: new TypeError('fetch failed') })
    expect(parseError(failed)).toMatchObject({ code: 'network_error', originalError: 'request failed' })
    // The message alone says nothing here; the 429 is found only in the attached `stderr`.
    expect(parseError(Object.assign(new Error('failed'), { stderr: 'HTTP 429' })).code).toBe('rate_limited')
    const circular = new Error('ring')
    // An error that is its own cause would keep a careless walk along the causes running forever.
    circular.cause = circular
    expect(parseError(circular).code).toBe('unknown_error')
    expect(parseError(undefined).code).toBe('unknown_error')
  })

  it('names the model, and says who sent a web page instead of an answer', () => {
    expect(parseError('model: "acme/mini" does not support tools').message).toContain('Model "acme/mini" does not')
    const { code, message } = parseError(new Error(forbiddenPage))
    expect(code).toBe('proxy_error')
    expect(message).toContain('Received an unexpected HTML error page (HTTP 403, Cloudflare) instead of')
    // Text that merely mentions a proxy is no HTML page, so it stays as the message, word for
    // word.
    expect(parseError('blocked by a network proxy').message).toBe('blocked by a network proxy')
  })
})

// A result text may be an ordinary answer, so only certain shapes count as errors. A line break or
// a very long tail after the separator rules the key error out, and a 500 inside a sentence is no
// status.
it.each([
  { text: 'API Error: 429 busy', code: 'rate_limited' },
  { text: 'API Error: 529 overloaded', code: 'unknown_error' },
  { text: 'Invalid API key · Fix external API key', code: 'invalid_api_key' },
  { text: 'Invalid API key ·\n Fix it', code: undefined },
  { text: `Invalid API key · ${'x'.repeat(200)}`, code: undefined },
  { text: 'The API answered with 500 lines.', code: undefined },
])('the result text "$text" reports $code', ({ text, code }) => {
  // The `?.` lets a text for which no error comes back be listed with the code `undefined`.
  expect(parseSDKErrorText(text)?.code).toBe(code)
})

describe("the agent program's error code", () => {
  const captured = (status: number, message = 'no'): ApiErrorContext => ({
    capturedApiError: { status, message, timestamp: 1 },
  })

  // The context refines some codes and not others: status 413 turns `invalid_request` into
  // `request_too_large` but leaves `unknown` alone. Status 0 with a failed fetch makes a
  // `server_error` a connection error.
  it.each<{ sdkCode: string; context: ApiErrorContext; code: string; title: string }>([
    { sdkCode: 'authentication_failed', context: {}, code: 'invalid_api_key', title: 'Authentication Failed' },
    { sdkCode: 'invalid_request', context: captured(413), code: 'request_too_large', title: '请求内容过大' },
    { sdkCode: 'invalid_request', context: captured(400), code: 'invalid_request', title: 'Invalid Request' },
    { sdkCode: 'unknown', context: captured(413), code: 'unknown_error', title: 'Unknown Error' },
    { sdkCode: 'server_error', context: captured(529), code: 'provider_error', title: 'AI Provider Issue' },
    { sdkCode: 'server_error', context: captured(0, 'fetch failed'), code: 'network_error', title: 'Connection Error' },
    { sdkCode: 'server_error', context: {}, code: 'provider_error', title: 'AI Provider Issue' },
    { sdkCode: 'something_new', context: captured(500), code: 'unknown_error', title: 'Unknown Error' },
    {
      sdkCode: 'rate_limit',
      context: { actualError: { errorType: 'error', message: 'Could not process image' } },
      code: 'invalid_request',
      title: 'Image Could Not Be Read',
    },
  ])('$sdkCode becomes "$title"', ({ sdkCode, context, code, title }) => {
    const error = mapClaudeSdkAssistantError(sdkCode, context)
    expect(error).toMatchObject({ code, title, providerInfo: { name: 'Anthropic' } })
  })

  it('comes with what the provider said, each thing once', () => {
    const { details } = mapClaudeSdkAssistantError('server_error', {
      capturedApiError: { status: 503, statusText: 'Busy', message: 'No room', timestamp: 1 },
      actualError: { errorType: 'api_error', message: 'No room', requestId: 'req_1' },
    })
    // Both sources say "No room", yet it is listed once. The last entry is cut off and not checked
    // here.
    expect(details?.slice(0, -1)).toEqual([
      'Status: 503 Busy',
      'API message: No room',
      'Type: api_error',
      'Request ID: req_1',
    ])
  })
})

describe("the agent program's debug log", () => {
  let folder: string
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'korvane-debug-log-'))
    mkdirSync(join(folder, 'debug'))
  })
  afterEach(() => rmSync(folder, { recursive: true, force: true }))

  // The JSON sits between other words, so the reader has to find it inside the line.
  const line = (report: object) => `2026-01-01 [ERROR] failed ${JSON.stringify(report)} end\n`

  it('gives the last usable error of its last lines', async () => {
    const old = line({ error: { type: 'old_error', message: 'old' } })
    const last = line({ error: { message: 'new' }, request_id: 'req_2' })
    // Three lines that must be passed over: an error without a message, torn JSON and plain text.
    const unusable = `${line({ error: { type: 'no_message' } })}[ERROR] {torn\nordinary line\n`
    writeFileSync(join(folder, 'debug', 's1.txt'), old + last + unusable)
    expect(await readDebugLogError(folder, 's1')).toEqual({ errorType: 'error', message: 'new', requestId: 'req_2' })

    // Fifty lines after the error push it out of the part that is searched, so an old failure is
    // not taken for the current one.
    writeFileSync(join(folder, 'debug', 's2.txt'), old + 'x\n'.repeat(50))
    expect(await readDebugLogError(folder, 's2')).toBeNull()
    expect(await readDebugLogError(folder, 'missing')).toBeNull()
  })
})
