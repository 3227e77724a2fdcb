import { isAbsolute } from 'node:path'
import { isRecord } from '../../../common/is-record'

const SENSITIVE_KEYS = new Set([
  ...['prompt', 'systemprompt', 'roleprompt', 'fullprompt', 'executorinstructionbody'],
  ...['transcript', 'transcripttext', 'messages', 'content', 'rawcontent', 'rawfile'],
  ...['secret', 'token', 'apikey', 'credential'],
])

const LOCAL_PATH = '<local-path>'
/** Up to the end of the line, since folder names hold blanks. The "s:/" of a web address is no drive. */
const DRIVE_PATH = /\b[A-Za-z]:[\\/][^<>"|?*\r\n]*/g
const SLASH_PATH = /(^|\s)\/(?:[^/\s]+\/)+[^/\s]+/g

/** The details of an audit event without prompts, transcripts, secrets and local paths. */
export function sanitizeAuditValue(value: unknown, key = ''): unknown {
  if (isSensitiveAuditKey(key)) return '[redacted]'
  if (typeof value === 'string') return redactLocalPaths(value)
  if (Array.isArray(value)) return value.map(item => sanitizeAuditValue(item))
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, entry]) => [name, sanitizeAuditValue(entry, name)]))
}

/** Matches whole keys only: hashes and counts of such texts stay readable. */
const isSensitiveAuditKey = (key: string): boolean => SENSITIVE_KEYS.has(key.trim().toLowerCase())

const redactLocalPaths = (text: string): string =>
  isAbsolute(text) ? LOCAL_PATH : text.replace(DRIVE_PATH, LOCAL_PATH).replace(SLASH_PATH, `$1${LOCAL_PATH}`)
