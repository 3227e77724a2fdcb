import { openJudgedFile } from '../../store/path-containment'

/** The first bytes of a file, whose real path has been judged; fewer only when it is shorter. */
export const readBoundedFileSample = (realPath: string, byteCount: number): Promise<Buffer> =>
  openJudgedFile(realPath, async file => {
    const sample = Buffer.alloc(byteCount)
    let length = 0
    while (length < byteCount) {
      const { bytesRead } = await file.read(sample, length, byteCount - length, length)
      if (bytesRead === 0) break
      length += bytesRead
    }
    return sample.subarray(0, length)
  })
