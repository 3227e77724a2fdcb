/*
 * Checks text previews, queries, decoding and record parsing on small samples held in memory. Most
 * cases build a sample that counts as a whole text file and then override its size, name or type
 * to reach one branch. The byte budgets are chosen at the exact edge, so a change in the shape of
 * the JSON output breaks them even when the logic is sound.
 */
import { describe, expect, it } from 'vitest'
import { parseDelimitedRecords } from './delimited-text'
import { decodeTextSample, decodeWholeText } from './text-decoding'
import { queryNativeText, sniffFileResourceText, type TextSample } from './text-sniffing'

/**
 * Not valid UTF-8: 0xc4 opens a two-byte character, and 0xe3 can't continue it.
 */
const GB18030_HELLO = [0xc4, 0xe3, 0xba, 0xc3]

/**
 * The source size equals the number of bytes unless overridden, so a plain sample is never
 * truncated.
 */
const sample = (content: string | readonly number[], fields: Partial<TextSample> = {}): TextSample => {
  const bytes = typeof content === 'string' ? Buffer.from(content) : Uint8Array.from(content)
  return { bytes, sourceSizeBytes: bytes.length, mimeType: 'text/plain', displayName: 'notes.txt', ...fields }
}
/**
 * Neither the type nor the name, which has no extension, marks this as text, so no encoding is
 * guessed for it.
 */
const binary = { mimeType: 'application/octet-stream', displayName: 'notes' }
/**
 * Larger than any sample here, which turns the bytes into the head of a longer file.
 */
const longer = { sourceSizeBytes: 1_000_000 }

describe('a preview', () => {
  it('shows the columns and first rows of a table', () => {
    // The 24 bytes are lines of 10, 7 and 7. The blank before "age" is trimmed from the column
    // name.
    expect(sniffFileResourceText(sample('name, age\nAnn,30\nBob,41\n', { displayName: 'people.csv' }))).toEqual({
      ok: true,
      encoding: 'utf-8',
      sampledBytes: 24,
      truncated: false,
      preview: {
        delimiter: ',',
        columns: ['name', 'age'],
        sampleRows: [
          ['Ann', '30'],
          ['Bob', '41'],
        ],
        estimatedRowCount: 2,
        estimateConfidence: 'medium',
      },
      injectedBytes: 135,
    })
  })

  it('shows as many whole lines of another text as fit', () => {
    // An empty textHead takes 15 bytes as JSON. The line "alpha" adds 7 and "beta" 6, each with
    // its escaped line end, which makes 28. The last line would take the total to 33.
    expect(sniffFileResourceText({ ...sample('alpha\nbeta\ngamma'), maxInjectedBytes: 30 })).toMatchObject({
      truncated: true,
      preview: { textHead: 'alpha\nbeta\n' },
      injectedBytes: 28,
    })
    // Counted in bytes: a line of three characters takes nine, and a quote two.
    const chinese = sniffFileResourceText({ ...sample('"你"\n你好吗\n好'), maxInjectedBytes: 15 + 4 + 3 + 2 })
    expect(chinese).toMatchObject({ preview: { textHead: '"你"\n' }, injectedBytes: 24 })
  })

  it('estimates the rows of a longer table from its head', () => {
    // The padding forms an unfinished last record that isn't counted. The file is ten times the
    // sample, so 1000 records become 10,000, less one for the header.
    const records = Array.from({ length: 1000 }, (_, row) => `row-${row},x\n`).join('')
    const head = sample(records.padEnd(65_536, 'y'), { sourceSizeBytes: 655_360 })
    expect(sniffFileResourceText(head)).toMatchObject({
      truncated: true,
      preview: { estimatedRowCount: 9_999, estimateConfidence: 'medium', sampleRows: { length: 5 } },
    })
    // Only two complete rows follow the header, and a truncated sample needs five for "medium".
    expect(sniffFileResourceText(sample('a,b\n1,2\n3,4\n5,', longer))).toMatchObject({
      preview: { estimateConfidence: 'low', sampleRows: { length: 2 } },
    })
  })

  it.each([
    ['a line break in quotes', 'a;b\n"x\ny";2\n', { columns: ['a', 'b'], sampleRows: [['x\ny', '2']] }],
    ['a pipe table', '|a|\n|-|\n', { delimiter: '|' }],
    ['one line with commas', 'Hello, you', { textHead: 'Hello, you' }],
    ['rows of different length', 'a,b\n1,2,3\n', { textHead: 'a,b\n1,2,3\n' }],
    ['nothing', '', { textHead: '' }],
  ])('reads %s', (_, text, preview) => {
    expect(sniffFileResourceText(sample(text))).toMatchObject({ ok: true, preview })
  })

  // The size of 2 is below the three bytes given, and 6 rows exceed the limit of five. An
  // unfinished character is an unsupported encoding in a whole file, while half a byte order mark
  // in a longer one is a matter of the cut.
  it.each([
    ['invalid_input', { ...sample('abc', { sourceSizeBytes: 2 }) }],
    ['invalid_input', { ...sample('abc'), maxSampleRows: 6 }],
    ['unsafe_text_content', sample('a\fb')],
    ['unsafe_text_content', sample('a\u0085b')],
    ['unsafe_text_content', sample('a\0\0b')],
    ['unsupported_encoding', sample(GB18030_HELLO, binary)],
    ['unsupported_encoding', sample([0x61, 0xe4, 0xbd], binary)],
    ['truncated_encoding_boundary', sample([0xef, 0xbb], longer)],
    ['no_complete_sample_boundary', sample('one long line', longer)],
    ['injected_budget_exceeded', { ...sample('one long line'), maxInjectedBytes: 20 }],
    ['injected_budget_exceeded', { ...sample('a,b\n1,2\n'), maxInjectedBytes: 20 }],
  ])('is refused with "%s"', (reason, input) => {
    expect(sniffFileResourceText(input)).toEqual({ ok: false, reason })
  })
})

