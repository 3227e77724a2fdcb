/*
 * Builds a complete zip archive in one buffer from named byte arrays. All sizes are added up
 * first, so the buffer is allocated once and filled from two positions: entries from the front,
 * their directory records from the point where the last entry will end. Both positions move on
 * with each file and must agree with the sums, since the end record is written where the directory
 * stops.
 */
import { crc32 } from 'node:zlib'
import {
  ZIP_CENTRAL_DIRECTORY_SIGNATURE,
  ZIP_END_SIGNATURE,
  ZIP_LOCAL_FILE_SIGNATURE,
} from '../digital-humans/zip/zip-directory'
import { timeSlices } from '../store/time-slices'
import { assertSafeRelativePath } from './naming'
import { ZIP_MAX_TEMPLATE_ENTRIES, ZIP_UTF8_FLAG } from './zip-format'

export interface ZipFile {
  name: string
  content: Uint8Array
}

const LOCAL_HEADER_BYTES = 30
const CENTRAL_HEADER_BYTES = 46
const END_RECORD_BYTES = 22
const ZIP_VERSION = 20
const PIECE_BYTES = 1024 * 1024

export const tooManyFiles = (maxEntries: number): Error => new Error(`导出文件过多，最多支持 ${maxEntries} 个文件`)

/** An archive of the files in their order: uncompressed and without times, so equal files give equal bytes. */
export async function createStoredZipBuffer(
  files: readonly ZipFile[],
  maxEntries = ZIP_MAX_TEMPLATE_ENTRIES,
): Promise<Buffer> {
  if (files.length > maxEntries) throw tooManyFiles(maxEntries)
  // Names become bytes here, so every later `name.length` counts UTF-8 bytes, as the format wants,
  // and not characters.
  const entries = files.map(({ name, content }) => ({ name: Buffer.from(assertSafeRelativePath(name)), content }))
  const localBytes = entries.reduce(
    (sum, { name, content }) => sum + LOCAL_HEADER_BYTES + name.length + content.length,
    0,
  )
  // A file "a.txt" of 3 bytes takes 30 + 5 + 3 = 38 bytes in front and 46 + 5 = 51 in the
  // directory; with the end record the archive has 111.
  const directoryBytes = entries.reduce((sum, { name }) => sum + CENTRAL_HEADER_BYTES + name.length, 0)
  // The zeros of `alloc` count: compression method, time, date and extra length are never written,
  // and zero as the method means stored.
  const archive = Buffer.alloc(localBytes + directoryBytes + END_RECORD_BYTES)
  const pause = timeSlices()
  let local = 0
  let central = localBytes
  for (const { name, content } of entries) {
    const contentStart = local + LOCAL_HEADER_BYTES + name.length
    let checksum = 0
    for (let at = 0; at < content.length; at += PIECE_BYTES) {
      const piece = content.subarray(at, at + PIECE_BYTES)
      // The checksum so far goes back in, so the pieces give the same value as the whole. An empty
      // file skips the loop and keeps 0, which is right for no bytes.
      checksum = crc32(piece, checksum)
      archive.set(piece, contentStart + at)
      await pause()
    }
    archive.writeUInt32LE(ZIP_LOCAL_FILE_SIGNATURE, local)
    archive.writeUInt16LE(ZIP_VERSION, local + 4)
    archive.writeUInt16LE(ZIP_UTF8_FLAG, local + 6)
    archive.writeUInt32LE(checksum, local + 14)
    archive.writeUInt32LE(content.length, local + 18)
    archive.writeUInt32LE(content.length, local + 22)
    archive.writeUInt16LE(name.length, local + 26)
    archive.set(name, local + LOCAL_HEADER_BYTES)

    // This has to follow the local header, of which 26 bytes are copied from offset 4 to offset 6
    // of this record.
    archive.writeUInt32LE(ZIP_CENTRAL_DIRECTORY_SIGNATURE, central)
    archive.writeUInt16LE(ZIP_VERSION, central + 4)
    // The directory repeats the fields of the local header.
    archive.copy(archive, central + 6, local + 4, local + LOCAL_HEADER_BYTES)
    archive.writeUInt32LE(local, central + 42)
    archive.set(name, central + CENTRAL_HEADER_BYTES)

    local = contentStart + content.length
    central += CENTRAL_HEADER_BYTES + name.length
  }
  // After the last file, `central` stands at `localBytes + directoryBytes`, just where the room
  // for the end record begins.
  archive.writeUInt32LE(ZIP_END_SIGNATURE, central)
  archive.writeUInt16LE(entries.length, central + 8)
  archive.writeUInt16LE(entries.length, central + 10)
  archive.writeUInt32LE(directoryBytes, central + 12)
  archive.writeUInt32LE(localBytes, central + 16)
  return archive
}
