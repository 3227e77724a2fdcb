import { createHash } from 'node:crypto'
import { closeSync, existsSync, fsyncSync, openSync, readSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { chmod, type FileHandle, open, stat } from 'node:fs/promises'
import { sha256 } from '../../../platform/sha256'

const CHUNK_BYTES = 1024 * 1024

export interface ContentDigest {
  size: number
  /** 64 lower-case hexadecimal digits. */
  sha256: string
}

export function digestOf(data: Uint8Array): ContentDigest {
  return { size: data.length, sha256: sha256(data) }
}

/** Reads in chunks: recovery may meet files larger than the memory. */
export function digestOfFile(path: string): ContentDigest {
  const hash = createHash('sha256')
  const chunk = Buffer.allocUnsafe(CHUNK_BYTES)
  const file = openSync(path, 'r')
  try {
    let size = 0
    for (let count = readSync(file, chunk); count > 0; count = readSync(file, chunk)) {
      hash.update(chunk.subarray(0, count))
      size += count
    }
    return { size, sha256: hash.digest('hex') }
  } finally {
    closeSync(file)
  }
}

/** The same without holding up the event loop. */
export async function streamDigestOfFile(path: string): Promise<ContentDigest> {
  const file = await open(path, 'r')
  try {
    return await readThrough(file, (await file.stat()).size)
  } finally {
    await file.close()
  }
}

/** Each chunk may be passed on, and holds its bytes until that is done. */
async function readThrough(
  file: FileHandle,
  expectedSize: number,
  passOn?: (chunk: Uint8Array) => Promise<void>,
): Promise<ContentDigest> {
  const hash = createHash('sha256')
  // Thousands of small files would otherwise cost a large buffer each.
  const buffer = Buffer.allocUnsafe(Math.min(CHUNK_BYTES, expectedSize + 1))
  let size = 0
  for (;;) {
    const { bytesRead } = await file.read(buffer)
    const chunk = buffer.subarray(0, bytesRead)
    hash.update(chunk)
    size += bytesRead
    if (bytesRead > 0) await passOn?.(chunk)
    // The buffer has room for more than the file had, which saves the small ones a second reading.
    const isEnd = bytesRead === 0 || (bytesRead < buffer.length && size >= expectedSize)
    if (isEnd) return { size, sha256: hash.digest('hex') }
  }
}

/** Writes a file that does not exist yet and returns once it is on the disk. */
export function writeFileDurably(path: string, data: Uint8Array, mode?: number): void {
  const file = openSync(path, 'wx', mode)
  try {
    writeFileSync(file, data)
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
}

/** Copies into a file that does not exist yet, counting what really went through. A script can still be run. */
export async function copyFileDurably(
  sourcePath: string,
  destinationPath: string,
  mode?: number,
): Promise<ContentDigest> {
  const source = await open(sourcePath, 'r')
  try {
    const found = await source.stat()
    const isExecutable = (found.mode & 0o100) !== 0
    const destination = await open(destinationPath, 'wx', mode ?? (isExecutable ? 0o777 : undefined))
    try {
      const copied = await readThrough(source, found.size, chunk => destination.writeFile(chunk))
      await destination.sync()
      return copied
    } finally {
      await destination.close()
    }
  } finally {
    await source.close()
  }
}

/** For managed files that users open: saving into one would spoil it. Some disks know no such mark. */
export const makeReadOnly = (path: string): Promise<void> =>
  stat(path)
    .then(({ mode }) => chmod(path, 0o444 | (mode & 0o111)))
    .catch(() => {})

// A file grows under this name first. Only a complete one gets the pending name, so recovery can trust that.
export const partialPath = (pendingPath: string) => `${pendingPath}.part`

export function completePartialFile(pendingPath: string): void {
  if (existsSync(pendingPath)) throw new Error(`Temporary file already exists: ${pendingPath}`)
  renameSync(partialPath(pendingPath), pendingPath)
}

export function removeTemporaryFiles(pendingPath: string): void {
  for (const path of [partialPath(pendingPath), pendingPath]) {
    try {
      rmSync(path, { force: true })
    } catch {
      // What can't be removed fails the next write by name; whoever clears up has something better to say.
    }
  }
}

/** Puts a rename on the disk too. Not every system can flush a folder, and none needs it to be correct. */
export function flushFolder(path: string): void {
  try {
    const folder = openSync(path, 'r')
    try {
      fsyncSync(folder)
    } finally {
      closeSync(folder)
    }
  } catch {
    // The file itself is flushed; the rename reaches the disk with the system's next write-out.
  }
}
