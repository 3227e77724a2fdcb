import { cutText } from '../../../common/cut-text'

/** An app may have given 50,000 rows, which no model takes. */
const AI_TRANSFORM_MAX_CONTEXT_CHARS = 24_000

export function truncateForPrompt(text: string, limit = AI_TRANSFORM_MAX_CONTEXT_CHARS): string {
  const kept = cutText(text, limit)
  return kept === text ? text : `${kept}\n... [truncated ${text.length - kept.length} chars]`
}

export const safeStringify = (value: object, limit?: number): string =>
  truncateForPrompt(JSON.stringify(value, null, 2), limit)
