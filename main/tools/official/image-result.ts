import { isRecord } from '../../../common/is-record'
import { trimOptional } from '../text-values'

const MAX_DEPTH = 5

export interface ImageGenerationResult {
  imagePaths: string[]
}

/** Adds the paths of the images that a tool's result names, in whatever form: records, JSON texts or preview blocks. */
export function collectImageGenerationResult(value: unknown, target: ImageGenerationResult, depth = 0): void {
  if (depth > MAX_DEPTH) return
  if (typeof value === 'string') {
    collectImageGenerationResult(parseJsonish(value), target, depth + 1)
    mergeImageGenerationResult(target, extractImagePreviewMarkdown(value))
  } else if (Array.isArray(value)) {
    for (const item of value) collectImageGenerationResult(item, target, depth + 1)
  } else if (isRecord(value)) {
    const { previewMarkdown, images, content, text } = value
    mergeImageGenerationResult(target, { imagePaths: extractImagePreviewSpec(value) })
    if (typeof previewMarkdown === 'string') {
      mergeImageGenerationResult(target, extractImagePreviewMarkdown(previewMarkdown))
    }
    mergeImageGenerationResult(target, { imagePaths: textsOf(images, 'path') })
    if (Array.isArray(content)) collectImageGenerationResult(content, target, depth + 1)
    if (typeof text === 'string') collectImageGenerationResult(text, target, depth + 1)
  }
}

/** Appends the paths that the target doesn't hold yet. */
export function mergeImageGenerationResult(target: ImageGenerationResult, next: ImageGenerationResult): void {
  target.imagePaths = [...new Set([...target.imagePaths, ...next.imagePaths])]
}

/** Of the first fenced block for image previews. */
export function extractImagePreviewMarkdown(markdown: string): ImageGenerationResult {
  const block = /```image-preview\s*(.*?)```/s.exec(markdown)?.[1]
  return { imagePaths: extractImagePreviewSpec(parseJsonish(block ?? '')) }
}

/** The one image of a preview, else its list of images. */
export function extractImagePreviewSpec(value: unknown): string[] {
  if (!isRecord(value)) return []
  const src = trimOptional(value.src)
  return src ? [src] : textsOf(value.items, 'src')
}

/** JSON, also with other text around it. Nothing when there is none. */
export function parseJsonish(text: string): unknown {
  const objectText = text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)
  for (const candidate of [text, objectText]) {
    try {
      return JSON.parse(candidate)
    } catch {
      // The next candidate, or nothing.
    }
  }
  return undefined
}

const textsOf = (items: unknown, field: string): string[] =>
  Array.isArray(items) ? items.flatMap(item => (isRecord(item) && trimOptional(item[field])) || []) : []
