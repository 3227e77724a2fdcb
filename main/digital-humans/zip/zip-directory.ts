// Not by fflate: it compares no checksums, and gives damaged contents out as sound.
import { setImmediate as nextTurn } from 'node:timers/promises'
import { promisify } from 'node:util'
import { constants, crc32, inflateRaw, inflateRawSync, type ZlibOptions } from 'node:zlib'

export const ZIP_LOCAL_FILE_SIGNATURE = 0x04034b50
export const ZIP_CENTRAL_DIRECTORY_SIGNATURE = 0x02014b50
export const ZIP_END_SIGNATURE = 0x06054b50
export const ZIP_STORED = 0
export const ZIP_DEFLATED = 8

const END_RECORD_BYTES = 22
const LONGEST_COMMENT_BYTES = 0xffff
const LARGEST_CHUNK_BYTES = 1024 * 1024
/** About 10 ms of work. */
const CHECKED_AT_ONCE_BYTES = 16 * 1024 * 1024

/** What the end of an archive claims. */
export interface ZipEndRecord {
  diskNumber: number
  directoryDisk: number
  entryCount: number
  directoryOffset: number
}

/** What the directory claims about one entry. The name is as written: it may lead anywhere. */
export interface ZipEntryRecord {
  name: string
  /** For names that are not UTF-8. */
  nameBytes: Buffer
  flags: number
  method: number
  /** The CRC-32 of the content. */
  checksum: number
  compressedSize: number
  uncompressedSize: number
  localHeaderOffset: number
}

export type ZipFault = 'end-record' | 'central-directory' | 'local-header' | 'too-large' | 'damaged'

/** Callers say the fault in their own words. Fields beyond the end and damaged data fail with Node's errors. */
export class ZipError extends Error {
  override readonly name = 'ZipError'

  constructor(readonly fault: ZipFault) {
    super(`Unreadable zip archive: ${fault}`)
  }
}

export function readZipEndRecord(archive: Buffer): ZipEndRecord {
  const last = archive.length - END_RECORD_BYTES
  for (let at = last; at >= Math.max(0, last - LONGEST_COMMENT_BYTES); at--) {
    if (archive.readUInt32LE(at) !== ZIP_END_SIGNATURE) continue
    return {
      diskNumber: archive.readUInt16LE(at + 4),
      directoryDisk: archive.readUInt16LE(at + 6),
      entryCount: archive.readUInt16LE(at + 10),
      directoryOffset: archive.readUInt32LE(at + 16),
    }
  }
  throw new ZipError('end-record')
}

/** The entries in the order of the directory. Nothing is unpacked. */
export function* walkZipDirectory(archive: Buffer, end = readZipEndRecord(archive)): Generator<ZipEntryRecord> {
  let at = end.directoryOffset
  for (let index = 0; index < end.entryCount; index++) {
    if (archive.readUInt32LE(at) !== ZIP_CENTRAL_DIRECTORY_SIGNATURE) throw new ZipError('central-directory')
    const nameEnd = at + 46 + archive.readUInt16LE(at + 28)
    yield {
      name: archive.toString('utf8', at + 46, nameEnd),
      nameBytes: archive.subarray(at + 46, nameEnd),
      flags: archive.readUInt16LE(at + 8),
      method: archive.readUInt16LE(at + 10),
      checksum: archive.readUInt32LE(at + 16),
      compressedSize: archive.readUInt32LE(at + 20),
      uncompressedSize: archive.readUInt32LE(at + 24),
      localHeaderOffset: archive.readUInt32LE(at + 42),
    }
    at = nameEnd + archive.readUInt16LE(at + 30) + archive.readUInt16LE(at + 32)
  }
}

/**
 * An entry's content, of which never more than `maxBytes` is unpacked. Nothing for an unknown method. A damaged text
 * may unpack without a fault, so the checksum has the last word.
 */
export function inflateEntry(archive: Buffer, entry: ZipEntryRecord, maxBytes = Infinity): Buffer | undefined {
  const data = packedData(archive, entry)
  if (entry.method !== ZIP_STORED && entry.method !== ZIP_DEFLATED) return undefined
  const content = entry.method === ZIP_STORED ? data : inflate(data, inflateOptions(entry, maxBytes))
  if (content.length > maxBytes) throw new ZipError('too-large')
  if (crc32(content) !== entry.checksum) throw new ZipError('damaged')
  return content
}

/** The same beside the event loop, for entries that take long. */
export async function inflateEntryAsync(
  archive: Buffer,
  entry: ZipEntryRecord,
  maxBytes: number,
): Promise<Buffer | undefined> {
  if (entry.method !== ZIP_DEFLATED) return inflateEntry(archive, entry, maxBytes)
  const options = inflateOptions(entry, maxBytes)
  const content = await promisify(inflateRaw)(packedData(archive, entry), options).catch(throwInflateError)
  let checksum = 0
  for (let at = 0; at < content.length; at += CHECKED_AT_ONCE_BYTES) {
    checksum = crc32(content.subarray(at, at + CHECKED_AT_ONCE_BYTES), checksum)
    await nextTurn()
  }
  if (checksum !== entry.checksum) throw new ZipError('damaged')
  return content
}

function packedData(archive: Buffer, { localHeaderOffset: at, compressedSize }: ZipEntryRecord): Buffer {
  if (archive.readUInt32LE(at) !== ZIP_LOCAL_FILE_SIGNATURE) throw new ZipError('local-header')
  const start = at + 30 + archive.readUInt16LE(at + 26) + archive.readUInt16LE(at + 28)
  return archive.subarray(start, start + compressedSize)
}

function inflate(data: Buffer, options: ZlibOptions): Buffer {
  try {
    return inflateRawSync(data, options)
  } catch (error) {
    throwInflateError(error)
  }
}

const inflateOptions = ({ uncompressedSize }: ZipEntryRecord, maxBytes: number): ZlibOptions => ({
  // What fits into one chunk is not copied again.
  chunkSize: Math.min(Math.max(uncompressedSize + 1, constants.Z_DEFAULT_CHUNK), LARGEST_CHUNK_BYTES),
  // Node takes no limit of zero.
  ...(Number.isFinite(maxBytes) && { maxOutputLength: Math.max(1, maxBytes) }),
})

function throwInflateError(error: unknown): never {
  throw (error as NodeJS.ErrnoException).code === 'ERR_BUFFER_TOO_LARGE' ? new ZipError('too-large') : error
}
