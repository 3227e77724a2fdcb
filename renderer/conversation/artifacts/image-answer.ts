import { isRecord } from '../../../common/is-record'

const hasSource = (value: unknown): value is { src: string } => isRecord(value) && typeof value.src === 'string'

/** Whether a value describes pictures to show: one by its `src`, or several as `items`. */
export const isImagePreviewSpec = (value: unknown): boolean =>
  (hasSource(value) && value.src.trim() !== '') ||
  (isRecord(value) && Array.isArray(value.items) && value.items.some(hasSource))

/** An answer may be nothing but the description of a picture: shown in its fence, it becomes that picture. */
export function normalizeImagePreviewMarkdown(text: string): string {
  const body = text.trim()
  if (!body.startsWith('{') || !body.endsWith('}') || /```image-preview(?!\w)/.test(text)) return text
  try {
    const spec: unknown = JSON.parse(body)
    return isImagePreviewSpec(spec) ? `\`\`\`image-preview\n${JSON.stringify(spec, null, 2)}\n\`\`\`` : text
  } catch {
    return text
  }
}
