import { z } from 'zod'
import { isRecord } from '../../../common/is-record'

const structuredToolFailureSchema = z.looseObject({
  code: z.string(),
  stage: z.string(),
  message: z.string(),
  retryable: z.boolean(),
  nextAction: z.string(),
  executionState: z.string(),
})

/** The record that the product's own tools attach to a failure. Some add more than these members. */
export type StructuredToolFailure = z.infer<typeof structuredToolFailureSchema>

export type ToolFailureBucket =
  'policy_reject' | 'validation_reject' | 'isolation_unavailable' | 'file_resource_error' | 'runtime_execution_error'

const FILE_RUNTIME_FAILURE_CODES = [
  'FILE_EXECUTION_FAILED',
  'FILE_EXECUTION_TIMEOUT',
  'FILE_EXECUTION_RUNTIME_UNAVAILABLE',
  'FILE_SKILL_SCRIPT_FAILED',
  'FILE_FORMAT_CORRUPT',
  'FILE_TRANSFORM_FAILED',
  'FILE_EXPORT_FAILED',
]

/** Sorts a failed tool result by who has to do something about it. */
export function classifyToolFailure(result: unknown): ToolFailureBucket {
  const failure = extractStructuredToolFailure(result)
  if (failure) return bucketOf(failure)
  const text = extractFailureText(result) ?? String(result)
  return TEXT_PATTERNS.find(([, pattern]) => pattern.test(text))?.[0] ?? 'runtime_execution_error'
}

function bucketOf({ code, stage, message }: StructuredToolFailure): ToolFailureBucket {
  if (/^(?:PERMISSION|POLICY)_/.test(code)) return 'policy_reject'
  if (stage === 'validate') return 'validation_reject'
  if (code === 'FILE_EXECUTION_RUNTIME_UNAVAILABLE' && /isolation/i.test(message)) return 'isolation_unavailable'
  if (FILE_RUNTIME_FAILURE_CODES.includes(code)) return 'runtime_execution_error'
  if (code.startsWith('FILE_')) return 'file_resource_error'
  return stage === 'authorize' ? 'policy_reject' : 'runtime_execution_error'
}

/** For failures without a record. The first pattern that occurs decides. */
const TEXT_PATTERNS: readonly (readonly [ToolFailureBucket, RegExp])[] = [
  [
    'policy_reject',
    /blocked by permission mode|product permission(?: | was )denied|must read the skill instruction|workspace file fence/i,
  ],
  ['file_resource_error', /\bFILE_[A-Z0-9_]+\b/],
  ['isolation_unavailable', /isolation backend|requires (?:network|filesystem) isolation/i],
  ['validation_reject', /input validation error:\s*invalid arguments for tool/i],
  ['validation_reject', /^\s*\[ERROR\]\s*(?:Invalid|required|Expected|Unknown|Cannot combine)/i],
  ['validation_reject', /\b(?:requires script|requires output|does not accept output|missing required)\b/i],
]

/** The failure record of a tool result, wherever the tool put it. */
export function extractStructuredToolFailure(value: unknown): StructuredToolFailure | undefined {
  const candidate = structuredToolFailureSchema.safeParse(errorRecordIn(value))
  return candidate.data
}

function errorRecordIn(value: unknown): unknown {
  if (isRecord(value)) {
    if (isRecord(value.error)) return value.error
    if (isRecord(value.structuredContent) && isRecord(value.structuredContent.error)) {
      return value.structuredContent.error
    }
  }
  const json = extractFailureText(value)?.replace(/^\s*\[ERROR\]\s*/, '')
  if (!json?.startsWith('{')) return undefined
  try {
    return JSON.parse(json).error
  } catch {
    return undefined
  }
}

const MAX_DEPTH = 4

/** The words for people in a tool result, which can be a text, a list or a record of either. */
function extractFailureText(value: unknown, depth = 0): string | undefined {
  if (depth > MAX_DEPTH) return undefined
  if (typeof value === 'string') return value
  if (Array.isArray(value)) {
    const texts = value.map(item => extractFailureText(item, depth + 1)).filter(Boolean)
    return texts.length > 0 ? texts.join('\n') : undefined
  }
  if (!isRecord(value)) return undefined
  for (const member of [value.result, value.content, value.text, value.message]) {
    const text = extractFailureText(member, depth + 1)
    if (text) return text
  }
  return undefined
}
