import { readFile, stat } from 'node:fs/promises'
import { join, parse } from 'node:path'
import { typeAmong } from '../../common/file-kinds'
import type { ShellImage, Size } from '../../platform/desktop-shell/main'
import { desktopShell } from '../../platform/desktop-shell/main'
import { IMAGE_LIMITS } from '../config/files/image-limits'
import { writeFileAtomic } from '../store/atomic-write'
import { installOnce } from '../store/install-once'

export interface ImageProcessOptions {
  resize?: Size
  /** Fits the image inside `resize`, keeping its shape; otherwise it takes exactly that size. */
  fit?: 'inside'
  format?: 'png' | 'jpeg'
  quality?: number
}

export interface ImageProcessor {
  /** Nothing for bytes that are no image. */
  getMetadata(bytes: Uint8Array): Promise<Size | null>
  /** Takes bytes or a file's path; bytes that are no image give no bytes. */
  process(input: Uint8Array | string, options?: ImageProcessOptions): Promise<Uint8Array>
}

export interface ModelImage extends Size {
  buffer: Uint8Array
  format: 'png' | 'jpeg'
}

export type IconResizer = (bytes: Uint8Array, size: number) => Promise<Uint8Array | undefined>

const ICON_TARGET_SIZE = 32
const MAX_INLINE_ICON_BYTES = 50 * 1024

const iconType = typeAmong('svg png jpg jpeg ico webp gif', '')

export const nativeImageProcessor: ImageProcessor = {
  async getMetadata(bytes) {
    const image = await desktopShell().images.decode(bytes)
    return image.isEmpty() ? null : image.size()
  },
  async process(input, { resize, fit, format, quality = IMAGE_LIMITS.JPEG_QUALITY_HIGH } = {}) {
    const bytes = typeof input === 'string' ? await readFile(input) : input
    const image = await desktopShell().images.decode(bytes)
    if (image.isEmpty()) return new Uint8Array()
    const sized = resize ? await image.resize(fit === 'inside' ? fitInside(image, resize) : resize) : image
    return format === 'jpeg' ? sized.toJpeg(quality) : sized.toPng()
  },
}

const installedProcessor = installOnce<ImageProcessor>('No image processor is installed.')
export const setImageProcessor = installedProcessor.install

export async function resizeIconBuffer(bytes: Uint8Array, size: number): Promise<Uint8Array | undefined> {
  const processor = installedProcessor.reach()
  try {
    const png = await processor.process(bytes, { resize: { width: size, height: size }, fit: 'inside', format: 'png' })
    // An undecodable icon gives no bytes; kept as a thumbnail, they would show an empty picture for ever.
    return png.length > 0 ? png : undefined
  } catch {
    return undefined
  }
}

/** Makes an image small enough for the model, or gives null when that is not to be had. */
export async function resizeImageForAPI(
  bytes: Uint8Array,
  { maxSizeBytes = IMAGE_LIMITS.MAX_SIZE, isPhoto = false }: { maxSizeBytes?: number; isPhoto?: boolean } = {},
): Promise<ModelImage | null> {
  const processor = installedProcessor.reach()
  const size = await processor.getMetadata(bytes)
  if (!size) return null
  const target = scale(size, Math.min(1, IMAGE_LIMITS.OPTIMAL_EDGE / Math.max(size.width, size.height)))
  const resize = target.width === size.width && target.height === size.height ? undefined : target
  const attempts: Pick<ImageProcessOptions, 'format' | 'quality'>[] = [
    ...(isPhoto ? [] : [{ format: 'png' } as const]),
    { format: 'jpeg', quality: IMAGE_LIMITS.JPEG_QUALITY_HIGH },
    { format: 'jpeg', quality: IMAGE_LIMITS.JPEG_QUALITY_FALLBACK },
  ]
  for (const { format = 'png', quality } of attempts) {
    const buffer = await processor.process(bytes, { resize, format, quality })
    if (buffer.length <= maxSizeBytes) return { buffer, ...target, format }
  }
  return null
}

/** An icon file as a data URL, or nothing: then the caller shows an emoji or no icon. */
export async function encodeIconToDataUrlAsync(
  iconPath: string | undefined,
  { resize }: { resize?: IconResizer } = {},
): Promise<string | undefined> {
  if (!iconPath) return undefined
  if (iconPath.startsWith('data:')) return iconPath
  const type = iconType(iconPath)
  // An emoji has no extension either.
  if (!type) return undefined
  try {
    const icon = await stat(iconPath)
    const thumbnail =
      resize && type !== 'image/svg+xml' ? await iconThumbnail(iconPath, icon.mtimeMs, resize) : undefined
    if (thumbnail) return dataUrl('image/png', thumbnail)
    return icon.size > MAX_INLINE_ICON_BYTES ? undefined : dataUrl(type, await readFile(iconPath))
  } catch {
    return undefined
  }
}

/** The small picture beside the icon, made anew when the icon has changed since. */
async function iconThumbnail(
  iconPath: string,
  changedAt: number,
  resize: IconResizer,
): Promise<Uint8Array | undefined> {
  const { dir, name } = parse(iconPath)
  const thumbnailPath = join(dir, `${name}.thumb.png`)
  try {
    if ((await stat(thumbnailPath)).mtimeMs >= changedAt) return await readFile(thumbnailPath)
  } catch {
    // There is none yet, or it can't be read.
  }
  const thumbnail = await resize(await readFile(iconPath), ICON_TARGET_SIZE)
  // Without a stored thumbnail the next request makes it again.
  if (thumbnail) await writeFileAtomic(thumbnailPath, thumbnail).catch(() => {})
  return thumbnail
}

const dataUrl = (type: string, bytes: Uint8Array) => `data:${type};base64,${Buffer.from(bytes).toString('base64')}`

function fitInside(image: ShellImage, box: Size): Size {
  const size = image.size()
  return scale(size, Math.min(box.width / size.width, box.height / size.height))
}

/** A very long, thin image keeps at least one pixel. */
function scale(size: Size, factor: number): Size {
  return {
    width: Math.max(1, Math.round(size.width * factor)),
    height: Math.max(1, Math.round(size.height * factor)),
  }
}
