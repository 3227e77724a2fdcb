import { createHash } from 'node:crypto'
import { promisify } from 'node:util'
import { crc32, deflate } from 'node:zlib'
import { imageDimensions } from './image-input'
import { type ImageProvider, pngImage } from './image-provider'

const PNG_SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10])

/** Draws coloured placeholders, so that everything around image generation works offline. */
export const createMockImageGenerationProvider = (): ImageProvider => ({
  async generate(input) {
    const { width, height } = imageDimensions(input.size)
    const images = []
    for (let index = 0; index < input.count; index++) {
      const data = await createMockPng(input.prompt, width, height, index)
      images.push(pngImage(data, input, { provider: 'mock', model: 'mock-image-generator' }))
    }
    return { images }
  },
})

/** The colours come from the prompt: the same prompt and index always give the same bytes. */
async function createMockPng(prompt: string, width: number, height: number, index: number): Promise<Buffer> {
  const [red = 0, green = 0, blue = 0] = createHash('sha256').update(`${prompt}:${index}`).digest()
  const rowLength = 1 + width * 4
  // The first byte of a row names its filter; 0 is none.
  const pixels = Buffer.alloc(rowLength * height)
  for (let y = 0; y < height; y++) {
    const rowGreen = green + Math.floor((y / Math.max(height - 1, 1)) * 54)
    for (let x = 0; x < width; x++) {
      const offset = y * rowLength + 1 + x * 4
      pixels[offset] = red + Math.floor((x / Math.max(width - 1, 1)) * 54)
      pixels[offset + 1] = rowGreen
      pixels[offset + 2] = blue + Math.floor(((x + y) / Math.max(width + height - 2, 1)) * 42)
      pixels[offset + 3] = 255
    }
  }
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  // 8 bits for each of red, green, blue and alpha.
  header.set([8, 6], 8)
  const compressed = await promisify(deflate)(pixels, { level: 9 })
  return Buffer.concat([
    PNG_SIGNATURE,
    pngChunk('IHDR', header),
    pngChunk('IDAT', compressed),
    pngChunk('IEND', Buffer.alloc(0)),
  ])
}

function pngChunk(type: string, data: Buffer): Buffer {
  const content = Buffer.concat([Buffer.from(type, 'ascii'), data])
  const [length, checksum] = [Buffer.alloc(4), Buffer.alloc(4)]
  length.writeUInt32BE(data.length)
  checksum.writeUInt32BE(crc32(content))
  return Buffer.concat([length, content, checksum])
}
