import { MAX_DOCUMENT_CHARS } from '../../../platform/document-worker'
import { openPdf } from '../open-pdf'
import { assertWithin, readDocument } from './extraction-limits'

/** Radicals that Unicode's normal forms leave alone, and the characters that look like them. */
const RADICALS = '⺠⻄⻅⻆⻉⻋⻓⻔⻘⻙⻚⻛⻜⻝⻢⻣⻤⻥⻦⻧⻨⻩⻬⻮⻰⻳'
const CHARACTERS = '民西见角贝车长门青韦页风飞食马骨鬼鱼鸟卤麦黄齐齿龙龟'

/** The text of all pages, with an empty line between two. Empty for a scan. */
export async function extractPdfText(path: string): Promise<string> {
  const document = await openPdf(await readDocument(path))
  try {
    let text = ''
    for (let number = 1; number <= document.numPages; number++) {
      const page = await document.getPage(number)
      const { items } = await page.getTextContent()
      page.cleanup()
      // The library delivers the blanks itself. A word comes in two pieces when half of it is bold.
      const pageText = tidy(items.map(item => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join(''))
      if (pageText) text += text ? `\n\n${pageText}` : pageText
      assertWithin(text.length, MAX_DOCUMENT_CHARS)
    }
    return text
  } finally {
    await document.destroy()
  }
}

/** Fonts draw a character and its radical with one shape, and many PDFs then name the radical. No search finds it. */
const characterOf = (radical: string): string => CHARACTERS[RADICALS.indexOf(radical)] ?? radical.normalize('NFKC')

function tidy(text: string): string {
  const lines = text
    .replace(/[\u2e80-\u2fdf]/g, characterOf)
    .split('\n')
    .map(line => line.trim())
  return lines
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}
