import { mkdirSync, writeFileSync } from 'node:fs'
import { readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { inMegabytes } from '../../common/limits'
import {
  inflateEntry,
  inflateEntryAsync,
  ZIP_DEFLATED,
  ZIP_STORED,
  type ZipEntryRecord,
  ZipError,
} from '../digital-humans/zip/zip-directory'
import { timeSlices } from '../store/time-slices'
import { invalidArchive, normalizeZipEntryName, readZipEntries, tooManyEntries, unsafeEntryName } from './zip-entries'
import { foldersOnTheWay, ZIP_MAX_SKILL_ENTRIES, ZIP_MAX_TEMPLATE_UNCOMPRESSED_BYTES } from './zip-format'

const ENCRYPTED_FLAG = 1
/** Smaller files are done sooner than another thread could be asked. */
const LARGE_FILE_BYTES = 1024 * 1024
/** Room for the two headers of an entry, each with the longest name. */
const HEADER_BYTES = 2_560
/** A file where a folder is needed, the other way round, or a path that this system can't hold. */
const NAME_FAULTS: readonly unknown[] = ['EEXIST', 'EISDIR', 'ENOTDIR', 'ENAMETOOLONG', 'EILSEQ', 'EINVAL']

const tooLarge = () => new Error(`zip 包解压后过大，超过 ${inMegabytes(ZIP_MAX_TEMPLATE_UNCOMPRESSED_BYTES)} 限制`)

/** How much may still be put on the disk. Archives that come together share one. */
export class UnpackAllowance {
  private entries = ZIP_MAX_SKILL_ENTRIES
  private bytes = ZIP_MAX_TEMPLATE_UNCOMPRESSED_BYTES

  takeEntry(): void {
    if (--this.entries < 0) throw tooManyEntries(ZIP_MAX_SKILL_ENTRIES)
  }

  takeBytes(count: number): void {
    this.bytes -= count
    if (this.bytes < 0) throw tooLarge()
  }
}

/**
 * Unpacks a stranger's archive into a new, empty folder. Only plain files and folders are ever made there, so a name
 * without ".." can't lead outside. After a failure the caller removes the folder. Files for which `staysPacked`
 * holds are checked like the others, but not written: their names are the answer.
 */
export async function extractZipArchive(
  archivePath: string,
  folder: string,
  maxEntries: number,
  allowance = new UnpackAllowance(),
  staysPacked?: (name: string) => boolean,
): Promise<string[]> {
  // Deflating makes random data a little longer.
  const largestArchive = ZIP_MAX_TEMPLATE_UNCOMPRESSED_BYTES * 1.01 + maxEntries * HEADER_BYTES
  if ((await stat(archivePath)).size > largestArchive) throw tooLarge()
  const archive = await readFile(archivePath)
  const folders = new Set<string>()
  const unwritten = new Set<string>()
  const pause = timeSlices()
  let packedBytes = 0
  for (const entry of readZipEntries(archive, maxEntries)) {
    await pause()
    if (entry.flags & ENCRYPTED_FLAG) throw new Error(`zip 包条目已加密，无法导入: ${entry.name}`)
    if (entry.method !== ZIP_STORED && entry.method !== ZIP_DEFLATED) {
      throw new Error(`zip 包使用了暂不支持的压缩方式: ${entry.name}`)
    }
    const name = normalizeZipEntryName(entry.name)
    if (name === undefined) continue
    allowance.takeBytes(entry.uncompressedSize)
    // Only entries that share their data can be longer than their archive.
    packedBytes += entry.compressedSize
    if (packedBytes > archive.length) throw invalidArchive('中央目录损坏')
    const content = name.endsWith('/') ? undefined : await readContent(archive, entry)
    try {
      for (const inner of foldersOnTheWay(name).filter(inner => !folders.has(inner))) {
        allowance.takeEntry()
        if (unwritten.has(inner)) throw unsafeEntryName(entry.name)
        mkdirSync(join(folder, inner), { recursive: true })
        folders.add(inner)
      }
      if (!content) continue
      allowance.takeEntry()
      if (folders.has(name)) throw unsafeEntryName(entry.name)
      if (staysPacked?.(name)) unwritten.add(name)
      else if (content.length < LARGE_FILE_BYTES) writeFileSync(join(folder, name), content)
      else await writeFile(join(folder, name), content)
    } catch (error) {
      throw NAME_FAULTS.includes((error as NodeJS.ErrnoException).code) ? unsafeEntryName(entry.name) : error
    }
  }
  return [...unwritten]
}

async function readContent(archive: Buffer, entry: ZipEntryRecord): Promise<Buffer> {
  const { name, compressedSize, uncompressedSize } = entry
  const inflate = Math.max(compressedSize, uncompressedSize) < LARGE_FILE_BYTES ? inflateEntry : inflateEntryAsync
  try {
    const content = await inflate(archive, entry, uncompressedSize)
    if (content?.length === uncompressedSize) return content
  } catch (error) {
    const fault = error instanceof ZipError ? error.fault : error instanceof RangeError ? 'local-header' : undefined
    if (fault === 'local-header') throw invalidArchive(`本地文件头损坏 ${name}`)
    if (fault !== 'too-large') throw invalidArchive(`压缩数据损坏 ${name}`)
  }
  throw new Error(`zip 包解压大小校验失败: ${name}`)
}
