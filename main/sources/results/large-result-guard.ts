/*
 * Passes a tool result through a row of checks, of which the first that fits writes the notice:
 * binary content, media inside JSON, a whole file in base64, and at last plain length. Binary
 * content has to come first, because turning its bytes into text would spoil them. When a binary
 * file can't be saved, the failure comes back as a value and is told in the notice. When no check
 * fits, the answer is `undefined`, and the result may stay as it is.
 */
import { extractBase64Binary } from './base64-binary'
import { detectExtensionFromMagic, looksLikeBinary, looksLikeBinaryText } from './binary-content'
import { extractAssetsFromStructuredJson, formatStructuredMediaExtractionMessage } from './json-assets'
import { fitsInContext, handleLargeResponse, type Summarize, type ToolCallDescription } from './large-response'
import { log, resultFileName, saveBinaryResponse } from './saved-results'

export type { Summarize } from './large-response'

export interface LargeResultOptions extends ToolCallDescription {
  /** The session's folder in the content area. */
  sessionPath: string
  /**
   * Without it, or when it fails, a text that is too long is shown as a preview.
   */
  summarize?: Summarize
}

/**
 * Has to match the openings of the notices written here and in the modules called. A notice with a
 * new opening needs its place in this list, or it may be examined again as if it were a result.
 */
const NOTICE =
  /^\[(?:Binary content detected|Base64-encoded binary detected|Structured media assets|Response too large|Large response) /

/**
 * Looks at a successful tool result. One that is no text, or too long for the agent's context, is saved among
 * the session's files, and the notice that takes its place is returned. Nothing when the result may pass.
 */
export async function guardLargeResult(
  input: Uint8Array | string,
  options: LargeResultOptions,
): Promise<string | undefined> {
  const { sessionPath, toolName, input: toolInput, intent, summarize } = options
  // A source's result comes by twice. Its preview may hold enough control characters to look like binary content.
  if (typeof input === 'string' && fitsInContext(input) && NOTICE.test(input)) return undefined

  if (typeof input === 'string' ? looksLikeBinaryText(input) : looksLikeBinary(input)) {
    const bytes = typeof input === 'string' ? Buffer.from(input) : input
    log.debug(`${toolName}: binary content detected (${bytes.length} bytes)`)
    const extension = detectExtensionFromMagic(bytes) || '.bin'
    const saved = saveBinaryResponse(sessionPath, resultFileName(toolName, extension), bytes)
    if (saved.type === 'file_download_error') return `[Binary content detected but save failed: ${saved.error}]`
    return [
      '[Binary content detected and saved]',
      '',
      ...describeFile(saved, extension),
      '',
      'Use the Read tool or reference this path to work with the file.',
    ].join('\n')
  }

  // Bytes that reach this point didn't look binary, so they are read as UTF-8.
  const text = typeof input === 'string' ? input : Buffer.from(input).toString('utf8')
  const extracted = extractAssetsFromStructuredJson(text, sessionPath, toolName)
  if (extracted) {
    log.debug(`${toolName}: extracted ${extracted.assets.length} media assets from structured JSON payload`)
    return formatStructuredMediaExtractionMessage(extracted)
  }

  const decoded = extractBase64Binary(text)
  if (decoded) {
    const { buffer, ext, mimeType, source } = decoded
    log.debug(`${toolName}: ${source} binary detected (${buffer.length} decoded bytes)`)
    const saved = saveBinaryResponse(sessionPath, resultFileName(toolName, ext), buffer, mimeType)
    if (saved.type === 'file_download_error') return `[Base64-encoded binary detected but save failed: ${saved.error}]`
    return [
      '[Base64-encoded binary detected and saved]',
      '',
      ...describeFile(saved, ext),
      '',
      'The tool result contained base64-encoded binary data which has been decoded and saved.',
    ].join('\n')
  }

  const context = { toolName, input: toolInput, intent }
  // A text that fits yields no message here, and `undefined` goes back to the caller.
  return (await handleLargeResponse({ text, sessionPath, context, summarize }))?.message
}

/**
 * `.png` becomes `PNG`. `unknown` can appear only for decoded base64 without an extension, since
 * raw bytes get at least `.bin`.
 */
const describeFile = ({ path, sizeHuman }: { path: string; sizeHuman: string }, extension: string): string[] => [
  `File: ${path}`,
  `Size: ${sizeHuman}`,
  `Type: ${extension.slice(1).toUpperCase() || 'unknown'}`,
]
