export interface ImageSize {
  width: number
  height: number
}

/** The model's API refuses a whole conversation over one picture with a longer side. */
export const LONGEST_IMAGE_SIDE = 8_000
/** Among more than twenty pictures the API takes none with a longer side. The model sees no finer detail anyway. */
export const LONGEST_SIDE_AMONG_MANY = 2_000

export function hasOverlongSide(bytes: Uint8Array, longest = LONGEST_IMAGE_SIDE): boolean {
  const size = imageSize(bytes)
  return size !== undefined && Math.max(size.width, size.height) > longest
}

/** The pixels of a PNG, JPEG, GIF or WebP picture, read from its header. Nothing for other bytes. */
export function imageSize(bytes: Uint8Array): ImageSize | undefined {
  if (bytes.length < 30) return undefined
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
  const start = String.fromCharCode(...bytes.subarray(0, 16))
  if (start.startsWith('\x89PNG')) return { width: view.getUint32(16), height: view.getUint32(20) }
  if (start.startsWith('GIF8')) return { width: view.getUint16(6, true), height: view.getUint16(8, true) }
  if (start.startsWith('\xff\xd8')) return jpegSize(view)
  switch (start.slice(8)) {
    case 'WEBPVP8 ':
      return { width: view.getUint16(26, true) & 0x3fff, height: view.getUint16(28, true) & 0x3fff }
    case 'WEBPVP8L': {
      const bits = view.getUint32(21, true)
      return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 }
    }
    case 'WEBPVP8X':
      return { width: (view.getUint32(23, true) >>> 8) + 1, height: (view.getUint32(26, true) >>> 8) + 1 }
    default:
      return undefined
  }
}

/** The size stands in the segment that starts the frame. Three markers of the same range start tables. */
function jpegSize(view: DataView): ImageSize | undefined {
  for (let at = 2; at + 9 <= view.byteLength && view.getUint8(at) === 0xff; ) {
    const marker = view.getUint8(at + 1)
    if (marker >> 4 === 0xc && ![0xc4, 0xc8, 0xcc].includes(marker)) {
      return { width: view.getUint16(at + 7), height: view.getUint16(at + 5) }
    }
    at += marker === 0xff ? 1 : 2 + view.getUint16(at + 2)
  }
  return undefined
}
