/*
 * Builds ZIP archives and PDF files in memory from nothing but their contents.
 */
import { strToU8, zipSync } from 'fflate'

export const zipOf = (parts: Record<string, string | Uint8Array>): Uint8Array =>
  zipSync(
    Object.fromEntries(
      Object.entries(parts).map(([name, part]) => [name, typeof part === 'string' ? strToU8(part) : part]),
    ),
    { level: 1 },
  )

/** One page for each content stream, which may write in the font F1. The reader has to find the objects by itself. */
export function pdfOf(contents: readonly (string | Buffer)[], filter = ''): Buffer {
  // Objects 1 to 3 are the catalog, the page tree and the font, so a page has the number 4 + 2 *
  // index and its stream the one behind it: two contents give pages 4 and 6 with streams 5 and 7.
  const kids = contents.map((_, index) => `${4 + 2 * index} 0 R`).join(' ')
  const pieces = [
    '%PDF-1.4\n1 0 obj\n<</Type/Catalog/Pages 2 0 R>>\nendobj\n',
    `2 0 obj\n<</Type/Pages/Kids[${kids}]/Count ${contents.length}/MediaBox[0 0 595 842]>>\nendobj\n`,
    '3 0 obj\n<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>\nendobj\n',
    ...contents.flatMap((content, index) => [
      `${4 + 2 * index} 0 obj\n<</Type/Page/Parent 2 0 R/Contents ${5 + 2 * index} 0 R/Resources<</Font<</F1 3 0 R>>>>>>\nendobj\n`,
      `${5 + 2 * index} 0 obj\n<</Length ${content.length}${filter}>>\nstream\n`,
      content,
      '\nendstream\nendobj\n',
    ]),
    'trailer\n<</Root 1 0 R>>\n%%EOF\n',
  ]
  // A Buffer goes in byte for byte, which keeps a compressed stream intact.
  return Buffer.concat(pieces.map(piece => Buffer.from(piece)))
}
