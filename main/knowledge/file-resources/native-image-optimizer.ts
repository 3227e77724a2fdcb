import { type ImageSize, LONGEST_SIDE_AMONG_MANY } from '../../../common/image-size'
import { readJudgedFile } from '../../store/path-containment'

const LONGEST_EDGES = [LONGEST_SIDE_AMONG_MANY, 1600, 1200, 800]
const QUALITIES = [85, 75, 65]

/** Gives no size and no bytes for what it can't decode. */
interface ImageProcessor {
  getMetadata(bytes: Uint8Array): Promise<ImageSize | null>
  process(
    bytes: Uint8Array,
    options: { resize: ImageSize; fit: 'inside'; format: 'jpeg'; quality: number },
  ): Promise<Uint8Array>
}

/** Makes a JPEG that the model takes out of a picture that it doesn't. */
export class FileResourceNativeImageOptimizer {
  constructor(private readonly images: ImageProcessor) {}

  /** Whether the bytes are a picture at all, and one that the API also takes later on, among many. */
  async hasAcceptedSize(bytes: Uint8Array): Promise<boolean> {
    const size = await this.images.getMetadata(bytes)
    return size !== null && Math.max(size.width, size.height) <= LONGEST_SIDE_AMONG_MANY
  }

  /** The best version within the limit, or nothing. */
  async optimize(request: { absolutePath: string; maxBytes: number }): Promise<Uint8Array | undefined> {
    const original = await readJudgedFile(request.absolutePath)
    const size = await this.images.getMetadata(original)
    if (!size || size.width <= 0 || size.height <= 0) return undefined
    const scales = new Set(LONGEST_EDGES.map(edge => Math.min(1, edge / Math.max(size.width, size.height))))
    for (const scale of scales) {
      const scaled = (length: number) => Math.max(1, Math.round(length * scale))
      const resize = { width: scaled(size.width), height: scaled(size.height) }
      for (const quality of QUALITIES) {
        const bytes = await this.images.process(original, { resize, fit: 'inside', format: 'jpeg', quality })
        if (bytes.length <= request.maxBytes) return bytes
      }
    }
    return undefined
  }
}
