import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../common/is-record'

export interface NewFile {
  folder: string
  name: string
  /** With its dot. */
  extension: string
  data: string
  /** The file's rights. */
  mode?: number
}

/** Calls of one turn run in parallel and choose the same names: a name that is taken gets "-2", "-3" and so on. */
export async function writeNewFile({ folder, name, extension, data, mode }: NewFile): Promise<string> {
  for (let number = 1; ; number++) {
    const path = join(folder, `${name}${number === 1 ? '' : `-${number}`}${extension}`)
    try {
      await writeFile(path, data, { flag: 'wx', mode })
      return path
    } catch (error) {
      if (!isRecord(error) || error.code !== 'EEXIST') throw error
    }
  }
}
