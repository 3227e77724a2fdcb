/*
 * Checks how documents become text, through the child process that extracts them and through the
 * read tool that hands the text to the model. Stored samples cover files from several programs,
 * while small archives and PDFs built in code cover table layouts, damage and excessive size. The
 * read tool has to answer each of the built files with text, either the content or a line that
 * begins with "[failed]". The last cases replace the worker's script to see how its failures are
 * reported.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { constants, deflateRawSync } from 'node:zlib'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { extractDocumentInChildProcess } from '../main/knowledge/extraction/run-document-worker'
import { pdfOf, zipOf } from '../main/knowledge/extraction/testing'
import { ToolTestBed } from '../platform/agent-program/testing/tool-context'
import { readTool } from '../platform/agent-program/tools/read'
import { DOCUMENT_WORKER_ENV, DOCUMENT_WORKER_FILE } from '../platform/document-worker'
import { build } from '../scripts/build.mjs'

const script = resolve(import.meta.dirname, '..', DOCUMENT_WORKER_FILE)
const made = (name: string) => join(import.meta.dirname, 'documents', name)
/**
 * The tool learns from this variable where the worker is. The script is a build result, so the
 * build has to finish before the first test.
 */
const bed = new ToolTestBed({ env: { [DOCUMENT_WORKER_ENV]: script } })
beforeAll(() => build({ only: ['node'] }))
afterAll(() => bed.dispose())

function write(name: string, content: string | Uint8Array): string {
  writeFileSync(join(bed.cwd, name), content)
  return join(bed.cwd, name)
}

/**
 * One unbroken string, so it checks the order as well: the words of the text box follow the
 * paragraph that holds the box.
 */
const WORD = ['季度报告\nReplace R&D <draft>\n文本框之前文本框之后\n框里的话\n\n| 华东 | 1200 |\n| --- | --- |\n']
/**
 * A pipe in a cell is escaped and a line break becomes a tag, since either would break the table
 * row. A column without a title is named by its position, and a date appears as its serial number.
 */
const EXCEL = ['## 订单', '| 客户 | 备注 | 列 3 | 日期 |', '| 张三 | a\\|b<br>c | TRUE | 45292 |', '| 最后一行 |']

// The slides must come in the order of their numbers, 2 before 10, where sorting by name would
// turn them round.
it.each([
  ['python.docx', WORD],
  ['libreoffice.docx', WORD],
  ['python.xlsx', EXCEL],
  ['libreoffice.xlsx', EXCEL],
  ['slides.pptx', ['# slides.pptx\n\n## Slide 2\n\n- 发布计划\n\n## Slide 10\n\n- 谢谢观看\n']],
  ['chromium.pdf', ['Replace the filter every month.\n设备维护手册\n\nSecond page']],
  ['no-fonts.pdf', ['合同金额一百万元']],
])('finds the words of %s', async (name, words) => {
  const text = await extractDocumentInChildProcess(made(name), { script })
  for (const word of words) expect(text).toContain(word)
})

it('lets the model page through a document, and wraps a long paragraph', async () => {
  const page = await bed.run(readTool, { file_path: made('python.docx'), offset: 11, limit: 1 })
  expect(page).toBe(`   11\t${'长'.repeat(2_000)}\n\n[The file has 12 lines. Go on with offset 12.]`)
  expect(await bed.run(readTool, { file_path: made('python.docx'), offset: 12 })).toMatch(/\t长{500}段落结束$/)
})

const word = (xml: string | Uint8Array) => zipOf({ 'word/document.xml': xml })
/**
 * The sheet's name holds a ">", which is allowed inside an attribute and must not end the tag.
 */
const workbook = (rows: string) =>
  zipOf({
    'xl/workbook.xml': '<sheet name="a>b" r:id="1"/>',
    'xl/_rels/workbook.xml.rels': '<Relationship Id="1" Target="worksheets/s.xml"/>',
    'xl/worksheets/s.xml': rows,
  })

function swollenPdf(): Buffer {
  // A full flush ends on a byte boundary, refers to nothing before it and does not close the
  // stream. The same packed megabyte can therefore be repeated 1,024 times to unpack to 1 GiB, and
  // the empty piece at the end closes the stream.
  const megabyte = deflateRawSync(Buffer.alloc(1024 * 1024, ' '), { finishFlush: constants.Z_FULL_FLUSH })
  const stream = [Buffer.from([0x78, 0x9c]), ...Array.from({ length: 1024 }, () => megabyte), deflateRawSync('')]
  return pdfOf([Buffer.concat(stream)], '/Filter/FlateDecode')
}

/** Its text still unpacks to the right size, but is not the one that was packed. */
function changedWord(): Buffer {
  const archive = Buffer.from(word('<w:p><w:t>1200</w:t></w:p>'))
  // The CRC-32 stands 16 bytes into an entry's header in the central directory. The archive has a
  // single entry, so the last such header is the right one, and inverting the checksum makes it
  // certain to differ.
  const checksumAt = archive.lastIndexOf('PK\x01\x02') + 16
  archive.writeInt32LE(~archive.readInt32LE(checksumAt), checksumAt)
  return archive
}

