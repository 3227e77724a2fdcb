import { readFile, stat } from 'node:fs/promises'
import { inMegabytes } from '../../common/limits'
import { chineseOrder } from '../digital-humans/skill-assets'
import { type ListedFile, toRelativeFileList } from './folders'
import { assertSafeRelativePath } from './naming'
import {
  foldersOnTheWay,
  ZIP_MAX_SKILL_ENTRIES,
  ZIP_MAX_TEMPLATE_ENTRIES,
  ZIP_MAX_TEMPLATE_UNCOMPRESSED_BYTES,
} from './zip-format'
import { createStoredZipBuffer, tooManyFiles, type ZipFile } from './zip-writer'

/** The files of a package in the making. It refuses, as early as it can, what no import would take. */
export class ExportFiles {
  private readonly files = new Map<string, Uint8Array>()
  private bytes = 0
  /** Of all skills together, as an import counts them. */
  private skillEntries = 0

  add(path: string, content: string | Uint8Array): void {
    const name = assertSafeRelativePath(path)
    if (this.files.has(name)) throw new Error(`导出模板包含重复文件: ${name}`)
    if (this.files.size === ZIP_MAX_TEMPLATE_ENTRIES) throw tooManyFiles(ZIP_MAX_TEMPLATE_ENTRIES)
    const bytes = typeof content === 'string' ? Buffer.from(content) : content
    this.bytes += bytes.length
    assertFits(this.bytes)
    this.files.set(name, bytes)
  }

  addJson(path: string, value: unknown): void {
    this.add(path, `${JSON.stringify(value, null, 2)}\n`)
  }

  /** Answers their paths below the folder. */
  async addListed(
    folder: string,
    listed: readonly ListedFile[],
    read = ({ sourcePath }: ListedFile): Promise<Uint8Array> => readFile(sourcePath),
  ): Promise<string[]> {
    await this.assertRoomFor(listed)
    for (const file of listed) this.add(`${folder}/${file.relativePath}`, await read(file))
    return listed.map(({ relativePath }) => relativePath)
  }

  /** As an archive of its own, so that its files don't count among those of the package. */
  async addSkill(slug: string, folder: string): Promise<void> {
    const listed = await toRelativeFileList(folder)
    this.skillEntries += listed.length + new Set(listed.flatMap(file => foldersOnTheWay(file.relativePath))).size
    if (this.skillEntries > ZIP_MAX_SKILL_ENTRIES) throw tooManyFiles(ZIP_MAX_SKILL_ENTRIES)
    await this.assertRoomFor(listed)
    const files: ZipFile[] = []
    for (const file of listed) files.push({ name: file.relativePath, content: await readFile(file.sourcePath) })
    this.add(`resources/skills/${slug}.zip`, await createStoredZipBuffer(files, ZIP_MAX_SKILL_ENTRIES))
  }

  async pack(): Promise<Buffer> {
    const files = [...this.files].map(([name, content]) => ({ name, content }))
    const archive = await createStoredZipBuffer(files.sort((a, b) => chineseOrder.compare(a.name, b.name)))
    // A download from the store counts the headers too.
    assertFits(archive.length)
    return archive
  }

  private async assertRoomFor(listed: readonly ListedFile[]): Promise<void> {
    let bytes = this.bytes
    for (const { sourcePath } of listed) {
      bytes += (await stat(sourcePath)).size
      assertFits(bytes)
    }
  }
}

function assertFits(bytes: number): void {
  if (bytes > ZIP_MAX_TEMPLATE_UNCOMPRESSED_BYTES)
    throw new Error(`导出模板过大，超过 ${inMegabytes(ZIP_MAX_TEMPLATE_UNCOMPRESSED_BYTES)} 限制`)
}
