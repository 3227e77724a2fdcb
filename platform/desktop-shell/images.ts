import type { Sharp, SharpOptions } from 'sharp'
import type { ShellImage, ShellImages, Size } from './types'

interface Source {
  input: Uint8Array
  options: SharpOptions
}

interface Pixels extends Source {
  size: Size
}

const FORMATS = new Set(['png', 'jpeg', 'gif', 'webp'])
const NOTHING = new Uint8Array()

// sharp loads a native library of some megabytes; start-up has no use for it.
const openImage = async ({ input, options }: Source): Promise<Sharp> => {
  const { default: sharp } = await import('sharp')
  // Many photos in daily use carry small faults that every viewer passes over; cut-off ones still count as damaged.
  return sharp(input, { failOn: 'error', ...options })
}

const isIcon = (bytes: Uint8Array) => bytes[0] === 0 && bytes[1] === 0 && bytes[2] === 1 && bytes[3] === 0

/** An icon file holds the same picture in several sizes; the largest serves for all. */
async function largestPictureOfIcon(bytes: Uint8Array): Promise<Source> {
  const { default: decodeIcon } = await import('decode-ico')
  const pictures = decodeIcon(bytes).sort((a, b) => b.width - a.width || b.bpp - a.bpp)
  const picture = pictures[0]
  if (!picture) throw new Error('The icon holds no picture.')
  const input = new Uint8Array(picture.data)
  if (picture.type === 'png') return { input, options: {} }
  return { input, options: { raw: { width: picture.width, height: picture.height, channels: 4 } } }
}

async function readPixels(bytes: Uint8Array): Promise<Pixels> {
  const source = isIcon(bytes) ? await largestPictureOfIcon(bytes) : { input: bytes, options: {} }
  const { format, autoOrient } = await (await openImage(source)).metadata()
  if (!source.options.raw && !FORMATS.has(format)) throw new Error('Not a known picture format.')
  // A good header says nothing about the rest: reads the picture to its end, one row of pixels at a time.
  await (await openImage(source)).resize(1, 1, { kernel: 'nearest', fastShrinkOnLoad: false }).raw().toBuffer()
  return { ...source, size: { width: autoOrient.width, height: autoOrient.height } }
}

function createImage(pixels: Pixels): ShellImage {
  const { size } = pixels
  // Photos of a phone lie on their side and say so in their metadata, which the encoded copy no longer has.
  const upright = async () => (await openImage(pixels)).autoOrient()
  const encoded = async (image: Sharp) => new Uint8Array(await image.toBuffer())
  return {
    isEmpty: () => false,
    size: () => ({ ...size }),
    async resize(wanted) {
      const width = wanted.width ?? ((wanted.height ?? size.height) * size.width) / size.height
      const height = wanted.height ?? (width * size.height) / size.width
      const target = { width: Math.max(1, Math.round(width)), height: Math.max(1, Math.round(height)) }
      const { data, info } = await (await upright())
        .resize({ ...target, fit: 'fill' })
        .toColourspace('srgb')
        .raw()
        .toBuffer({ resolveWithObject: true })
      return createImage({ input: data, options: { raw: info }, size: target })
    },
    toPng: async () => encoded((await upright()).png()),
    toJpeg: async quality => encoded((await upright()).flatten({ background: '#ffffff' }).jpeg({ quality })),
  }
}

const emptyImage: ShellImage = {
  isEmpty: () => true,
  size: () => ({ width: 0, height: 0 }),
  resize: async () => emptyImage,
  toPng: async () => NOTHING,
  toJpeg: async () => NOTHING,
}

export function createImages(): ShellImages {
  return {
    async decode(bytes) {
      try {
        return createImage(await readPixels(bytes))
      } catch {
        return emptyImage
      }
    },
  }
}
