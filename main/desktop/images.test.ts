/*
 * Checks with real pictures how images are made smaller for the model and how icons become data
 * URLs. Each test works in its own temporary folder, which is removed afterwards, and with the
 * native processor. Expected sizes are worked out by hand or produced by that same processor, so
 * the comparisons can be exact.
 */
import { mkdtemp, readdir, readFile, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { createInMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import {
  encodeIconToDataUrlAsync,
  nativeImageProcessor,
  resizeIconBuffer,
  resizeImageForAPI,
  setImageProcessor,
} from './images'

let folder: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'korvane-images-'))
  installDesktopShell(createInMemoryShell({ userData: folder }))
  // The processor is set for the whole module, so each test starts by setting it again.
  setImageProcessor(nativeImageProcessor)
})
afterEach(() => rm(folder, { recursive: true, force: true }))

const plain = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: '#3366cc' } })
    .png()
    .toBuffer()

/** Noise hardly shrinks, so its size tells which attempt came through. */
const noise = (width: number, height: number) =>
  sharp({
    create: { width, height, channels: 3, background: '#000', noise: { type: 'gaussian', mean: 128, sigma: 60 } },
  })
    .png()
    .toBuffer()

describe('images for the model', () => {
  // The longer side is brought down to 1568: 1568 / 4000 = 0.392, and 3000 x 0.392 = 1176. A
  // picture within the limit keeps its size. In the last case the height would come to 0.392, but
  // it is held at 1 pixel.
  it.each([
    [4000, 3000, 1568, 1176],
    [1000, 800, 1000, 800],
    [4000, 1, 1568, 1],
  ])('turns %i x %i into %i x %i', async (width, height, targetWidth, targetHeight) => {
    const image = await resizeImageForAPI(await plain(width, height))
    expect(image).toMatchObject({ width: targetWidth, height: targetHeight, format: 'png' })
    // Reads the size from the bytes themselves, so the reported numbers can't differ from the
    // picture.
    expect(await nativeImageProcessor.getMetadata(image?.buffer ?? new Uint8Array())).toEqual({
      width: targetWidth,
      height: targetHeight,
    })
  })

  it('goes over to JPEG when the limit asks for it, and gives up on what stays too large', async () => {
    const picture = await noise(300, 300)
    // The two JPEG attempts, made in advance. Their lengths are the exact limits at which the
    // result has to change.
    const high = await nativeImageProcessor.process(picture, { format: 'jpeg', quality: 90 })
    const low = await nativeImageProcessor.process(picture, { format: 'jpeg', quality: 75 })
    const sizeWithin = async (maxSizeBytes: number) =>
      (await resizeImageForAPI(picture, { maxSizeBytes }))?.buffer.length
    expect(await sizeWithin(high.length)).toBe(high.length)
    // One byte too few for quality 90 leads to quality 75; one byte too few for that gives null,
    // which the optional chaining turns into undefined.
    expect(await sizeWithin(high.length - 1)).toBe(low.length)
    expect(await sizeWithin(low.length - 1)).toBeUndefined()
    expect(await resizeImageForAPI(Buffer.from('no image'))).toBeNull()
  })
})

describe('icons', () => {
  const encode = (name: string) => encodeIconToDataUrlAsync(join(folder, name), { resize: resizeIconBuffer })

  it('keeps a small copy beside the icon until the icon changes', async () => {
    const icon = join(folder, 'logo.png')
    await writeFile(icon, await plain(64, 32))
    const first = await encode('logo.png')
    const thumbnail = await readFile(join(folder, 'logo.thumb.png'))
    expect(first).toBe(`data:image/png;base64,${thumbnail.toString('base64')}`)
    // The longer side comes down to 32, so 64 x 32 becomes 32 x 16.
    expect(await nativeImageProcessor.getMetadata(thumbnail)).toEqual({ width: 32, height: 16 })

    // Other bytes in the copy reveal whether it is read or made anew. While the icon is unchanged,
    // they come back as they are.
    await writeFile(join(folder, 'logo.thumb.png'), 'kept')
    expect(await encode('logo.png')).toBe(`data:image/png;base64,${Buffer.from('kept').toString('base64')}`)
    // A minute ahead makes the icon surely newer than its copy, which then has to be rebuilt.
    const later = new Date(Date.now() + 60_000)
    await utimes(icon, later, later)
    expect(await encode('logo.png')).toBe(first)
  })

  it('stores no empty picture for an icon that cannot be decoded', async () => {
    await writeFile(join(folder, 'broken.png'), 'broken')
    // The original bytes are sent instead, and no thumbnail file is left in the folder.
    expect(await encode('broken.png')).toBe(`data:image/png;base64,${Buffer.from('broken').toString('base64')}`)
    expect(await readdir(folder)).toEqual(['broken.png'])
  })

  it('inlines small vector icons only', async () => {
    // The files hold only spaces, so the outcome depends on the extension, in either case, and on
    // the size: 10,000 bytes are inlined, 60,000 are not.
    await writeFile(join(folder, 'small.SVG'), Buffer.alloc(10_000, ' '))
    await writeFile(join(folder, 'large.svg'), Buffer.alloc(60_000, ' '))
    await writeFile(join(folder, 'old.bmp'), 'x')
    expect(await encode('small.SVG')).toMatch(/^data:image\/svg\+xml;base64,/)
    for (const name of ['large.svg', 'old.bmp', 'absent.png']) expect(await encode(name)).toBeUndefined()
    // A data URL comes back unchanged, while an emoji is no file and gives undefined.
    expect(await encodeIconToDataUrlAsync('data:x')).toBe('data:x')
    expect(await encodeIconToDataUrlAsync('\u{1F680}')).toBeUndefined()
  })
})
