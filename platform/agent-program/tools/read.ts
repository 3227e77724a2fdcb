/*
 * Turns a file into what the model sees: numbered lines, the text of a document, notebook cells or
 * a picture. The form is picked in showFile from the first bytes and the extension, in an order
 * that matters: documents, images, other binary files, notebooks, plain text. Documents and plain
 * text both end in showLines, which numbers the lines and limits their length in total. What
 * cannot be shown is thrown as an error with the reason.
 */
import { extname } from 'node:path'
import { z } from 'zod'
import { endingsOf } from '../../../common/file-kinds'
import { hasOverlongSide, LONGEST_IMAGE_SIDE } from '../../../common/image-size'
import { DOCUMENT_EXTENSIONS } from '../../document-worker'
import { judgedPlaceOf, readJudgedFile } from '../judged-paths'
import { looksBinary } from '../text-decoding'
import { defineTool } from './define-tool'
import { resolveToolPath, statFile } from './file-paths'
import { fileState } from './known-files'
import { type LineRange, readLineRange } from './line-range'
import { describeNotebook, parseNotebook } from './notebooks'
import { readDocumentLines } from './read-document'
import { readStart } from './text-files'
import type { ToolContext, ToolOutcome } from './tool-types'

const MOST_LINES = 2_000
const MOST_CHARACTERS = 100_000
/** Three quarters of the 5 MiB that an image may have in the request. */
const LARGEST_IMAGE_BYTES = 3_932_160
const UNSEEN_LINES = ' Write would replace the unseen lines too; Edit keeps them.'
const OTHER_DOCUMENTS = endingsOf(({ reading }) => reading === 'service')

export const readTool = defineTool({
  name: 'Read',
  description: `Reads a file and returns its text with line numbers.

- Returns up to ${MOST_LINES} lines from the start. For longer files give \`offset\` and \`limit\`, or find the place with Grep first.
- The number and the tab before each line are no part of the file: leave them out when you quote text for Edit.
- Shows images (PNG, JPEG, GIF, WebP) as pictures, and notebooks (.ipynb) with their cells and outputs.
- Gives the text of PDF, Word (.docx), Excel (.xlsx) and PowerPoint (.pptx) files, without their pictures. Dates in workbooks show as serial numbers. Scans and other office formats need a script.
- For folders use Glob, or \`ls\` in Bash. Read several files at once by calling this tool several times in one answer.`,
  input: z.object({
    file_path: z.string().describe('The file, best as an absolute path'),
    offset: z.number().int().min(0).optional().describe('The first line to read, counted from 1'),
    limit: z.number().int().positive().optional().describe('How many lines to read'),
  }),
  isReadOnly: true,
  async run(input, context) {
    const path = resolveToolPath(input.file_path, context.cwd)
    const { size } = await statFile(path, context.cwd)
    const place = judgedPlaceOf(path)
    // Taken before the file is read: if the file changes meanwhile, the older state is noted, not
    // one whose text the model has not seen.
    const state = fileState(place)
    const outcome = await showFile(path, size, input, context)
    // A read that throws does not get here, so it does not make the file a known one.
    if (state !== undefined) context.knownFiles.noteFile(place, state)
    return outcome
  },
})

interface Part {
  offset?: number
  limit?: number
}

