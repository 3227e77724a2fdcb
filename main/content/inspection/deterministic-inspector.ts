/*
 * Judges bytes against their declared media type and answers with a verdict and findings; an error
 * thrown on the way becomes a finding too. Text is decoded, with further checks for JSON and HTML,
 * while PDF and image types are told by their signatures. A type without a rule passes as long as
 * the file is not empty.
 */
import { errorText } from '../../../common/error-text'
import type { CandidateContent, DeterministicInspector } from '../ports'
import { unsafeHtmlFindings } from './html-findings'

/** Checks that a file is what its type says, without drawing it. */
export class DefaultDeterministicContentInspector implements DeterministicInspector {
  readonly fingerprint = 'workspace-content-deterministic-v1'

  inspect({ mediaType, bytes }: CandidateContent) {
    let findings: string[]
    try {
      // The bytes may be a view into a larger buffer, so offset and length have to go along.
      findings = findDefects(mediaType, Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length))
    } catch (error) {
      findings = [errorText(error)]
    }
    return { verdict: findings.length === 0 ? ('pass' as const) : ('fail' as const), findings }
  }
}

/** Throws for text that is no UTF-8, and for JSON that does not parse. */
function findDefects(mediaType: string, bytes: Buffer): string[] {
  if (bytes.length === 0) return ['输出文件为空']
  if (mediaType.startsWith('text/') || mediaType === 'application/json' || mediaType === 'image/svg+xml') {
    // With fatal set, invalid UTF-8 throws instead of turning into replacement characters.
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes)
    if (text.trim() === '') return ['文本输出没有有效内容']
    if (mediaType === 'application/json') JSON.parse(text)
    if (mediaType === 'text/html') return unsafeHtmlFindings(text)
  }
  // Latin-1 maps each byte to one character, so signatures can be compared as strings. SVG comes
  // through here as well, after its text checks, and needs its tag within these 512 bytes.
  const beginning = bytes.toString('latin1', 0, 512)
  if (mediaType === 'application/pdf') {
    if (!beginning.startsWith('%PDF-')) return ['PDF 文件头无效']
    if (!bytes.subarray(-2048).includes('%%EOF')) return ['PDF 文件尾不完整']
  }
  // A type without a signature yields undefined, which is not false, and so gives no finding.
  return IMAGE_SIGNATURES.get(mediaType)?.(beginning) === false ? ['图片格式与声明类型不一致'] : []
}

const IMAGE_SIGNATURES = new Map<string, (beginning: string) => boolean>([
  ['image/svg+xml', text => /<svg\b/i.test(text)],
  ['image/png', text => text.startsWith('\x89PNG\r\n\x1a\n')],
  ['image/jpeg', text => text.startsWith('\xff\xd8')],
  ['image/gif', text => /^GIF8[79]a/.test(text)],
  ['image/webp', text => text.startsWith('RIFF') && text.startsWith('WEBP', 8)],
])
