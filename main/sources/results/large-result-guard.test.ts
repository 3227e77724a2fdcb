/*
 * Runs tool results through `guardLargeResult` and checks both the notice that comes back and the
 * files it names. Each test has a workspace of its own, opened before it and removed after it. The
 * helpers build a small fake picture and read a path out of a notice, which lets a test compare
 * the saved bytes with what went in. The last test calls the functions for file types and sizes
 * directly.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { openSourceWorkspace } from '../testing'
import { detectExtensionFromMagic, formatBytes, getMimeExtension } from './binary-content'
import { guardLargeResult, type LargeResultOptions } from './large-result-guard'

let workspace: ReturnType<typeof openSourceWorkspace>
let options: LargeResultOptions

beforeEach(() => {
  workspace = openSourceWorkspace()
  options = { sessionPath: workspace.sessionPath, toolName: 'api_shop' }
})
afterEach(() => workspace.remove())

/**
 * Nine bytes come before the filling, so `png(300)` has 309 bytes and `png(1_527)` has 1,536.
 */
const png = (size: number, fill = 7) => {
  const signature = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 0]
  return Buffer.concat([Buffer.from(signature), Buffer.alloc(size, fill)])
}
const pathIn = (notice: string | undefined, label: string) =>
  new RegExp(`^${label}: (.*)$`, 'm').exec(notice ?? '')?.[1] ?? ''
const downloads = () => readdirSync(join(workspace.sessionPath, 'downloads'))

it('lets ordinary results pass as they are', async () => {
  // These come close to a limit or a check: 60,000 characters are the most that pass as text,
  // `QUJD` is valid base64 but decodes to plain "ABC", and the last one is valid JSON nested
  // 10,000 levels deep.
  const results = [
    '',
    'x'.repeat(60_000),
    '中文'.repeat(5_000),
    JSON.stringify({ id: 'a1B2'.repeat(100), sha: 'BMABCDEF'.repeat(64), image: 'data:image/png;base64,see above' }),
    'QUJD'.repeat(500),
    '['.repeat(50_000),
    `${'[{"a":'.repeat(5_000)}1${'}]'.repeat(5_000)}`,
  ]
  for (const result of results) expect(await guardLargeResult(result, options)).toBeUndefined()
  expect(existsSync(workspace.sessionPath)).toBe(false)
})

it('saves binary results under a name of their own', async () => {
  // With the clock standing still, results share a second and so compete for one file name. Other
  // timers stay real.
  vi.useFakeTimers({ now: Date.UTC(2025, 0, 31, 8, 5, 9), toFake: ['Date'] })
  try {
    const notice = await guardLargeResult(png(1_527), options)
    expect(notice?.split('\n')).toEqual([
      '[Binary content detected and saved]',
      '',
      `File: ${join(workspace.sessionPath, 'downloads', 'api_shop_2025-01-31T08-05-09.png')}`,
      'Size: 1.5 KB',
      'Type: PNG',
      '',
      'Use the Read tool or reference this path to work with the file.',
    ])
    expect(readFileSync(pathIn(notice, 'File'))).toEqual(png(1_527))

    await guardLargeResult(Buffer.from([0, 1, 2]), options)
    await guardLargeResult(png(10), options)
    expect(downloads().sort()).toEqual([
      'api_shop_2025-01-31T08-05-09-1.png',
      'api_shop_2025-01-31T08-05-09.bin',
      'api_shop_2025-01-31T08-05-09.png',
    ])
  } finally {
    vi.useRealTimers()
  }
})

it('decodes a result that is a file in base64', async () => {
  const letters = png(300).toString('base64')
  // Lines of 76 characters and a final line break, as in mail, must not keep the text from being
  // decoded.
  const notice = await guardLargeResult(`${letters.replace(/.{76}/g, '$&\r\n')}\n`, options)
  expect(notice).toContain('[Base64-encoded binary detected and saved]')
  expect(readFileSync(pathIn(notice, 'File'))).toEqual(png(300))
})

it('moves media out of a JSON document and links the files', async () => {
  const picture = png(300).toString('base64')
  const original = JSON.stringify({
    pages: [{ mimeType: 'image/png', data: picture }],
    cover: `data:image/png;base64,${png(3).toString('base64')}`,
    again: picture,
    title: 'Report',
  })
  // The space in front shows that the original is saved as it came and not written anew from the
  // parsed value.
  const notice = await guardLargeResult(` ${original}`, options)

  expect(notice).toContain('Assets extracted: 3')
  expect(notice).toMatch(/1\. .*\.png \(309 B, image\/png, from \$\.pages\[0\]\.data\)/)
  expect(notice).toMatch(/3\. .*\.png \(309 B, PNG, from \$\.again\)/)
  expect(readFileSync(pathIn(notice, 'Original JSON'), 'utf8')).toBe(` ${original}`)
  const linked = JSON.parse(readFileSync(pathIn(notice, 'Linked JSON'), 'utf8'))
  expect(linked.title).toBe('Report')
  const { path, relativePath, sha256 } = linked.pages[0].data.assetRef
  expect(readFileSync(path)).toEqual(png(300))
  expect(join(workspace.sessionPath, relativePath)).toBe(path)
  expect(linked.again.assetRef.sha256).toBe(sha256)
  // Three places but two files: `picture` stands in the document twice, and both times its digest
  // leads to the same file name.
  expect(readdirSync(join(workspace.sessionPath, 'downloads', 'assets'))).toHaveLength(2)
})

