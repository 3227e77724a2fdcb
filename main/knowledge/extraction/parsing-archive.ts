import { readFileSync } from 'node:fs'
import { MAX_TEXT_FILE_BYTES } from './extraction-limits'
import { readZipEntries } from './package-entries'

/** The text in the parsing service's archive. Its pictures and layout files are not unpacked. */
export function extractMineruFullMarkdown(archivePath: string): string {
  const entries = readZipEntries(readFileSync(archivePath), {
    include: name => name === 'full.md' || name.toLowerCase().endsWith('/full.md'),
    maxTotalBytes: MAX_TEXT_FILE_BYTES,
  })
  const markdown = (entries.get('full.md') ?? [...entries.values()][0])?.toString().trim()
  if (!markdown) throw new Error('MinerU 解析结果中未找到正文')
  return markdown
}
