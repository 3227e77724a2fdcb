import { z } from 'zod'

const MAX_IMAGE_COUNT = 6

const IMAGE_SIZES = [
  '2048x2048',
  '2688x1536',
  '1536x2688',
  '2368x1728',
  '1728x2368',
  '1024x1024',
  '1024x1536',
  '1536x1024',
] as const

const imageCount = z.int().min(1).max(MAX_IMAGE_COUNT)

const officialImageGenerateToolShape = {
  prompt: z.string().trim().min(1).describe('The user-facing prompt describing the image to generate.'),
  size: z
    .enum(IMAGE_SIZES)
    .default('2048x2048')
    .describe('Output image size. Default 2048x2048; recommended landscape 2688x1536 and portrait 1536x2688.'),
  quality: z.enum(['auto', 'low', 'medium', 'high']).default('auto').describe('Output quality preference.'),
  n: imageCount
    .optional()
    .meta({ default: 1, description: `Number of images to generate in one call. Maximum ${MAX_IMAGE_COUNT}.` }),
  negative_prompt: z.string().trim().max(500).optional().describe('Optional negative prompt, up to 500 characters.'),
  prompt_extend: z
    .boolean()
    .default(true)
    .describe('Whether the provider may optimize and enrich the prompt. Default true.'),
  watermark: z.boolean().default(false).describe('Whether to add the provider watermark. Default false.'),
  seed: z.int().min(0).max(2147483647).optional().describe('Optional random seed between 0 and 2147483647.'),
}

/** The arguments of the image tool, with the descriptions that the model reads. Others pass, for the sake of `count`. */
export const OfficialImageGenerateSchema = z.looseObject(officialImageGenerateToolShape)

/** `count` is an older name of `n`, which the model is not shown. */
const argumentsSchema = z.object({ ...officialImageGenerateToolShape, count: imageCount.optional() })

/** What an image provider is asked for. */
export interface ImageGenerationInput {
  prompt: string
  size: (typeof IMAGE_SIZES)[number]
  quality: 'auto' | 'low' | 'medium' | 'high'
  count: number
  negativePrompt?: string
  promptExtend: boolean
  watermark: boolean
  seed?: number
}

/** Fails with what is wrong with the arguments. */
export function normalizeOfficialImageGenerationArgs(args: unknown): ImageGenerationInput {
  const { n, count, negative_prompt, prompt_extend, ...others } = argumentsSchema.parse(args)
  return { ...others, count: n ?? count ?? 1, negativePrompt: negative_prompt, promptExtend: prompt_extend }
}

export function imageDimensions(size: ImageGenerationInput['size']): { width: number; height: number } {
  const [width = 0, height = 0] = size.split('x').map(Number)
  return { width, height }
}
