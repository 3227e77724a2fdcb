import { basename } from 'node:path'
import { BoundedLines, MIB, readDocument } from './extraction-limits'
import { readZipEntries } from './package-entries'
import { scanXml } from './xml-elements'

const MAX_UNPACKED_BYTES = 64 * MIB
/** Word on the web gives it a number. */
const WORD_PART = /^word\/document\d*\.xml$/
const SLIDE_PART = /^ppt\/slides\/slide(\d+)\.xml$/

/** One line for each paragraph. Empty for a document without text. */
export async function extractDocxMarkdown(path: string): Promise<string> {
  const [part] = (await readParts(path, name => WORD_PART.test(name))).values()
  const paragraphs = part ? paragraphsOf(part, 'w') : []
  if (paragraphs.length === 0) return ''
  const lines = new BoundedLines()
  lines.add(`# ${basename(path)}`, '')
  for (const paragraph of paragraphs) lines.add(paragraph)
  lines.add('')
  return lines.text()
}

/** A heading and a list for each slide that has text. Empty when none has. */
export async function extractPptxMarkdown(path: string): Promise<string> {
  const slides = [...(await readParts(path, name => SLIDE_PART.test(name)))]
    .map(([name, part]) => ({ number: Number(SLIDE_PART.exec(name)?.[1]), paragraphs: paragraphsOf(part, 'a') }))
    .filter(({ paragraphs }) => paragraphs.length > 0)
    .sort((one, other) => one.number - other.number)
  if (slides.length === 0) return ''
  const lines = new BoundedLines()
  lines.add(`# ${basename(path)}`, '')
  for (const { number, paragraphs } of slides) {
    lines.add(`## Slide ${number}`, '')
    for (const paragraph of paragraphs) lines.add(`- ${paragraph}`)
    lines.add('')
  }
  return lines.text()
}

const readParts = async (path: string, include: (name: string) => boolean) =>
  readZipEntries(await readDocument(path), { include, maxTotalBytes: MAX_UNPACKED_BYTES })

/** What stands between two texts. Without it, "2022" and "100" in two columns would be one number. */
const SEPARATORS = new Map([
  ...['w:tab', 'w:ptab', 'w:br', 'w:cr', 'a:br'].map((name): [string, string] => [name, ' ']),
  ['w:noBreakHyphen', '-'],
])

/** In the order in which they begin: those of a text box lie inside another one, and follow it. */
function paragraphsOf(part: Buffer, prefix: 'w' | 'a'): string[] {
  const [paragraphName, textName] = [`${prefix}:p`, `${prefix}:t`]
  const paragraphs: string[] = []
  const open: number[] = []
  let isInText = false
  // A fallback says the same once more, for older programs.
  let fallbackDepth = 0
  function append(text: string): void {
    const index = open.at(-1)
    if (fallbackDepth === 0 && index !== undefined) paragraphs[index] += text
  }
  scanXml(part.toString(), {
    open(name) {
      const separator = SEPARATORS.get(name)
      if (separator) append(separator)
      if (name === 'mc:Fallback') fallbackDepth++
      else if (name === textName) isInText = true
      else if (name === paragraphName) open.push(paragraphs.push('') - 1)
    },
    close(name) {
      if (name === 'mc:Fallback') fallbackDepth = Math.max(0, fallbackDepth - 1)
      else if (name === textName) isInText = false
      else if (name === paragraphName) open.pop()
    },
    text(text) {
      if (isInText) append(text)
    },
  })
  return paragraphs.filter(text => text.trim()).map(text => text.replace(/\s+/g, ' ').trim())
}
