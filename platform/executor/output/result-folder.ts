import { writeFileSync } from 'node:fs'
import { basename, extname, join } from 'node:path'
import type { StagedOutput } from '../../../common/apps/executor-contract'
import { cutText } from '../../../common/cut-text'

/** At three bytes a letter this leaves room for date and number within the 255 bytes of a file name. */
const LONGEST_NAME = 60

export const safeName = (name: string): string =>
  cutText(name.replace(/[\\/:*?"<>|\u0000-\u001f]/g, '_').replace(/^[.\s]+/, ''), LONGEST_NAME).trim() || '未命名'

/** Where a run puts its result file, pictures and downloads. Nothing in it is overwritten. */
export class ResultFolder {
  /** Pictures and downloads. */
  readonly files: StagedOutput[] = []
  private readonly lastNumbers = new Map<string, number>()

  constructor(readonly path: string) {}

  /** Makes an empty file of this name, or with a number after it. */
  reserve(stem: string, extension: string): string {
    const name = stem + extension
    for (let number = (this.lastNumbers.get(name) ?? 0) + 1; ; number++) {
      const path = join(this.path, number === 1 ? name : `${stem}_${number}${extension}`)
      try {
        writeFileSync(path, '', { flag: 'wx' })
        this.lastNumbers.set(name, number)
        return path
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      }
    }
  }

  /** The name may come from a web site. */
  async add(name: string, description: string, write: (path: string) => Promise<void>): Promise<string> {
    const extension = /^\.\w{1,10}$/.test(extname(name)) ? extname(name) : ''
    const path = this.reserve(safeName(name.slice(0, name.length - extension.length)), extension)
    await write(path)
    this.files.push({ name: basename(path), path, description })
    return path
  }
}
