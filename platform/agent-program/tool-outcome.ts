/*
 * Translates the answer of an MCP tool server into a ToolOutcome. Each content item becomes one
 * text or image block; audio, and images of a kind or size that can't be sent, are replaced by a
 * short text in brackets, so that the model still learns of them. If only texts result, they are
 * joined into one string.
 */
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { hasOverlongSide } from '../../common/image-size'
import type { ImageBlock, TextBlock } from '../agent-sdk/messages-api'
import type { ToolOutcome } from './tools/tool-types'

/** What a tool server answered, as the Messages API takes it. */
export function outcomeOf(result: CallToolResult): ToolOutcome {
  const blocks = result.content.map(toBlock)
  // Two texts a and b give one string with a line break between them; a text and an image stay a
  // list in their order. An empty answer gives an empty string, as 0 equals 0.
  const texts = blocks.flatMap(block => (block.type === 'text' ? [block.text] : []))
  return {
    content: texts.length === blocks.length ? texts.join('\n') : blocks,
    isError: result.isError,
    structuredContent: result.structuredContent,
  }
}

/** One image of another kind, and the endpoint refuses the whole conversation. */
const READABLE_IMAGES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']

function toBlock(content: CallToolResult['content'][number]): TextBlock | ImageBlock {
  switch (content.type) {
    case 'text':
      return { type: 'text', text: content.text }
    case 'image':
      if (!READABLE_IMAGES.includes(content.mimeType)) return { type: 'text', text: `[Image, ${content.mimeType}]` }
      // Decoded just to measure it; what is sent is the server's base64 text.
      if (hasOverlongSide(Buffer.from(content.data, 'base64'))) return { type: 'text', text: '[Image, too large]' }
      return { type: 'image', source: { type: 'base64', media_type: content.mimeType, data: content.data } }
    case 'audio':
      return { type: 'text', text: `[Audio, ${content.mimeType}]` }
    case 'resource_link':
      return { type: 'text', text: `${content.name}: ${content.uri}` }
    case 'resource': {
      const { resource } = content
      // A resource without text is named by its URI, and its data is left out.
      return { type: 'text', text: 'text' in resource ? resource.text : `[${resource.uri}]` }
    }
  }
}
