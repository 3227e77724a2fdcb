/*
 * Turns the content blocks of an MCP tool result into a single text for the agent. Blocks first
 * pass a lenient schema, then each yields zero or more lines: text is taken over, links and
 * resources get a bracketed label, and Base64 media is saved and replaced by a line with its path.
 * When no block yields a line, the whole result is returned as JSON, so the agent still sees what
 * came.
 */
import type { Result } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'
import { detectExtensionFromMagic, getMimeExtension, looksLikeBinary } from '../results/binary-content'
import { resultFileName, saveBinaryResponse } from '../results/saved-results'

/**
 * A value of the wrong type reads as absent, so one bad `mimeType` doesn't cost the whole block.
 */
const optionalText = z.string().optional().catch(undefined)
const blockSchema = z.object({
  type: z.string(),
  text: z.unknown().optional(),
  data: optionalText,
  mimeType: optionalText,
  uri: optionalText,
  name: optionalText,
  description: optionalText,
  resource: z
    .object({ uri: optionalText, text: optionalText, blob: optionalText, mimeType: optionalText })
    .optional()
    .catch(undefined),
})
/**
 * A block that doesn't fit, such as one without a `type`, becomes `unknown` and yields no line,
 * while its neighbours survive. Content that is no array counts as empty.
 */
const contentSchema = z.array(blockSchema.catch({ type: 'unknown' })).catch([])

interface Media {
  label: string
  /** In Base64. */
  data: string
  mimeType?: string
}

/** What the agent reads of a tool's result. Pictures and sounds become files of the session, when there is one. */
export function toolResultText(result: Result, toolName: string, sessionPath: string | undefined): string {
  const save = (label: string, data?: string, mimeType?: string) =>
    sessionPath && data ? saveMedia({ label, data, mimeType }, toolName, sessionPath) : []
  // Media without a session or without data gives no line, and a block with nothing to show
  // vanishes in the `flatMap`.
  const parts = contentSchema.parse(result.content).flatMap(block => {
    switch (block.type) {
      case 'text':
        return textOf(block.text)
      case 'image':
        return save('Image', block.data, block.mimeType)
      case 'audio':
        return save('Audio', block.data, block.mimeType)
      case 'resource_link':
        return [`[Link: ${[block.name, block.uri, block.description].filter(Boolean).join(' | ')}]`]
      case 'resource': {
        const { uri = '', text, blob, mimeType } = block.resource ?? {}
        return [`[Resource: ${uri}]`, ...textOf(text), ...save('Resource', blob, mimeType)]
      }
      default:
        return []
    }
  })
  return parts.length > 0 ? parts.join('\n') : JSON.stringify(result)
}

function textOf(value: unknown): string[] {
  if (value === undefined || value === null) return []
  return [typeof value === 'string' ? value : JSON.stringify(value, null, 2)]
}

/** Nothing when the file can't be saved. */
function saveMedia({ label, data, mimeType }: Media, toolName: string, sessionPath: string): string[] {
  // The bytes decide the extension first, then the declared type, and last a guess between `.bin`
  // and `.txt`.
  const bytes = Buffer.from(data, 'base64')
  const extension = detectExtensionFromMagic(bytes) || getMimeExtension(mimeType)
  const name = resultFileName(toolName, extension || (looksLikeBinary(bytes) ? '.bin' : '.txt'))
  const saved = saveBinaryResponse(sessionPath, name, bytes, mimeType)
  if (saved.type === 'file_download_error') return []
  return [`[${label} saved: ${saved.path} (${saved.sizeHuman})]`]
}
