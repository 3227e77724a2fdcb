import { htmlToMarkdown } from '../../../platform/html-to-markdown'
import { decodeBytes, textEncodingOf } from '../../../platform/text-encoding'
import { MAX_TEXT_FILE_BYTES, readDocument } from './extraction-limits'

/** A page may name its encoding, which counts only where the bytes leave it open. */
export async function extractHtmlMarkdown(path: string): Promise<string> {
  const bytes = await readDocument(path, MAX_TEXT_FILE_BYTES)
  const named = /<meta[^>]{0,200}charset=["']?([\w-]+)/i.exec(bytes.toString('latin1', 0, 4096))?.[1]
  const encoding = textEncodingOf(bytes)
  if (!encoding && !named) throw new Error('The encoding of the page is not known.')
  return htmlToMarkdown(encoding ? decodeBytes(bytes, encoding) : new TextDecoder(named).decode(bytes))
}
