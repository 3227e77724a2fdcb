import { cutText } from '../cut-text'
import { ERROR_DEFINITIONS, type ErrorAction, type ErrorCode } from './error-definitions'

/** Why there is no answer, as the agent program tells it. */
export interface ModelFailure {
  code: ErrorCode
  /** The HTTP status of the model service's reply. Absent when none came. */
  status?: number
  /** The model service's own words, or the system's when no reply came. Keys are struck out. */
  reason?: string
  requestId?: string
  /** Whether the same request can succeed when it is sent again. */
  canRetry: boolean
}

/** A failure as people read it. */
export interface TypedError {
  code: ErrorCode
  title: string
  /** The whole text for the user: what happened, what to do, and what the other side said. */
  message: string
  /** For somebody who looks closer. */
  details?: string[]
  actions: ErrorAction[]
  canRetry: boolean
  retryDelayMs?: number
  originalError?: string
}

const LONGEST_QUOTE = 300
const HAN = /\p{Script=Han}/u

export const isChinese = (text: string): boolean => HAN.test(text)

/** A failure of this kind, with what else is known of it. */
export const failureOf = (code: ErrorCode, known: Omit<ModelFailure, 'code' | 'canRetry'> = {}): ModelFailure => ({
  code,
  ...known,
  canRetry: ERROR_DEFINITIONS[code].canRetry,
})

export function explainFailure({ code, status, reason, requestId, canRetry }: ModelFailure): TypedError {
  const definition = ERROR_DEFINITIONS[code]
  const isWordOfService = status !== undefined && code !== 'proxy_error'
  return {
    code,
    ...definition,
    message: reason ? withReason(definition.message, reason, isWordOfService) : definition.message,
    details: [...(status ? [`HTTP ${status}`] : []), ...(requestId ? [`Request ID: ${requestId}`] : [])],
    canRetry,
    originalError: reason,
  }
}

function withReason(message: string, reason: string, isReply: boolean): string {
  // The local cloud and this program say themselves what to do, in whole sentences.
  if (isChinese(reason) && reason.endsWith('。')) return reason
  const quote = cutText(reason, LONGEST_QUOTE)
  return `${message}\n${isReply ? '模型服务的原话' : '原因'}：${quote === reason ? quote : `${quote}…`}`
}
