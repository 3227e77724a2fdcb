import type { SdkMessage } from '../../../platform/agent-sdk/types'
import { log } from '../../shell/logging/product-log'
import { redactCredentialText } from '../observability/redaction'

const MAX_TEXT_LENGTH = 800

export const nameOfSdkMessage = (message: SdkMessage): string =>
  message.type === 'user' && message.tool_use_result !== undefined
    ? `user (tool_result for ${message.parent_tool_use_id})`
    : message.type

/** Keeps the few messages that say how a query began and ended. An answer may quote a key, so keys are masked. */
export function logSdkMessage(message: SdkMessage): void {
  if (message.type !== 'system' && message.type !== 'result' && message.type !== 'auth_status') return
  const json = JSON.stringify(message, (key, value: unknown) => {
    if (key === 'tools' && Array.isArray(value)) return `[${value.length} tools]`
    return typeof value === 'string' ? shorten(redactCredentialText(value)) : value
  })
  log.info(`[SDK ${message.type}] ${json}`)
  if (message.type !== 'result') return
  const errors = message.errors ? redactCredentialText(JSON.stringify(message.errors)) : 'none'
  process.stderr.write(`[ClaudeAdapter] result message: subtype=${message.subtype}, errors=${errors}\n`)
}

const shorten = (text: string): string => (text.length > MAX_TEXT_LENGTH ? `${text.slice(0, MAX_TEXT_LENGTH)}…` : text)
