/*
 * Explains a failed model call to the user. The agent program gives a coarse code, and the details
 * come from two optional sources: the captured API response and the last error in the program's
 * debug log. The reader at the end of the file fetches the latter. The mapping itself only
 * combines what it is handed and does no input or output. Codes with a clear meaning get fixed
 * texts, while vague ones are sorted by status and wording into provider, network or unknown.
 */
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { z } from 'zod'
import type { TypedError } from '../../../common/sessions/typed-error'
import {
  ERROR_DEFINITIONS,
  getProviderMetadata,
  RETRY,
  unreadableImageError,
} from '../../../platform/agent-sdk/errors/error-definitions'
import {
  formatStatus,
  includesAny,
  isUnreadableImageError,
  NETWORK_HINTS,
  PROVIDER_HINTS,
} from '../../../platform/agent-sdk/errors/error-vocabulary'
import type { CapturedApiError } from '../../../platform/agent-sdk/side-files/session-side-files'

/** The provider's own words, from the agent program's debug log. */
export interface DebugLogApiError {
  /**
   * Is 'error' when the log line names no type.
   */
  errorType: string
  message: string
  requestId?: string
}

/** What is known about a failed call besides the code that the agent program gave it. */
export interface ApiErrorContext {
  /**
   * Either source may be missing or null; the mapping then works from the code alone.
   */
  actualError?: DebugLogApiError | null
  capturedApiError?: CapturedApiError | null
  providerType?: string
}

/** Explains the error code of an assistant message. */
export function mapClaudeSdkAssistantError(sdkCode: string, context: ApiErrorContext): TypedError {
  const details = buildApiDetails(context)
  // Goes before the code, because the wording identifies an unreadable image whichever code the
  // agent program chose.
  const error = isUnreadableImageError(textsOf(context).join('\n'))
    ? unreadableImageError(details)
    : describe(sdkCode, context, details)
  return { ...error, providerInfo: getProviderMetadata(context.providerType ?? 'anthropic') }
}

/**
 * Codes with fixed advice leave the provider's words out; the details from the API appear only for
 * invalid requests and for the vague codes at the end.
 */
function describe(sdkCode: string, context: ApiErrorContext, apiDetails: string[]): TypedError {
  switch (sdkCode) {
    case 'authentication_failed':
      return {
        code: 'invalid_api_key',
        title: 'Authentication Failed',
        message: 'Unable to authenticate. Your API key may be invalid or expired.',
        details: ['Check your API key in settings', 'Ensure your API key has not been revoked'],
        actions: [{ key: 's', label: 'Settings', action: 'settings' }, RETRY],
        canRetry: true,
        retryDelayMs: 1000,
      }
    // Unlike most cases here it offers no retry, since trying again does not settle a bill.
    case 'billing_error':
      return {
        code: 'billing_error',
        title: 'Billing Error',
        message: 'Your account has a billing issue.',
        details: ['Check your account billing status'],
        actions: [{ key: 's', label: 'Update credentials', action: 'settings' }],
        canRetry: false,
      }
    case 'rate_limit':
      return retryable('rate_limited', 5000, {
        title: 'Rate Limit Exceeded',
        message: 'Too many requests. Please wait a moment before trying again.',
        details: ['Rate limits reset after a short period', 'Consider upgrading your plan for higher limits'],
      })
    // One code covers two situations. A status of 413 or a text that speaks of size leads to
    // advice about shortening; the rest gets general advice.
    case 'invalid_request':
      return isRequestTooLargeError(context)
        ? retryable('request_too_large', 1000, {
            title: '请求内容过大',
            message: '当前模型上下文超过可接受的大小上限，请缩短输入或减少一次性工具结果后重试。',
            details: [
              ...apiDetails,
              '上传文件只以 FileResourceRef 进入上下文，不会作为 Base64 附件发送。',
              '处理大型文件时应使用范围、分页或分批读取。',
            ],
          })
        : retryable('invalid_request', 1000, {
            title: 'Invalid Request',
            message: 'The API rejected this request.',
            details: [
              ...apiDetails,
              'Try shortening the prompt or reducing one-time tool output',
              'Check if images are in a supported format (PNG, JPEG, GIF, WebP)',
            ],
          })
    case 'max_output_tokens':
      return retryable('invalid_request', 1000, {
        title: 'Output Too Large',
        message: 'The response exceeded the maximum output token limit.',
        details: ['Try breaking the task into smaller parts', 'Reduce the scope of the request'],
      })
    // Shares its code with an oversized request but needs other advice: here the answer had begun
    // and was cut off.
    case 'context_window_exceeded':
      return retryable('request_too_large', 1000, {
        title: 'Context Window Full',
        message: "The answer was cut off at the end of the model's context window.",
        details: ['Send another message to go on from a summary, or start a new session'],
      })
    case 'refusal':
      return { code: 'answer_refused', ...ERROR_DEFINITIONS.answer_refused }
    case 'empty_answer':
      return { code: 'empty_answer', ...ERROR_DEFINITIONS.empty_answer }
    case 'server_error':
    // Both codes say little, so the status and the messages decide.
    case 'unknown':
      return describeByKind(classifyFailure(sdkCode, context), apiDetails)
    // A code that is not listed is reported as unknown without a look at the messages, though the
    // API details are still shown.
    default:
      return describeByKind('unknown', apiDetails)
  }
}

