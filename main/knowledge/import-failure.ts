import { errorText } from '../../common/error-text'

// The first row wins, so the words inside the parser's messages matter.
const REASONS = [
  [/官方|official|https|endpoint/i, 'invalid_endpoint'],
  [/token|令牌|credential|access/i, 'missing_or_invalid_credential'],
  [/10MB|200MB|too large|超过|oversize/i, 'file_too_large'],
  [/timeout|超时/i, 'timeout'],
  [/unavailable|不可用|not available/i, 'provider_unavailable'],
  [/fetch|network|http|status|upload|download|oss|cdn/i, 'network_or_provider_error'],
  [/正文|text|empty|no extractable/i, 'no_extractable_text'],
] as const

export type KnowledgeImportFailureReasonCode = (typeof REASONS)[number][1] | 'failed'

/** Logs and audit rows get this in place of a text, which may name a file or quote a token. */
export function knowledgeImportFailureReasonCode(error: unknown): KnowledgeImportFailureReasonCode {
  const text = errorText(error ?? '')
  return REASONS.find(([words]) => words.test(text))?.[1] ?? 'failed'
}
