import { readFileSync } from 'node:fs'

const HEADER_BYTES = 32
const FRAME_HEADER_BYTES = 24

/**
 * The newest content of pages, by their numbers, from the log beside a database. After a crash the last rows stand only
 * there, and SQLite takes in no log where the file has lost its end.
 */
export function pagesInLog(path: string, pageBytes: number): Map<number, Buffer> {
  const committed = new Map<number, Buffer>()
  const log = readLog(path)
  if (log.length < HEADER_BYTES || log.readUInt32BE(8) !== pageBytes) return committed
  // What is left of an earlier round of the log carries other marks.
  const marks = log.subarray(16, 24)
  let open: [number, Buffer][] = []
  const frameBytes = FRAME_HEADER_BYTES + pageBytes
  for (let at = HEADER_BYTES; at + frameBytes <= log.length; at += frameBytes) {
    if (!log.subarray(at + 8, at + 16).equals(marks)) break
    open.push([log.readUInt32BE(at), log.subarray(at + FRAME_HEADER_BYTES, at + frameBytes)])
    const endsTransaction = log.readUInt32BE(at + 4) > 0
    if (!endsTransaction) continue
    for (const [number, page] of open) committed.set(number, page)
    open = []
  }
  return committed
}

function readLog(path: string): Buffer {
  try {
    return readFileSync(path)
  } catch {
    return Buffer.alloc(0)
  }
}
