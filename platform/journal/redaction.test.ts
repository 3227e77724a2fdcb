/*
 * Checks the redaction rules one by one, mostly with pairs that lie just on either side of a
 * limit, and then their interplay on one payload that holds credentials, binary data and cycles
 * together.
 */
import { describe, expect, it } from 'vitest'
import { isSensitiveKey, looksLikeBase64, redactCredentialText, sanitizeObservabilityValue } from './redaction'

/**
 * Appends exactly `length` letters and digits to the prefix, up to 160, so that a case can hit a
 * minimum length precisely.
 */
const key = (prefix: string, length: number) => `${prefix}${'a1B2'.repeat(40).slice(0, length)}`

describe('sensitive keys', () => {
  // `someProviderApiKey` is caught by its ending. `token` counts only as the whole name, so
  // `sessionToken` and `tokens` stay readable.
  it.each([
    ['X-Api-Key', true],
    ['client_secret', true],
    ['someProviderApiKey', true],
    ['sessionToken', false],
    ['tokens', false],
  ])('%s: %s', (name, sensitive) => expect(isSensitiveKey(name)).toBe(sensitive))
})

describe('credentials in texts', () => {
  // After "bearer", the word "token" with a full stop and a space is prose, while `token.abc-1` is
  // a credential. A plain `sk-` key is masked from 16 characters on, so 15 remain; with `pk-lf-` 8
  // are enough.
  it.each([
    ['sent bearer abc.def-1 to the server', 'sent Bearer [REDACTED] to the server'],
    ['Invalid bearer token. Sign in again.', 'Invalid bearer token. Sign in again.'],
    ['Bearer token.abc-1', 'Bearer [REDACTED]'],
    ['Authorization: Basic dXNlcjpw', 'Authorization: Basic [REDACTED]'],
    [`key ${key('pk-lf-', 8)}, done`, 'key [REDACTED_KEY], done'],
    [`key ${key('sk-', 16)}`, 'key [REDACTED_KEY]'],
    [`key ${key('sk-', 15)}`, `key ${key('sk-', 15)}`],
  ])('%s', (text, masked) => expect(redactCredentialText(text)).toBe(masked))
})

describe('base64 payloads', () => {
  // 2000 characters with a break after each 76, as in mail; without the breaks they still exceed
  // the minimum of 1024.
  const wrapped = 'QUJD'.repeat(500).replace(/.{76}/g, '$&\n')
  // Under `image_data` the length alone decides, so even exclamation marks count. Under `data` and
  // `content` the characters are examined as well.
  it.each([
    ['short text under a base64 key', 'A'.repeat(1023), 'base64', false],
    ['anything long under an image key', '!'.repeat(1024), 'image_data', true],
    ['wrapped lines under data', wrapped, 'data', true],
    ['prose under content', 'Ein Satz. '.repeat(200), 'content', false],
    ['base64 under another key', wrapped, 'payload', false],
  ])('%s', (_case, text, name, expected) => expect(looksLikeBase64(text, name)).toBe(expected))
})

it('copies a payload without credentials, binary data and cycles', () => {
  // Stands twice in a list but not inside itself, so it must be copied both times and not be taken
  // for a cycle.
  const shared = { note: 'twice' }
  const error = new Error('failed with Bearer abc')
  error.cause = error
  const payload: Record<string, unknown> = {
    apiKey: { nested: true },
    password: null,
    list: [shared, shared],
    big: 12n,
    bytes: new Uint8Array([1, 2, 3]),
    view: new Uint16Array([1]),
    error,
  }
  payload.self = payload

  expect(sanitizeObservabilityValue(payload)).toMatchObject({
    apiKey: '[REDACTED]',
    password: '[REDACTED]',
    list: [shared, shared],
    big: '12',
    bytes: { type: 'binary-reference', encoding: 'bytes', byteLength: 3 },
    view: { encoding: 'Uint16Array', byteLength: 2 },
    error: { name: 'Error', message: 'failed with Bearer [REDACTED]', cause: '[Circular]' },
    self: '[Circular]',
  })
})
