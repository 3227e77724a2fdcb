import { open } from 'node:fs/promises'
import { stripVTControlCharacters } from 'node:util'
import { decodeText } from './text-decoding'

/** More would push the rest of the conversation out of the model's window. */
const SHOWN_BYTES = 30_000

/** What a command wrote, as a terminal would show it at the end. Of a long output the beginning and the end. */
export async function readCommandOutput(file: string): Promise<string> {
  const handle = await open(file, 'r')
  try {
    const { size } = await handle.stat()
    const read = async (position: number, length: number) => {
      const { buffer, bytesRead } = await handle.read({ buffer: Buffer.alloc(length), position })
      return buffer.subarray(0, bytesRead)
    }
    if (size <= SHOWN_BYTES) return asShown(decodeText(await read(0, size)).text)
    const half = SHOWN_BYTES / 2
    const start = decodeText(wholeLetters(await read(0, half))).text
    const end = decodeText(wholeLetters(await read(size - half, half))).text
    return `${asShown(start)}\n\n[… ${size - SHOWN_BYTES} bytes left out …]\n\n${asShown(end)}`
  } finally {
    await handle.close()
  }
}

/** Bytes without the halves of letters that a cut left at both ends. */
function wholeLetters(bytes: Buffer): Buffer {
  const isContinuation = (index: number) => ((bytes[index] ?? 0) & 0xc0) === 0x80
  let start = 0
  while (start < 3 && isContinuation(start)) start++
  let end = bytes.length
  for (let back = 1; back <= 4 && back <= bytes.length; back++) {
    const index = bytes.length - back
    if (isContinuation(index)) continue
    const lead = bytes[index] ?? 0
    const length = lead >= 0xf0 ? 4 : lead >= 0xe0 ? 3 : lead >= 0xc0 ? 2 : 1
    if (length > back) end = index
    break
  }
  return bytes.subarray(start, end)
}

function asShown(text: string): string {
  // A progress bar writes its line again and again: only the last state stays.
  return stripVTControlCharacters(text)
    .replace(/[^\n]*\r(?=[^\r\n])/g, '')
    .replace(/\r+\n/g, '\n')
    .trimEnd()
}
