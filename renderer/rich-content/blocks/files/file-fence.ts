/** A file that an answer shows. */
export interface FilePreviewItem {
  /** Its path, as the answer wrote it. */
  src: string
  label?: string
  /** Width by height, for pictures. */
  ratio?: number
}

export interface FilePreviewSpec {
  title?: string
  items: FilePreviewItem[]
}

/** Undefined for a fence that names no file, as while it is still being written. */
export function parseFilePreview(code: string): FilePreviewSpec | undefined {
  try {
    const spec: unknown = JSON.parse(code)
    if (!isObject(spec)) return undefined
    const files = Array.isArray(spec.items) && spec.items.length > 0 ? spec.items : [{ src: spec.src }]
    const items = files.map(readItem)
    return items.every(item => item !== undefined) ? { title: textOf(spec.title), items } : undefined
  } catch {
    return undefined
  }
}

function readItem(item: unknown): FilePreviewItem | undefined {
  if (!isObject(item) || typeof item.src !== 'string' || !item.src) return undefined
  const ratio = typeof item.ratio === 'number' && item.ratio > 0 ? item.ratio : undefined
  return { src: item.src, label: textOf(item.label), ratio }
}

const isObject = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null
const textOf = (value: unknown) => (typeof value === 'string' && value) || undefined

/** The name in a path of any system. */
export const fileName = (path: string) => path.split(/[/\\]/).at(-1) || path
