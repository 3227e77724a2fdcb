import type { Result } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'
import { detectExtensionFromMagic } from '../results/binary-content'
import { resultFileName, saveBinaryResponse } from '../results/saved-results'

const optionalText = z.string().optional().catch(undefined)
const blockSchema = z.object({
  type: z.string(),
  text: z.unknown().optional(),
  data: optionalText,
  mimeType: optionalText,
})
const contentSchema = z.array(blockSchema.catch({ type: 'unknown' })).catch([])

type ContentBlock = z.infer<typeof blockSchema>

/** What the agent reads of a tool's result. Pictures and sounds become files of the session, when there is one. */
export function toolResultText(result: Result, toolName: string, sessionPath: string | undefined): string {
  const parts = contentSchema.parse(result.content).flatMap(block => {
    if (block.type === 'text') return textOf(block.text)
    if (block.type === 'image' || block.type === 'audio')
      return sessionPath ? saveMedia(block, toolName, sessionPath) : []
    return []
  })
  return parts.length > 0 ? parts.join('\n') : JSON.stringify(result)
}

function textOf(value: unknown): string[] {
  if (value === undefined || value === null) return []
  return [typeof value === 'string' ? value : JSON.stringify(value, null, 2)]
}

/** Nothing when the file can't be saved. */
function saveMedia({ type, data, mimeType }: ContentBlock, toolName: string, sessionPath: string): string[] {
  if (!data) return []
  const bytes = Buffer.from(data, 'base64')
  const name = resultFileName(toolName, detectExtensionFromMagic(bytes) || '.bin')
  const saved = saveBinaryResponse(sessionPath, name, bytes, mimeType)
  if (saved.type === 'file_download_error') return []
  return [`[${type === 'image' ? 'Image' : 'Audio'} saved: ${saved.path} (${saved.sizeHuman})]`]
}
