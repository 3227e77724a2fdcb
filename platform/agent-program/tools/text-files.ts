import { isUtf8 } from 'node:buffer'
import { randomBytes } from 'node:crypto'
import { constants } from 'node:fs'
import { lstat, open, rename, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { inRealFolder, judgedPlaceOf, openJudgedFile, readJudgedFile } from '../judged-paths'
import { type DecodedText, decodeText, looksBinary } from '../text-decoding'
import { fileState, type KnownFiles } from './known-files'

const { O_NOFOLLOW, O_TRUNC, O_WRONLY } = constants
const LARGEST_EDITED_BYTES = 64 * 1024 * 1024

/** The names of files that are still being written. */
export const UNFINISHED_FILES = '.korvane-*.tmp'

export async function readStart(path: string): Promise<Buffer> {
  const file = await openJudgedFile(path)
  try {
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(8192), position: 0 })
    return buffer.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}

export interface EditableText {
  /** With "\n" at the end of lines, as the model writes them. */
  text: string
  /** That of the file when it was read. */
  state: string | undefined
  /** The bytes of another text in the form that the file had. */
  encode(text: string): Buffer
}

/** A text file that is going to be changed. */
export async function readEditableText(path: string): Promise<EditableText> {
  const { size } = await stat(path)
  if (size > LARGEST_EDITED_BYTES) {
    throw new Error(`${path} is too large to edit (${Math.round(size / 1024 / 1024)} MB). Change it with a command.`)
  }
  const state = fileState(judgedPlaceOf(path))
  const bytes = await readJudgedFile(path)
  if (looksBinary(bytes.subarray(0, 8192))) throw new Error(`${path} is a binary file and cannot be edited as text.`)
  const decoded = decodeText(bytes)
  if (decoded.encoding !== 'utf-16le' && (decoded.encoding !== 'utf-8' || !isUtf8(bytes))) {
    throw new Error(
      `${path} is not written in UTF-8, and editing would damage it. ` +
        'Convert it first (iconv), or change it with a script that keeps its encoding.',
    )
  }
  const lineEnds = decoded.text.match(/\r?\n/g) ?? []
  const isWindowsText = lineEnds.length > 0 && lineEnds.every(end => end === '\r\n')
  return {
    // Mixed line ends stay as they are: nobody could say afterwards which line had which.
    text: isWindowsText ? decoded.text.replaceAll('\r\n', '\n') : decoded.text,
    state,
    encode: text => encodeLike(decoded, isWindowsText ? text.replace(/\r?\n/g, '\r\n') : text),
  }
}

function encodeLike({ encoding, hasByteOrderMark }: DecodedText, text: string): Buffer {
  const marked = hasByteOrderMark && !text.startsWith('\ufeff') ? `\ufeff${text}` : text
  return Buffer.from(marked, encoding === 'utf-16le' ? 'utf16le' : 'utf8')
}

/**
 * Writes beside the file and takes its place, so that a crash leaves the old or the new text, never half of one. Only a
 * file in the expected state is replaced, since the user may save it at any moment.
 */
export async function replaceFile(
  path: string,
  content: Buffer | string,
  expected: string | undefined,
  knownFiles: KnownFiles,
): Promise<void> {
  // A link stays a link.
  const target = judgedPlaceOf(path)
  const assertExpected = () => {
    if (fileState(target) !== expected) throw new Error(`${path} has just been changed. Nothing was written; read it.`)
  }
  await inRealFolder(dirname(target), folder =>
    replaceInFolder(join(folder, basename(target)), content, assertExpected),
  )
  const state = fileState(target)
  // Who has changed a line of a file that it doesn't know, doesn't know it afterwards either.
  const isKnown = expected === undefined || expected === knownFiles.stateOfFile(target)
  if (state !== undefined && isKnown) knownFiles.noteFile(target, state, true)
}

/** Follows no link: one that stands here now was made after the call was checked. */
async function replaceInFolder(target: string, content: Buffer | string, assertExpected: () => void): Promise<void> {
  const writeInPlace = () => {
    assertExpected()
    return writeFile(target, content, { flag: O_WRONLY | O_TRUNC | O_NOFOLLOW })
  }
  const old = await lstat(target).catch(() => undefined)
  // A new file would belong to this user, and other names of the old one would keep its text.
  if (old && (old.nlink > 1 || (process.getuid && old.uid !== process.getuid()))) return writeInPlace()
  // Not named after the file, whose name may be as long as names get.
  const beside = join(dirname(target), UNFINISHED_FILES.replace('*', randomBytes(4).toString('hex')))
  try {
    const file = await open(beside, 'wx')
    try {
      await file.writeFile(content)
      if (old) await file.chmod(old.mode)
      await file.sync()
    } finally {
      await file.close()
    }
    if (old) await assertWritable(target)
    assertExpected()
    await rename(beside, target)
  } catch (error) {
    await rm(beside, { force: true }).catch(() => {})
    // Some places allow changes to a file but no new ones beside it.
    const { code } = error as NodeJS.ErrnoException
    if (!old || !['EACCES', 'EPERM', 'EBUSY', 'EROFS', 'EXDEV'].includes(code ?? '')) throw error
    await writeInPlace()
  }
}

/** Taking the place of a file would get around its write protection. */
async function assertWritable(path: string): Promise<void> {
  await (await open(path, O_WRONLY | O_NOFOLLOW)).close()
}
