import { open } from 'node:fs/promises'

/** The first bytes of a file; fewer only when it is shorter. */
export async function readBoundedFileSample(path: string, byteCount: number): Promise<Buffer> {
  const file = await open(path)
  try {
    const sample = Buffer.alloc(byteCount)
    let length = 0
    while (length < byteCount) {
      const { bytesRead } = await file.read(sample, length, byteCount - length, length)
      if (bytesRead === 0) break
      length += bytesRead
    }
    return sample.subarray(0, length)
  } finally {
    await file.close()
  }
}
