import type { SdkMessage } from '../../../platform/agent-sdk/types'
import { redactCredentialText } from '../../../platform/journal/redaction'
import { log } from '../../logging/product-log'

const MAX_TEXT_LENGTH = 800

export const nameOfSdkMessage = (message: SdkMessage): string =>
  message.type === 'user' && message.tool_use_result !== undefined
    ? `user (tool_result for ${message.parent_tool_use_id})`
    : message.type

/**
 * Keeps the few messages that say how a query began and ended, without the answer itself: that belongs to the
 * conversation. An error's text stays, with its keys masked.
 */
export function logSdkMessage(message: SdkMessage): void {
  if (message.type !== 'system' && message.type !== 'result') return
  const isAnswered = message.type === 'result' && !message.is_error
  const json = JSON.stringify(message, (key, value: unknown) => {
    if (key === 'tools' && Array.isArray(value)) return `[${value.length} tools]`
    if (key === 'result' && isAnswered && typeof value === 'string') return `[${value.length} characters]`
    return typeof value === 'string' ? shorten(redactCredentialText(value)) : value
  })
  log.info(`[SDK ${message.type}] ${json}`)
  if (message.type !== 'result' || isAnswered) return
  const { code, reason = 'none' } = message.failure ?? {}
  process.stderr.write(`[ClaudeAdapter] result message: failure=${code}, reason=${redactCredentialText(reason)}\n`)
}

const shorten = (text: string): string => (text.length > MAX_TEXT_LENGTH ? `${text.slice(0, MAX_TEXT_LENGTH)}…` : text)
