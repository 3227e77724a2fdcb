import { cutText } from '../../../common/cut-text'
import { textEncodingOf } from '../../text-encoding'
import { openJudgedFile, readJudgedFile } from '../judged-paths'
import { decodeText } from '../text-decoding'

/** Larger files are read line by line, only as far as needed. */
const WHOLE_FILE_BYTES = 8 * 1024 * 1024
const LONGEST_LINE = 2_000

export interface LineRange {
  lines: string[]
  /** Unknown when the file goes on behind the range. */
  lineCount?: number
}

/** Lines of a text file from a line number on, each cut at a length that still tells what it is. */
export async function readLineRange(path: string, size: number, first: number, count: number): Promise<LineRange> {
  if (size <= WHOLE_FILE_BYTES || !(await startsAsUtf8(path))) {
    const bytes = await readJudgedFile(path)
    if (!textEncodingOf(bytes)) {
      throw new Error(
        `${path} is in no encoding that is known here. Convert it first (iconv), or ask how it was written.`,
      )
    }
    const all = splitLines(decodeText(bytes).text)
    return { lines: all.slice(first - 1, first - 1 + count).map(line => cutLine(line)), lineCount: all.length }
  }
  const lines: string[] = []
  let number = 1
  let line = ''
  let isOpen = false
  const finish = () => {
    if (number >= first) lines.push(cutLine(line.replace(/\r$/, '')))
    number++
    line = ''
    isOpen = false
  }
  const file = await openJudgedFile(path)
  for await (const chunk of file.createReadStream({ encoding: 'utf8', highWaterMark: 1024 * 1024 })) {
    let start = 0
    for (let end = chunk.indexOf('\n'); end !== -1; end = chunk.indexOf('\n', start)) {
      if (number >= first) line += chunk.slice(start, end)
      finish()
      start = end + 1
      if (lines.length === count) return { lines }
    }
    isOpen ||= start < chunk.length
    // A file of one endless line must not end up in memory.
    if (number >= first && line.length <= LONGEST_LINE) line += chunk.slice(start, start + LONGEST_LINE + 1)
  }
  if (isOpen) finish()
  return { lines, lineCount: number - 1 }
}

export async function startsAsUtf8(path: string): Promise<boolean> {
  const file = await openJudgedFile(path)
  try {
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(64 * 1024), position: 0 })
    // The cut may go through a letter.
    return [0, 1, 2, 3].some(cut => decodeText(buffer.subarray(0, bytesRead - cut)).encoding === 'utf-8')
  } finally {
    await file.close()
  }
}

function splitLines(text: string): string[] {
  const lines = text.split(/\r?\n/)
  if (lines.at(-1) === '') lines.pop()
  return lines
}

export function cutLine(line: string, length = LONGEST_LINE): string {
  return line.length > length ? `${cutText(line, length)}… [line cut]` : line
}