describe('a query', () => {
  it.each([
    ['text_head', 'plain\ntext', { data: { encoding: 'utf-8', textHead: 'plain\ntext' }, truncated: false }],
    ['text_head', 'a,b\n1,2\n', { reason: 'text_head_unavailable' }],
    ['schema_sample', 'a,b\n1,2\n', { data: { encoding: 'utf-8', columns: ['a', 'b'] }, truncated: false }],
    ['schema_sample', 'plain\ntext', { reason: 'schema_sample_unavailable' }],
  ] as const)('for "%s" of "%s" is answered', (query, text, answer) => {
    expect(queryNativeText({ ...sample(text), query })).toMatchObject(answer)
  })

  it('counts the name of the encoding too', () => {
    const text = { ...sample('alpha\nbeta\ngamma\n'), query: 'text_head' as const }
    expect(queryNativeText({ ...text, maxResultBytes: 41 })).toMatchObject({
      data: { textHead: 'alpha\n' },
      truncated: true,
    })
    expect(queryNativeText({ ...text, maxResultBytes: 40 })).toEqual({ ok: false, reason: 'result_budget_exceeded' })
    const table = { ...sample(`a,b\n${'1,2\n'.repeat(5)}`), query: 'schema_sample' as const }
    // Four rows with the encoding take 163 bytes, and each row less saves 10. Three rows need 153,
    // so 152 fails, as fewer than three are not shown.
    expect(queryNativeText({ ...table, maxResultBytes: 163 })).toMatchObject({
      data: { sampleRows: { length: 4 } },
      truncated: true,
    })
    expect(queryNativeText({ ...table, maxResultBytes: 152 })).toEqual({ ok: false, reason: 'result_budget_exceeded' })
  })
})

describe('decoding', () => {
  // As bytes: one to four for each character, and digits after Chinese ones, which GB18030 also uses inside characters.
  const text = '你0好1é,😀\n中9'
  const utf16le = Buffer.from(text, 'utf16le')
  // Each escape stands for one byte, which is why the string is turned into a buffer as latin1.
  const gb18030 = '\xc4\xe30\xba\xc31\xa8\xa6,\x94\x39\xfc\x36\n\xd6\xd09'

  it.each([
    ['utf-8', Buffer.from(text)],
    ['utf-16le', Buffer.from([0xff, 0xfe, ...utf16le])],
    ['utf-16be', Buffer.from([0xfe, 0xff, ...Buffer.from(utf16le).swap16()])],
    ['gb18030', Buffer.from(gb18030, 'latin1')],
  ] as const)('reads %s, wherever a longer file is cut', (encoding, bytes) => {
    const media = { mimeType: 'text/plain', displayName: '' }
    expect(decodeWholeText(bytes, media)).toEqual({ text, encoding })
    // Every cut down to nine bytes must give the same encoding and a beginning of the text, even
    // when it falls inside a character.
    for (let end = bytes.length - 1; end > 8; end--) {
      const decoded = decodeTextSample(bytes.subarray(0, end), media, true)
      if (typeof decoded === 'string') throw new Error(`${decoded} at ${end}`)
      expect(decoded.encoding).toBe(encoding)
      expect(text.startsWith(decoded.text)).toBe(true)
    }
  })

  it('takes no other file for a text', () => {
    // These bytes are valid UTF-8, and it is the NUL in the decoded text that rules them out.
    expect(decodeWholeText(Buffer.from('a\0b'), binary)).toBeNull()
    expect(decodeWholeText(Uint8Array.from(GB18030_HELLO), binary)).toBeNull()
    // The extension is compared in small letters, so the name alone allows GB18030 to be guessed
    // despite the binary type.
    expect(decodeWholeText(Uint8Array.from(GB18030_HELLO), { ...binary, displayName: 'A.TXT' })?.text).toBe('你好')
  })
})

// Quotes count only at the start of a field; later ones are kept as they are. Blank lines give no
// record, and a malformed quoted field makes the whole result null.
it.each([
  ['a "quoted" word', 'a,b "c" d\r\n', [['a', 'b "c" d']]],
  [
    'doubled quotes',
    '"a ""b"", c",""\n\n1,2',
    [
      ['a "b", c', ''],
      ['1', '2'],
    ],
  ],
  ['text after a quoted field', '"a"b,c\n', null],
  ['an open quote', 'a,"b\n', null],
])('parses records with %s', (_, text, records) => {
  expect(parseDelimitedRecords(text, ',', false)).toEqual(records)
})