const cell = (text: string, properties = '') => `<w:tc>${properties}<w:p><w:t>${text}</w:t></w:p></w:tc>`
/**
 * The last row joins its first two columns, so its second column must stay empty for the 9 to
 * stand under the price.
 */
const TABLE = `<w:tbl><w:tr>${cell('品名')}${cell('数量')}${cell('单价')}</w:tr><w:tr>${cell('笔')}${cell('')}${cell('3')}</w:tr>
<w:tr>${cell('合计', '<w:tcPr><w:gridSpan w:val="2"/></w:tcPr>')}${cell('9')}</w:tr></w:tbl>`
const wordWithNote = () =>
  zipOf({
    'word/document.xml': `<w:p><w:t>七天内可退</w:t><w:footnoteReference w:id="2"/></w:p>${TABLE}`,
    'word/footnotes.xml': '<w:footnote w:id="2"><w:p><w:t>定制商品除外</w:t></w:p></w:footnote>',
  })
/**
 * The ".*" at the start of each line leaves room for the line numbers that the read tool adds.
 */
const WITH_NOTE =
  /七天内可退\n.*注：定制商品除外\n.*\n.*\| 品名 \| 数量 \| 单价 \|\n.*---.*\n.*\| 笔 \| {2}\| 3 \|\n.*\| 合计 \| {2}\| 9 \|/

/** "店" stands beside both rows, and "价格" above two columns. */
const JOINED =
  /\| 店 \| 价格 线上 \| 价格 门店 \| 库存 \|\n.*---.*\n.*\| 东街 \| 9 \| 10 \| 3 \|\n.*\| 东街 \| 8 \|.* \| 2 \|/
/**
 * Word keeps a cell in every row of a vertical join: "restart" begins it, and "continue" marks an
 * empty cell that takes the text from above.
 */
const joinedWord = () => {
  const merge = (value: string) => `<w:tcPr><w:vMerge w:val="${value}"/></w:tcPr>`
  const [begun, goneOn] = [merge('restart'), merge('continue')]
  return word(`<w:tbl><w:tr>${cell('店', begun)}${cell('价格', '<w:tcPr><w:gridSpan w:val="2"/></w:tcPr>')}${cell('库存', begun)}</w:tr>
<w:tr>${cell('', goneOn)}${cell('线上')}${cell('门店')}${cell('', goneOn)}</w:tr>
<w:tr>${cell('东街', begun)}${cell('9')}${cell('10')}${cell('3')}</w:tr><w:tr>${cell('', goneOn)}${cell('8')}${cell('')}${cell('2')}</w:tr></w:tbl>`)
}
/**
 * Slides also keep the covered cells and mark them with hMerge or vMerge, while the first cell of
 * the join carries the span.
 */
const joinedSlide = () => {
  const slideCell = (text: string, attributes = '') => `<a:tc${attributes}><a:p><a:t>${text}</a:t></a:p></a:tc>`
  const [across, down] = [slideCell('', ' hMerge="1"'), slideCell('', ' vMerge="1"')]
  return zipOf({
    'ppt/slides/slide1.xml': `<a:tbl><a:tr>${slideCell('店', ' rowSpan="2"')}${slideCell('价格', ' gridSpan="2"')}${across}${slideCell('库存', ' rowSpan="2"')}</a:tr>
<a:tr>${down}${slideCell('线上')}${slideCell('门店')}${down}</a:tr><a:tr>${slideCell('东街', ' rowSpan="2"')}${slideCell('9')}${slideCell('10')}${slideCell('3')}</a:tr>
<a:tr>${down}${slideCell('8', ' gridSpan="2"')}${across}${slideCell('2')}</a:tr></a:tbl>`,
  })
}
/**
 * Here the covered cells are absent, and only the list of joined ranges after the rows tells of
 * them. Row 3 is left out as well, and must not split the table.
 */
const joinedWorkbook = () => {
  const text = (place: string, value: string) => `<c r="${place}" t="inlineStr"><is><t>${value}</t></is></c>`
  const number = (place: string, value: string) => `<c r="${place}"><v>${value}</v></c>`
  return workbook(`<row r="1">${text('A1', '店')}${text('B1', '价格')}${text('D1', '库存')}</row>
<row r="2">${text('B2', '线上')}${text('C2', '门店')}</row><row r="4">${text('A4', '东街')}${number('B4', '9')}${number('C4', '10')}${number('D4', '3')}</row>
<row r="5">${number('B5', '8')}${number('C5', '65.900000000000006')}${number('D5', '2')}</row>
<mergeCells><mergeCell ref="A1:A2"/><mergeCell ref="B1:C1"/><mergeCell ref="D1:D2"/><mergeCell ref="A4:A5"/></mergeCells>`)
}

