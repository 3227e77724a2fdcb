/*
 * Makes values fit to be journaled. A recursive copy looks at the name of a field first, then at
 * the kind of its value: sensitive names lose their value whole, texts have credentials masked,
 * and binary data shrinks to its size and hash. The path of enclosing objects travels along to
 * stop cycles. The text and key rules are exported as well and can be used without the copy.
 */
import { sha256 } from '../sha256'

const MASK = '[REDACTED]'
/**
 * Names in the form that `normalizedKey` returns; an entry with a capital or a hyphen would never
 * match. They must equal the whole name.
 */
const SENSITIVE_KEYS = new Set(
  [
    'authorization proxyauthorization xapikey apikey accesskey secretkey accesstoken refreshtoken idtoken oauthtoken',
    'token secret clientsecret password passwd cookie setcookie privatekey',
  ].flatMap(line => line.split(' ')),
)
/**
 * These also count behind a prefix, as in `someProviderApiKey`. `token` is left out, so a field
 * like `sessionToken` is kept.
 */
const SENSITIVE_ENDINGS = ['apikey', 'clientsecret', 'password', 'privatekey']

/**
 * Under these names a long text counts as Base64 unseen; under the two below its characters must
 * agree.
 */
const BASE64_KEYS = new Set(['base64', 'imagedata', 'filedata'])
const PERHAPS_BASE64_KEYS = new Set(['data', 'content'])
const BASE64_MIN_LENGTH = 1024
const BASE64_SAMPLE_LENGTH = 4096

/**
 * Makes spellings equal: `X-Api-Key` becomes `xapikey` and `client_secret` becomes `clientsecret`.
 */
export const normalizedKey = (key: string): string => key.toLowerCase().replace(/[^a-z0-9]/g, '')

export function isSensitiveKey(key: string): boolean {
  const name = normalizedKey(key)
  return SENSITIVE_KEYS.has(name) || SENSITIVE_ENDINGS.some(ending => name.endsWith(ending))
}

/** "Invalid bearer token" is a provider's reason and holds no token. */
const BEARER_TOKEN = /\bBearer\s+(?!tokens?(?:[^\w.~+/=-]|\.?$|\.\s))[A-Za-z0-9._~+/=-]+/gi
/**
 * These prefixes are distinctive enough to mask a key of any length. Other `sk-` texts need 16
 * more characters and are left to `redactCredentialText`.
 */
const PROVIDER_KEY = /\b[sp]k-(?:lf|ant|proj)-[\w-]+/g

/** Masks what is a credential for certain. */
export const redactKnownCredentials = (text: string): string =>
  text.replace(BEARER_TOKEN, `Bearer ${MASK}`).replace(PROVIDER_KEY, '[REDACTED_KEY]')

/** Masks everything that looks like a credential, now and then an ordinary word too. */
export const redactCredentialText = (text: string): string =>
  redactKnownCredentials(text)
    .replace(/\bBasic\s+[A-Za-z0-9+/=]+/gi, `Basic ${MASK}`)
    .replace(/\bsk-[\w-]{16,}/g, '[REDACTED_KEY]')

export const binaryDescriptor = (bytes: Uint8Array, encoding: string) => ({
  type: 'binary-reference',
  encoding,
  byteLength: bytes.byteLength,
  sha256: sha256(bytes),
})

export function looksLikeBase64(text: string, key?: string): boolean {
  if (text.length < BASE64_MIN_LENGTH || key === undefined) return false
  const name = normalizedKey(key)
  if (BASE64_KEYS.has(name)) return true
  if (!PERHAPS_BASE64_KEYS.has(name)) return false
  // Examining the beginning keeps the cost of huge texts low. White space goes first because
  // wrapped Base64 has line breaks, and what remains must still reach the minimum: 2026 characters
  // with 26 breaks leave 2000.
  const sample = text.slice(0, BASE64_SAMPLE_LENGTH).replace(/\s/g, '')
  return sample.length >= BASE64_MIN_LENGTH && /^[A-Za-z0-9+/]+={0,2}$/.test(sample)
}

/** A deep copy that is fit for a journal: no credentials, no raw binary data, no cycles. */
export const sanitizeObservabilityValue = (value: unknown, key?: string): unknown => sanitize(value, key, [])

/**
 * `path` holds the objects around this value, from the outermost inwards, and not all that were
 * met before.
 */
function sanitize(value: unknown, key: string | undefined, path: readonly object[]): unknown {
  // Comes before the look at the value, so a nested object or null under such a name is masked
  // too, and nothing of its shape shows.
  if (key !== undefined && isSensitiveKey(key)) return MASK
  switch (typeof value) {
    case 'string':
      return looksLikeBase64(value, key)
        ? { type: 'binary-reference', encoding: 'base64', encodedChars: value.length, sha256: sha256(value) }
        : redactCredentialText(value)
    // `JSON.stringify` throws on a bigint and drops functions and symbols, so they become text
    // here.
    case 'bigint':
    case 'function':
    case 'symbol':
      return String(value)
    case 'object':
      return value === null ? null : sanitizeObject(value, path)
    default:
      return value
  }
}

/**
 * The special kinds must come before the general copy at the end: a date has no entries of its own
 * and would turn into an empty object.
 */
function sanitizeObject(value: object, path: readonly object[]): unknown {
  if (value instanceof Date) return value.toISOString()
  if (ArrayBuffer.isView(value)) {
    // A view may cover just a part of its buffer. Without offset and length, neighbouring bytes
    // would be counted and hashed too.
    const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
    return binaryDescriptor(bytes, value instanceof Uint8Array ? 'bytes' : value.constructor.name)
  }
  if (value instanceof ArrayBuffer) return binaryDescriptor(new Uint8Array(value), 'array-buffer')
  // Only an object that contains itself ends here. One that stands twice side by side is copied
  // twice.
  if (path.includes(value)) return '[Circular]'

  // A new array for each level, so that siblings don't find each other in the path.
  const inner = [...path, value]
  // Message and stack of an error are not enumerable and would be lost in the general copy. The
  // cause may be any value, even the error itself, and so goes through `sanitize` with the path.
  if (value instanceof Error) {
    return {
      name: value.name,
      message: redactCredentialText(value.message),
      ...(value.stack ? { stack: redactCredentialText(value.stack) } : {}),
      ...(value.cause === undefined ? {} : { cause: sanitize(value.cause, 'cause', inner) }),
    }
  }
  if (Array.isArray(value)) return value.map(item => sanitize(item, undefined, inner))
  return Object.fromEntries(Object.entries(value).map(([name, entry]) => [name, sanitize(entry, name, inner)]))
}