type FailureKind = 'provider' | 'network' | 'unknown'

function describeByKind(kind: FailureKind, apiDetails: string[]): TypedError {
  switch (kind) {
    case 'provider':
      return retryable('provider_error', 5000, {
        title: 'AI Provider Issue',
        message: 'The AI provider may be experiencing temporary issues. Please retry in a moment.',
        details: [...apiDetails, 'Your credentials and local setup may still be correct.'],
      })
    case 'network':
      return retryable('network_error', 2000, {
        title: 'Connection Error',
        message: 'Unable to connect to the API server. Check your internet connection.',
        details: [
          ...apiDetails,
          'Verify your network connection is active',
          'Firewall or VPN may be blocking the connection',
        ],
      })
    case 'unknown':
      return retryable('unknown_error', 2000, {
        title: 'Unknown Error',
        message: 'An unexpected error occurred.',
        details: [...apiDetails, 'This may be a temporary issue', 'Check your network connection'],
      })
  }
}

/**
 * The shape shared by the errors for which a retry is the only action offered.
 */
const retryable = (
  code: TypedError['code'],
  retryDelayMs: number,
  texts: Pick<TypedError, 'title' | 'message' | 'details'>,
): TypedError => ({ code, ...texts, actions: [RETRY], canRetry: true, retryDelayMs })

/**
 * Builds the labelled lines in order of preference. With a captured message 'Overloaded', and a
 * log error with the same message and the type 'overloaded_error', the result has 'API message:
 * Overloaded' and 'Type: overloaded_error' but no 'Error' line. A captured message that merely
 * repeats the status text is dropped as well.
 */
function buildApiDetails({ actualError, capturedApiError }: ApiErrorContext): string[] {
  const labelled: [label: string, value: string | undefined][] = [
    ...(capturedApiError
      ? ([
          ['Status', formatStatus(capturedApiError)],
          ['API message', capturedApiError.message === capturedApiError.statusText ? '' : capturedApiError.message],
        ] satisfies [string, string][])
      : []),
    ['Error', actualError?.message],
    ['Type', actualError?.errorType],
    ['Request ID', actualError?.requestId],
  ]
  // Both sources usually quote the same sentence; it is said once.
  const seen = new Set<string>()
  // Compares the bare values, not the labelled lines, so the first label keeps a repeated text.
  // Missing values yield no line.
  return labelled.flatMap(([label, value]) => {
    if (!value || seen.has(value)) return []
    seen.add(value)
    return [`${label}: ${value}`]
  })
}

/** Whether the provider is at fault or the way to it. An agent program that says "server" blames the provider. */
function classifyFailure(sdkCode: string, { actualError, capturedApiError }: ApiErrorContext): FailureKind {
  // Lower case, so that the search for hints does not depend on how a source writes them.
  const messages = `${actualError?.message ?? ''}\n${capturedApiError?.message ?? ''}`.toLowerCase()
  const errorType = actualError?.errorType.toLowerCase() ?? ''
  const isProvider =
    (capturedApiError?.status ?? 0) >= 500 ||
    includesAny(errorType, ['api_error', 'overloaded', 'server_error']) ||
    includesAny(messages, PROVIDER_HINTS)
  // Comes before the network hints: a 502 whose text mentions a connection is still the provider's
  // failure, because a response did arrive.
  if (isProvider) return 'provider'
  if (includesAny(messages, NETWORK_HINTS)) return 'network'
  // Nothing in the texts helped, so only the code is left to go by.
  return sdkCode === 'server_error' ? 'provider' : 'unknown'
}