async function showFile(
  path: string,
  size: number,
  { offset, limit }: Part,
  { env, signal }: ToolContext,
): Promise<ToolOutcome> {
  const extension = extname(path).slice(1).toLowerCase()
  const first = Math.max(1, offset ?? 1)
  const count = Math.min(limit ?? MOST_LINES, MOST_LINES)
  const start = await readStart(path)
  // What web systems export as a Word or Excel file is often a web page or a plain table.
  const isDocument = extension === 'pdf' || looksBinary(start)
  // A PDF goes to the converter even if its start looks like text. The other formats must look
  // binary, or they go on to the checks below.
  if (isDocument && DOCUMENT_EXTENSIONS.includes(`.${extension}`)) {
    const all = await readDocumentLines(path, { env, signal })
    // Offset and limit count the lines of the converted text.
    return showLines(path, first, { lines: all.slice(first - 1, first - 1 + count), lineCount: all.length })
  }
  if (isDocument && OTHER_DOCUMENTS.includes(extension)) {
    throw new Error(`${path} is a ${extension.toUpperCase()} file, which has to be converted to text first.`)
  }
  // Must come before the binary check, which would refuse pictures.
  const imageType = imageTypeOf(start)
  if (imageType) return readImage(path, size, imageType)
  if (looksBinary(start)) throw new Error(`${path} is a binary file (${size} bytes) and has no text to read.`)
  // A notebook that fits is shown whole, whatever offset and limit say.
  if (extension === 'ipynb') {
    const text = cellsOf(String(await readJudgedFile(path)), path)
    if (text !== undefined && text.length <= MOST_CHARACTERS) return { content: text }
    // A huge notebook is shown as the text that it is, page by page. So is a damaged one, which can then be repaired.
  }
  if (size === 0) return { content: '(The file is empty.)' }
  return showLines(path, first, await readLineRange(path, size, first, count), UNSEEN_LINES)
}

function cellsOf(text: string, path: string): string | undefined {
  try {
    return describeNotebook(parseNotebook(text, path))
  } catch {
    return undefined
  }
}

function showLines(path: string, first: number, { lines, lineCount }: LineRange, advice = ''): ToolOutcome {
  // No lines means that the range starts behind the end; the count is known then, because the file
  // was read to its end.
  if (lines.length === 0) throw new Error(`${path} has only ${lineCount} lines; line ${first} does not exist.`)
  const shown: string[] = []
  let length = 0
  for (const [index, line] of lines.entries()) {
    const numbered = `${String(first + index).padStart(5)}\t${line}`
    length += numbered.length + 1
    // The first line is shown even when it is over the limit alone, or the next offset would not
    // move on.
    if (length > MOST_CHARACTERS && shown.length > 0) break
    shown.push(numbered)
  }
  const last = first + shown.length - 1
  if (lineCount === undefined || last < lineCount) {
    const total = lineCount === undefined ? 'more lines' : `${lineCount} lines`
    shown.push(`\n[The file has ${total}. Go on with offset ${last + 1}.${advice}]`)
  }
  return { content: shown.join('\n') }
}

/** By content: the API refuses an image whose name lies about its format. */
function imageTypeOf(start: Buffer): string | undefined {
  // Latin-1 turns a byte into the character of the same number, so the escapes below compare raw
  // bytes. Twelve bytes reach to the end of the longest mark, RIFF with its length and WEBP.
  const text = start.toString('latin1', 0, 12)
  if (text.startsWith('\x89PNG\r\n\x1a\n')) return 'image/png'
  if (text.startsWith('\xff\xd8\xff')) return 'image/jpeg'
  if (/^GIF8[79]a/.test(text)) return 'image/gif'
  // The s flag lets the dots also take a length byte that equals a line end.
  if (/^RIFF.{4}WEBP/s.test(text)) return 'image/webp'
  return undefined
}

async function readImage(path: string, size: number, type: string): Promise<ToolOutcome> {
  // Base64 makes four characters of three bytes: 3,932,160 bytes become 5,242,880, just 5 MiB. The
  // size is checked first, so a larger file is not loaded.
  if (size > LARGEST_IMAGE_BYTES) {
    const megabytes = (size / 1024 / 1024).toFixed(1)
    throw new Error(`${path} is too large for an image (${megabytes} MB, at most 3.75 MB). Make a smaller copy first.`)
  }
  const bytes = await readJudgedFile(path)
  if (hasOverlongSide(bytes)) {
    throw new Error(
      `${path} is too large for an image (at most ${LONGEST_IMAGE_SIDE} pixels a side). Make a smaller copy first.`,
    )
  }
  const data = bytes.toString('base64')
  return { content: [{ type: 'image', source: { type: 'base64', media_type: type, data } }] }
}