describe('a text that is too long', () => {
  // 1,999 + 2 + 58,000 make 60,001 UTF-16 units, one more than may pass. At four to a token that
  // is 15,000.25, rounded up to 15,001. The emoji takes units 2,000 and 2,001, so a cut after
  // 2,000 would split it.
  const long = `${'x'.repeat(1_999)}😀${'y'.repeat(58_000)}`

  it('is saved whole and shown in part', async () => {
    const notice = await guardLargeResult(long, options)
    const path = pathIn(notice, 'Full data saved to')
    expect(readFileSync(path, 'utf8')).toBe(long)
    expect(notice).toContain('[Response too large (~15001 tokens)]')
    expect(notice).toContain(`inputFiles: ["${path.slice(workspace.sessionPath.length + 1)}"]`)
    // Half an emoji would make the model's API refuse the conversation.
    expect(notice?.endsWith(`Preview:\n${'x'.repeat(1_999)}...`)).toBe(true)
  })

  it('is summarized by the model unless it is too long for that too', async () => {
    const prompts: string[] = []
    const summarize = async (prompt: string) => {
      prompts.push(prompt)
      return 'All x and y.'
    }
    const request = { ...options, input: { page: 1 }, intent: 'Count the letters', summarize }
    const notice = await guardLargeResult(long, request)
    expect(notice).toMatch(/^\[Large response \(~15001 tokens\) summarized\][\s\S]*\n\nAll x and y\.$/)
    expect(prompts[0]).toContain('Request parameters: {"page":1}\n\nThe AI assistant\'s goal: "Count the letters"')
    expect(prompts[0]).toContain(long)

    // About 100,001 tokens are too many for the summary, so the model isn't asked and the count of
    // prompts stays at one.
    expect(await guardLargeResult('x'.repeat(400_001), request)).toContain('Preview:')
    expect(prompts).toHaveLength(1)
  })

  it('is shown in part when the model or the disk fails', async () => {
    const summarize = () => Promise.reject(new Error('overloaded'))
    expect(await guardLargeResult(long, { ...options, summarize })).toContain('Preview:')
    // A closed database makes each save fail. The long text still gets its preview, without a
    // path, while binary content leaves only the error.
    workspace.database.close()
    const notice = await guardLargeResult(long, options)
    expect(notice).toMatch(/^\[Response too large \(~15001 tokens\)\]\n\nPreview:\nx/)
    expect(await guardLargeResult(png(9), options)).toBe(
      '[Binary content detected but save failed: Failed to save file: SQLite database is closed]',
    )
  })
})

it('leaves its own notices alone when they come by again', async () => {
  // The beginning is full of colour codes, the whole is not.
  const coloured = `${'\u001b[0m'.repeat(550)}${'text '.repeat(20_000)}`
  // Four ways to a notice: preview, binary, base64 and structured media. In the preview's 2,000
  // characters, 500 are escape characters; in the whole text it is 550 of 102,200.
  for (const result of [coloured, png(9), png(300).toString('base64'), JSON.stringify([png(300).toString('base64')])]) {
    const notice = await guardLargeResult(result, options)
    expect(notice).toBeDefined()
    expect(await guardLargeResult(notice ?? '', options)).toBeUndefined()
  }
})

it('knows files by their first bytes and sizes by their unit', () => {
  const bytes = (text: string) => Buffer.from(text, 'latin1')
  // The two RIFF files differ from the ninth byte on. `%PDF-1.` is one byte shorter than the first
  // entry, and its seven bytes are too few to be recognized.
  const kinds = ['%PDF-1.7', 'RIFF1234WEBPVP8 ', 'RIFF1234WAVEfmt ', 'PK\u0003\u00041234', '%PDF-1.', 'plain text']
  expect(kinds.map(kind => detectExtensionFromMagic(bytes(kind)))).toEqual(['.pdf', '.webp', '.wav', '.zip', '', ''])
  expect(getMimeExtension('Image/SVG+xml; charset=utf-8')).toBe('.svg')
  expect(getMimeExtension('application/octet-stream', bytes('%PDF-1.7'))).toBe('.pdf')
  // GB is the largest unit, so 1024 ** 4 bytes are still counted in it.
  expect([0, 512, 1_536, 524_288_000, 1024 ** 4].map(formatBytes)).toEqual([
    '0 B',
    '512 B',
    '1.5 KB',
    '500.0 MB',
    '1024.0 GB',
  ])
})
