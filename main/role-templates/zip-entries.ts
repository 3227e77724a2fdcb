import { isUtf8 } from 'node:buffer'
import { readZipEndRecord, walkZipDirectory, type ZipEntryRecord, ZipError } from '../digital-humans/zip/zip-directory'
import { ZIP_UTF8_FLAG } from './zip-format'

const ZIP64_COUNT = 0xffff
const ZIP64_SIZE = 0xffffffff
const MAX_NAME_BYTES = 1_024
const MAX_SEGMENT_BYTES = 255
const ODD_ON_WINDOWS = /[:<>"|?*\p{Cc}]|[. ]$|^(?:con|prn|aux|nul|conin\$|conout\$|(?:com|lpt)[0-9¹²³]) *(?:\.|$)/iu

export const invalidArchive = (fault: string): Error => new Error(`zip 包格式无效：${fault}`)
export const tooManyEntries = (maxEntries: number): Error => new Error(`zip 包条目过多，最多支持 ${maxEntries} 个文件`)
export const unsafeEntryName = (name: string): Error => new Error(`zip 包包含不安全路径: ${name}`)

/** What the directory of an archive lists, with the names as their author saw them. */
export function readZipEntries(archive: Buffer, maxEntries: number): ZipEntryRecord[] {
  try {
    const end = readZipEndRecord(archive)
    if (end.diskNumber !== 0 || end.directoryDisk !== 0) throw invalidArchive('不支持分卷 zip')
    if (end.entryCount === ZIP64_COUNT || end.directoryOffset === ZIP64_SIZE) throw noZip64()
    if (end.entryCount > maxEntries) throw tooManyEntries(maxEntries)
    const entries = [...walkZipDirectory(archive, end)]
    if (entries.some(isZip64)) throw noZip64()
    return decodeNames(entries)
  } catch (error) {
    if (!(error instanceof ZipError || error instanceof RangeError)) throw error
    throw invalidArchive(error instanceof ZipError && error.fault === 'end-record' ? '未找到中央目录' : '中央目录损坏')
  }
}

const noZip64 = () => invalidArchive('暂不支持 Zip64 模板包')

const isZip64 = ({ compressedSize, uncompressedSize, localHeaderOffset }: ZipEntryRecord): boolean =>
  [compressedSize, uncompressedSize, localHeaderOffset].includes(ZIP64_SIZE)

/**
 * Chinese Windows writes names in GBK. A missing flag doesn't tell, since `zip` writes UTF-8 without it, and neither
 * does one name, since some GBK names are valid UTF-8 by chance: all names without the flag are judged together.
 */
function decodeNames(entries: ZipEntryRecord[]): ZipEntryRecord[] {
  const isUnflagged = ({ flags }: ZipEntryRecord) => (flags & ZIP_UTF8_FLAG) === 0
  if (entries.filter(isUnflagged).every(({ nameBytes }) => isUtf8(nameBytes))) return entries
  const decoder = new TextDecoder('gb18030')
  return entries.map(entry => (isUnflagged(entry) ? { ...entry, name: decoder.decode(entry.nameBytes) } : entry))
}

/** A name that stays below the folder, with a final slash for a folder. Nothing for what macOS adds to archives. */
export function normalizeZipEntryName(rawName: string, platform = process.platform): string | undefined {
  const path = rawName.replaceAll('\\', '/')
  const segments = path.split('/').filter(Boolean)
  const isOdd = (segment: string) =>
    segment === '.' ||
    segment === '..' ||
    segment.includes('\0') ||
    Buffer.byteLength(segment) > MAX_SEGMENT_BYTES ||
    (platform === 'win32' && ODD_ON_WINDOWS.test(segment))
  if (/^(?:$|\/|[A-Za-z]:)/.test(path) || Buffer.byteLength(path) > MAX_NAME_BYTES || segments.some(isOdd)) {
    throw unsafeEntryName(rawName)
  }
  if (segments[0] === '__MACOSX' || segments.at(-1) === '.DS_Store') return undefined
  return segments.join('/') + (path.endsWith('/') ? '/' : '')
}
