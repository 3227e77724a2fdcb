/*
 * Checks decoding, resizing and encoding on pictures that are made on the spot with sharp, so no
 * sample files are needed. Results are read back with sharp itself, so both the reported size and
 * the encoded bytes are tested. Bytes that can't be used must give an empty image, not an error.
 */
import sharp from 'sharp'
import { describe, expect, it } from 'vitest'
import { createImages } from './images'

const images = createImages()
const picture = (width = 40, height = 20) =>
  sharp({ create: { width, height, channels: 4, background: { r: 200, g: 0, b: 0, alpha: 0.5 } } })

/** An icon file around PNG pictures, as Windows writes it. */
function icon(pictures: readonly { size: number; png: Buffer }[]): Buffer {
  // Picture data starts after the 6-byte header and one 16-byte entry per picture: at byte 38 for
  // two pictures.
  let offset = 6 + 16 * pictures.length
  const header = Buffer.from([0, 0, 1, 0, pictures.length, 0])
  const entries = pictures.map(({ size, png }) => {
    const entry = Buffer.alloc(16)
    entry.set([size, size, 0, 0, 1, 0, 32, 0])
    entry.writeUInt32LE(png.length, 8)
    entry.writeUInt32LE(offset, 12)
    // The sum runs along with the entries, so the data below must be joined in the same order.
    offset += png.length
    return entry
  })
  return Buffer.concat([header, ...entries, ...pictures.map(({ png }) => png)])
}

describe('images', () => {
  it.each(['png', 'jpeg', 'gif', 'webp'] as const)('decodes, resizes and encodes %s', async format => {
    const image = await images.decode(await picture().toFormat(format).toBuffer())
    expect(image.size()).toEqual({ width: 40, height: 20 })
    // The missing side follows the proportions: 10 * 20 / 40 = 5.
    const small = await image.resize({ width: 10 })
    expect(small.size()).toEqual({ width: 10, height: 5 })
    expect(await sharp(await small.toPng()).metadata()).toMatchObject({ format: 'png', width: 10, height: 5 })
    expect(await sharp(await small.toJpeg(80)).metadata()).toMatchObject({ format: 'jpeg', width: 10, height: 5 })
  })

  it('takes the largest picture of an icon', async () => {
    // The small picture stands first, so taking the first instead of the largest would fail.
    const [small, large] = await Promise.all(
      [16, 48].map(async size => ({ size, png: await picture(size, size).png().toBuffer() })),
    )
    if (!small || !large) throw new Error('unreachable')
    expect((await images.decode(icon([small, large]))).size()).toEqual({ width: 48, height: 48 })
  })

  it('turns a photo upright', async () => {
    // Orientation 6 asks for a quarter turn, so the stored 40 x 20 is seen as 20 x 40. The resized
    // copy must not be turned a second time: height 20 gives width 10.
    const lying = await picture().jpeg().withMetadata({ orientation: 6 }).toBuffer()
    const image = await images.decode(lying)
    expect(image.size()).toEqual({ width: 20, height: 40 })
    expect((await sharp(await image.toPng()).metadata()).height).toBe(40)
    expect(await sharp(await (await image.resize({ height: 20 })).toPng()).metadata()).toMatchObject({
      width: 10,
      height: 20,
    })
  })

  it('gives an empty image for bytes that are no whole picture', async () => {
    // Noise hardly compresses, so half of the file has a good header but lacks many rows of
    // pixels. Reading the header alone would let it pass.
    const noise = await sharp({
      create: {
        width: 200,
        height: 200,
        channels: 3,
        background: 'white',
        noise: { type: 'gaussian', mean: 128, sigma: 60 },
      },
    })
      .png()
      .toBuffer()
    const cases = [
      Buffer.alloc(0),
      Buffer.from('text'),
      noise.subarray(0, noise.length / 2),
      Buffer.from([0, 0, 1, 0, 9, 9]),
    ]
    // A whole picture, but of a format that is not accepted.
    const svg = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>')
    for (const bytes of [...cases, svg]) {
      const image = await images.decode(bytes)
      expect(image.isEmpty()).toBe(true)
      expect(await image.toPng()).toHaveLength(0)
    }
  })
})
