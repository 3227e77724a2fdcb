import { isRecord } from '../../../common/is-record'
import { type ImageGenerationInput, imageDimensions } from './image-input'

const GENERATION_TIMEOUT_MS = 5 * 60_000
const DOWNLOAD_TIMEOUT_MS = 60_000

export interface GeneratedImage {
  data: Buffer
  mimeType: string
  /** Of the size that was asked for. */
  width: number
  height: number
  provider: string
  model: string
  /** Without a dot. */
  extension: string
}

export interface ImageProvider {
  generate(input: ImageGenerationInput): Promise<{ images: GeneratedImage[] }>
}

/** What the user is told when no image came. */
export const IMAGE_FAILURES = {
  unavailable: '图片生成暂不可用，请稍后再试。',
  refused: '这张图片无法生成，请换一种描述。',
  failed: '图片生成失败，请调整描述后重试。',
} as const

interface ProviderReply {
  provider: string
  /** The HTTP status. */
  status?: number
  requestId?: string
}

/** Its message is for the user; the rest helps to find the request at the provider. */
export class OfficialImageGenerationError extends Error {
  readonly provider: string
  readonly status?: number
  readonly requestId?: string

  constructor(failure: keyof typeof IMAGE_FAILURES, { provider, status, requestId }: ProviderReply) {
    super(IMAGE_FAILURES[failure])
    this.name = 'OfficialImageGenerationError'
    this.provider = provider
    this.status = status
    this.requestId = requestId
  }
}

/** Turns a provider's refusal into one of our own failures. The text is what the provider says about it. */
export function explainRefusal(reply: ProviderReply, text: string, keyTrouble?: RegExp): OfficialImageGenerationError {
  const isAboutContent = /policy|safety|moderation|content/i.test(text)
  const isAboutKey = reply.status === 401 || reply.status === 403 || keyTrouble?.test(text)
  return new OfficialImageGenerationError(isAboutContent ? 'refused' : isAboutKey ? 'unavailable' : 'failed', reply)
}

/** The answer is an empty record when the provider sent no JSON object. */
export async function requestImages(
  url: string,
  apiKey: string,
  body: object,
): Promise<{ isSuccess: boolean; status: number; requestId?: string; answer: Record<string, unknown> }> {
  const response = await fetch(url, {
    method: 'POST',
    headers: { Authorization: `Bearer ${apiKey}`, 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(GENERATION_TIMEOUT_MS),
  })
  const answer: unknown = await response.json().catch(() => undefined)
  return {
    isSuccess: response.ok,
    status: response.status,
    requestId: response.headers.get('x-request-id') ?? undefined,
    answer: isRecord(answer) ? answer : {},
  }
}

export async function downloadImage(url: string, provider: string): Promise<Buffer> {
  const response = await fetch(url, { signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS) })
  if (!response.ok) throw new OfficialImageGenerationError('failed', { provider, status: response.status })
  return Buffer.from(await response.arrayBuffer())
}

export const pngImage = (
  data: Buffer,
  { size }: ImageGenerationInput,
  origin: { provider: string; model: string },
): GeneratedImage => ({ data, mimeType: 'image/png', ...imageDimensions(size), ...origin, extension: 'png' })
