/*
 * Sorts image types into those that the model takes as they are and those worth converting first,
 * and checks that bytes start the way their claimed type says.
 */
import type { ImageInput } from '../../../common/knowledge/file-resources'
import { normalizeMimeType } from './text-decoding'

type SupportedImageMime = ImageInput['mimeType']

/** The first bytes, as Latin-1. */
const SIGNATURES: Record<SupportedImageMime, (start: string) => boolean> = {
  'image/png': start => start.startsWith('\x89PNG\r\n\x1a\n'),
  'image/jpeg': start => start.startsWith('\xff\xd8\xff'),
  'image/gif': start => /^GIF8[79]a/.test(start),
  'image/webp': start => /^RIFF.{4}WEBP/s.test(start),
}
const SUPPORTED_IMAGE_MIME_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'] as const
const CONVERTIBLE_TYPES = ['image/bmp', 'image/tiff', 'image/heic', 'image/heif', 'image/x-icon', 'image/x-icns']

/** Nothing for a type that the model doesn't take. */
export function normalizeSupportedImageMime(mimeType: string): SupportedImageMime | undefined {
  const type = normalizeMimeType(mimeType)
  // The alias image/jpg isn't in the list, so without this case it would count as unsupported.
  return type === 'image/jpg' ? 'image/jpeg' : SUPPORTED_IMAGE_MIME_TYPES.find(supported => supported === type)
}

export const isOptimizableImageMime = (mimeType: string): boolean =>
  normalizeSupportedImageMime(mimeType) !== undefined || CONVERTIBLE_TYPES.includes(normalizeMimeType(mimeType))

/**
 * Twelve bytes cover the longest pattern: RIFF, four bytes of any value, then WEBP. Shorter input
 * simply doesn't match.
 */
export const matchesImageSignature = (bytes: Uint8Array, type: SupportedImageMime): boolean =>
  SIGNATURES[type](String.fromCharCode(...bytes.subarray(0, 12)))