/**
 * Joined by its callers into one text to search in. Absent texts are removed first, or the word
 * 'undefined' could not be told from a real message.
 */
const textsOf = ({ actualError, capturedApiError }: ApiErrorContext): string[] =>
  [actualError?.message, actualError?.errorType, capturedApiError?.message, capturedApiError?.statusText].filter(
    text => text !== undefined,
  )

/**
 * The status is enough by itself. Without a captured response, the wording of the log error can
 * still show it.
 */
const isRequestTooLargeError = (context: ApiErrorContext): boolean =>
  context.capturedApiError?.status === 413 ||
  includesAny(textsOf(context).join('\n').toLowerCase(), ['too large', 'max 32mb'])

/**
 * Three readings with two pauses between them, so a log without an error costs about 100 ms of
 * waiting. An error written shortly after the call failed can still be found.
 */
const LOG_READ_ATTEMPTS = 3
const LOG_READ_PAUSE_MS = 50
const LOG_LINES = 50
/** More than 50 lines of errors fill; the rest of a long log is not read. */
const LOG_TAIL_BYTES = 256 * 1024

/**
 * Describes just the parts that are used. An empty message is refused, since it would explain
 * nothing, and the request ID may be null or absent.
 */
const errorLineSchema = z.object({
  error: z.object({ type: z.string().optional(), message: z.string().min(1) }),
  request_id: z.string().nullish(),
})

/** The last provider error in the debug log that the agent program keeps for the conversation. */
export async function readDebugLogError(
  claudeConfigFolder: string,
  sdkSessionId: string | null,
): Promise<DebugLogApiError | null> {
  // The log is named after the session, so without an ID there is no file to look for.
  if (!sdkSessionId) return null
  for (let attempt = 1; attempt <= LOG_READ_ATTEMPTS; attempt += 1) {
    if (attempt > 1) await pause(LOG_READ_PAUSE_MS)
    // A log that is missing or unreadable counts as empty, and the next attempt may find it.
    const tail = await readTail(join(claudeConfigFolder, 'debug', `${sdkSessionId}.txt`)).catch(() => '')
    // Newest first, so the first line that parses is the last error. The trailing newline is cut
    // off beforehand, or it would use up one of the 50 lines.
    const lines = tail.trimEnd().split('\n').slice(-LOG_LINES).reverse()
    for (const line of lines) {
      const error = parseErrorLine(line)
      if (error) return error
    }
  }
  return null
}

/**
 * Reads only the end of the file, so a log that has grown large costs no more than a small one.
 * The first line may start in the middle; it is then parsed like the others and ignored if it does
 * not fit.
 */
async function readTail(path: string): Promise<string> {
  const file = await open(path)
  try {
    const { size } = await file.stat()
    // A file of 300 KiB is read from byte 45056 on (307200 - 262144); one shorter than the limit
    // is read from 0.
    const length = Math.min(size, LOG_TAIL_BYTES)
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length)
    // Decodes only what was really read. The buffer's remainder would otherwise show up as zero
    // characters.
    return buffer.toString('utf8', 0, bytesRead)
  } finally {
    // Also runs when reading fails, so repeated attempts leave no open handles behind.
    await file.close()
  }
}

function parseErrorLine(line: string): DebugLogApiError | undefined {
  // Takes the text from the first opening brace after the mark to the last closing one, so nested
  // objects stay whole. From '[ERROR] 401 {"error":{"message":"no"}}' it keeps the outer object,
  // which yields the message 'no' and the type 'error'.
  const json = /\[ERROR\].*?(\{.*\})/.exec(line)?.[1]
  if (!json) return undefined
  try {
    // Both broken JSON and JSON of another shape throw here. The line is then skipped, and the
    // search goes on with the one before it.
    const { error, request_id } = errorLineSchema.parse(JSON.parse(json))
    return { errorType: error.type ?? 'error', message: error.message, requestId: request_id ?? undefined }
  } catch {
    return undefined
  }
}
