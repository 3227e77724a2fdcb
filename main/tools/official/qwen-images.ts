/*
 * Sends the prompt as a chat message to the configured endpoint and downloads the images that the
 * answer's messages name. Refusals are recognized by the HTTP status, by a code or by a status
 * inside the answer, before any address is looked for. One failed download fails the whole call.
 */
import { isRecord } from '../../../common/is-record'
import { trimOptional } from '../text-values'
import {
  downloadImage,
  explainRefusal,
  type ImageProvider,
  OfficialImageGenerationError,
  pngImage,
  requestImages,
} from './image-provider'

const provider = 'qwen'
/**
 * Needed because key trouble can come with the status 200: `InvalidApiKey` matches without regard
 * to case.
 */
const KEY_TROUBLE = /api[-_ ]?key|auth|permission/i

export function createQwenImageGenerationProvider(options: {
  apiKey: string
  model: string
  endpoint: string
}): ImageProvider {
  const { apiKey, model, endpoint } = options
  return {
    async generate(input) {
      const { prompt, size, count, promptExtend, watermark, negativePrompt, seed } = input
      // The size is written with an asterisk here: `2688x1536` becomes `2688*1536`. An empty
      // negative prompt is left out, but the seed 0 is sent.
      const response = await requestImages(endpoint, apiKey, {
        model,
        input: { messages: [{ role: 'user', content: [{ text: prompt }] }] },
        parameters: {
          size: size.replace('x', '*'),
          n: count,
          prompt_extend: promptExtend,
          watermark,
          ...(negativePrompt && { negative_prompt: negativePrompt }),
          ...(seed !== undefined && { seed }),
        },
      })
      const { code, message, status_code: innerStatus, request_id, requestId } = response.answer
      const { isSuccess, status } = response
      const reply = {
        provider,
        status,
        requestId: response.requestId ?? trimOptional(request_id) ?? trimOptional(requestId),
      }
      // A refusal may come with the status 200.
      if (!isSuccess || trimOptional(code) || Number(innerStatus) >= 400) {
        throw explainRefusal(reply, `${code} ${message}`, KEY_TROUBLE)
      }
      const urls = findImageUrls(response.answer.output)
      // A successful answer without addresses counts as a failure, not as an empty result.
      if (urls.length === 0) throw new OfficialImageGenerationError('failed', reply)
      const images = await Promise.all(urls.map(url => downloadImage(url, provider)))
      return { images: images.map(data => pngImage(data, input, { provider, model })) }
    },
  }
}

/**
 * Parts of an unexpected shape are skipped, so a malformed answer gives an empty list instead of
 * an error.
 */
function findImageUrls(output: unknown): string[] {
  const choices = isRecord(output) ? records(output.choices) : []
  const messages = choices.map(({ message }) => message).filter(isRecord)
  return messages.flatMap(({ content }) => records(content)).flatMap(({ image }) => trimOptional(image) ?? [])
}

const records = (value: unknown): Record<string, unknown>[] => (Array.isArray(value) ? value.filter(isRecord) : [])
