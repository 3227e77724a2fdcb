import type { ImageInput, NativeFileInput } from '../../../common/knowledge/file-resources'
import { strangersText } from '../../../common/strangers-text'
import type { ImageBlock, TextBlock } from '../../../platform/agent-sdk/messages-api'
import type { SdkUserMessage } from '../../../platform/agent-sdk/types'
import { nativeTextOf } from '../prompt/file-resource-context'

const imagesOf = (inputs: readonly NativeFileInput[]): ImageInput[] => inputs.filter(input => input.kind === 'image')

/** The user's message with the pictures before it. Texts already stand in the prompt. */
export function buildClaudeNativeFileUserMessage(
  promptText: string,
  inputs: readonly NativeFileInput[],
): SdkUserMessage {
  const images = imagesOf(inputs).flatMap(({ resourceId, displayName, revision, mimeType, bytes }) => {
    const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
    const label: TextBlock = {
      type: 'text',
      text: `[Image Resource ${resourceId} | ${strangersText(displayName)} | revision ${revision}]`,
    }
    const image: ImageBlock = { type: 'image', source: { type: 'base64', media_type: mimeType, data } }
    return [label, image]
  })
  const content = [...images, { type: 'text' as const, text: promptText }]
  return { type: 'user', message: { role: 'user', content }, parent_tool_use_id: null, session_id: '' }
}

/** What a trace says of that message: no bytes. */
export const summarizeClaudeNativeFileUserMessage = (promptText: string, inputs: readonly NativeFileInput[]) => ({
  type: 'user',
  promptChars: promptText.length,
  content: imagesOf(inputs).map(
    ({ resourceId, revision, displayName, mimeType, byteLength, representation }) =>
      ({ type: 'image', resourceId, revision, displayName, mimeType, byteLength, representation }) as const,
  ),
})

/** The prompt for a trace, without the contents of files. */
export function redactNativeFileTextForTrace(promptText: string, inputs: readonly NativeFileInput[]): string {
  return inputs.reduce((text, input) => {
    if (input.kind !== 'text') return text
    const content = nativeTextOf(input)
    const note = input.complete
      ? `text redacted: ${input.resourceId}, ${input.byteLength} bytes`
      : `preview redacted: ${input.resourceId}, ${input.injectedBytes} bytes`
    return content ? text.replaceAll(content, () => `[File Resource ${note}]`) : text
  }, promptText)
}