/**
 * The tab and the line break each become one space, and the special hyphen a plain one: "2022 100
 * A-1".
 */
const COLUMNS = '<w:p><w:t>2022</w:t><w:tab/><w:t>100</w:t><w:br/><w:t>A</w:t><w:noBreakHyphen/><w:t>1</w:t></w:p>'
/** As .NET writes it, with a Japanese text and its reading. */
const prefixedWorkbook = () =>
  zipOf({
    'xl/workbook.xml': '<x:sheet name="a" r:id="1"/>',
    'xl/_rels/workbook.xml.rels': '<Relationship Id="1" Target="/xl/worksheets/s.xml"/>',
    'xl/sharedStrings.xml': '<x:si><x:t>東京</x:t><x:rPh><x:t>トウキョウ</x:t></x:rPh></x:si>',
    'xl/worksheets/s.xml': '<x:row><x:c t="s"><x:v>0</x:v></x:c><x:c><x:v>7</x:v></x:c></x:row>',
  })

const TOO_LARGE = /^\[failed\] .* too large .* script/
const DAMAGED = /^\[failed\] .* damaged or encrypted .* script/

// Each maker runs inside its own test. An entity that the document defines stays as written, and
// "&#38;lt;" is decoded once, to "&lt;" and not on to "<". A value in a very distant column is
// refused as too large, yet an empty cell there is ignored. The swollen PDF may fail by size or by
// time, whichever comes first. The cut files lose their end, where a ZIP archive keeps its
// directory and a PDF its cross-reference table.
it.each<[string, () => Uint8Array, RegExp]>([
  ['swollen.docx', () => word(new Uint8Array(65 * 1024 * 1024)), TOO_LARGE],
  ['unclosed.docx', () => word(`${'<w:p>'.repeat(500_000)}<w:t>still here`), /\tstill here$/],
  ['entities.docx', () => word('<!DOCTYPE d [<!ENTITY a "<w:p>">]><w:p><w:t>&a;&#38;lt;</w:t></w:p>'), /\t&a;&lt;$/],
  ['swollen.pdf', swollenPdf, /^\[failed\] .* (too large|took too long) .* script/],
  ['far-cell.xlsx', () => workbook('<row><c r="ZZZZZZZ1"><v>1</v></c></row>'), TOO_LARGE],
  ['far-blank.xlsx', () => workbook('<row><c><f>A2</f></c><c r="ZZZZZZZ1"/></row>'), /## a>b\n.*\n.*\t\| A2 \|\n/],
  ['rows.xlsx', () => workbook('<row><c><v>1</v></c></row>'.repeat(5_001)), TOO_LARGE],
  ['notes.docx', wordWithNote, WITH_NOTE],
  ['joined.docx', joinedWord, JOINED],
  ['joined.pptx', joinedSlide, JOINED],
  ['joined.xlsx', joinedWorkbook, JOINED],
  ['rounded.xlsx', joinedWorkbook, /\| 8 \| 65\.9 \| 2 \|/],
  ['columns.docx', () => word(COLUMNS), /\t2022 100 A-1$/],
  ['prefixed.xlsx', prefixedWorkbook, /\t\| 東京 \| 7 \|\n/],
  ['changed.docx', changedWord, DAMAGED],
  ['cut.pptx', () => readFileSync(made('slides.pptx')).subarray(0, 40_000), DAMAGED],
  ['cut.pdf', () => readFileSync(made('chromium.pdf')).subarray(0, 9_000), DAMAGED],
  ['none.pdf', () => new Uint8Array(), /^\[failed\] .* is empty/],
  ['locked.docx', () => Buffer.from('d0cf11e0a1b11ae1'.padEnd(64, '0'), 'hex'), /^\[failed\] .* is encrypted/],
  ['scan.pdf', () => pdfOf(['0 0 9 9 re f']), /^\[failed\] .* holds no text/],
])('comes to an end with %s', async (name, make, answer) => {
  expect(await bed.run(readTool, { file_path: write(name, make()) })).toMatch(answer)
})

// The first worker never ends and meets the limit of 100 ms. The second prints HOME as undefined,
// which shows that this variable is not passed on to it. The third writes 5 million characters,
// more than is accepted.
it.each([
  ['setInterval(() => {}, 1_000)', 100, 'Excel 本地解析子进程超时'],
  ['console.error("boom", process.env.HOME); process.exitCode = 1', 60_000, '（退出码 1）：boom undefined'],
  ['console.log("x".repeat(5e6))', 60_000, '请拆分表格'],
])('says what became of a worker that does %s', async (source, timeoutMs, message) => {
  // The replaced script never opens the document, so "a.xlsx" need not exist.
  const options = { script: write('worker.cjs', source), timeoutMs }
  await expect(extractDocumentInChildProcess('a.xlsx', options)).rejects.toThrow(message)
})
