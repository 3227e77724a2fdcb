/*
 * Translates a generation request into one POST to an images API and its answer into PNG images. A
 * refused request ends in an error for the user; otherwise the entries are decoded or downloaded.
 * The call yields images for the usable entries or fails as a whole.
 */
import { isRecord } from '../../../common/is-record'
import {
  downloadImage,
  explainRefusal,
  type ImageProvider,
  OfficialImageGenerationError,
  pngImage,
  requestImages,
} from './image-provider'

const provider = 'openai'

/** A provider with OpenAI's images API. */
export function createOpenAIImageGenerationProvider(options: {
  apiKey: string
  model: string
  /** Without a slash at its end. */
  baseUrl: string
}): ImageProvider {
  const { apiKey, model, baseUrl } = options
  return {
    async generate(input) {
      const { prompt, count, size, quality } = input
      const { isSuccess, status, requestId, answer } = await requestImages(`${baseUrl}/images/generations`, apiKey, {
        model,
        prompt,
        n: count,
        size,
        ...(quality !== 'auto' && { quality }),
        ...outputFormat(model),
      })
      const reply = { provider, status, requestId }
      // No pattern for key trouble is passed, so only the statuses 401 and 403 point to the key.
      if (!isSuccess) throw explainRefusal(reply, describeError(answer.error))

      const entries = Array.isArray(answer.data) ? answer.data.filter(isRecord) : []
      // Inline data goes before an address. Downloads start here and run side by side; entries
      // with neither are skipped.
      const pending = entries.flatMap(({ b64_json: base64, url }): (Buffer | Promise<Buffer>)[] => {
        if (typeof base64 === 'string') return [Buffer.from(base64, 'base64')]
        return typeof url === 'string' ? [downloadImage(url, provider)] : []
      })
      if (pending.length === 0) throw new OfficialImageGenerationError('failed', reply)
      // Keeps the order of the entries. One failed download rejects them all.
      const images = await Promise.all(pending)
      return { images: images.map(data => pngImage(data, input, { provider, model })) }
    },
  }
}

/** Each family of models names its format differently, and refuses the names of the others. */
function outputFormat(model: string): object {
  const name = model.trim().toLowerCase()
  if (name === 'gpt-image-1') return { output_format: 'png' }
  return name.startsWith('gpt-image-') ? {} : { response_format: 'b64_json' }
}

/**
 * Missing parts join as empty texts, so a lone code such as `moderation_blocked` is still found.
 */
const describeError = (error: unknown): string =>
  isRecord(error) ? [error.code, error.type, error.message].join(' ') : ''
