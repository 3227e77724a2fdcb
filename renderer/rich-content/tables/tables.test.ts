/*
 * Checks the table code from the text of a fence to the exported bytes. Fence text and data files
 * are joined into one source, cell values are read as numbers or dates, rows are sorted and
 * grouped, and the result is written as Markdown, CSV or a workbook. Each case passes plain values
 * and compares what comes back, without drawing anything. The workbook case unpacks the zip again
 * and compares the sheet's XML literally, so a change to a style number or to the order of
 * attributes shows up here.
 */
import { strFromU8, unzipSync } from 'fflate'
import { describe, expect, it } from 'vitest'
import { colAlign, isNumericValue, readNumber, type TableColumn } from './cell-values'
import { tableToCsv, tableToMarkdown } from './export-text'
import { bucketValue, computeDateGranularities, computeGranularityOptions, readDate } from './grouping'
import { groupRows, nextSort, sortRows } from './sort-and-group'
import { joinTable, parseDataFile, parseTableFence } from './table-source'
import { buildWorkbook, colIndexToLetter } from './workbook'

/**
 * The label equals the key, so the header of an export can be foretold from the key alone.
 */
const column = (key: string, type?: string): TableColumn => ({ key, label: key, type })
const DAY = 86_400_000

describe('a table', () => {
  // Without a source, columns must be a list, and a missing or object value is refused. JSON that
  // breaks off, as in an answer still being written, gives undefined instead of throwing.
  it.each([
    ['{"columns":[],"rows":[]}', true],
    ['{"src":"/a.json"}', true],
    ['{"src":""}', false],
    ['{"rows":[]}', false],
    ['{"columns":{},"rows":[]}', false],
    ['[1]', false],
    ['{"columns":[],"rows":[{"a":', false],
  ])('%s', (code, expected) => expect(parseTableFence(code) !== undefined).toBe(expected))

  it('takes rows from its file, and columns and names where the fence has none', () => {
    // The fence below has rows of its own, yet those of the file win. Its null title gives way to
    // the title of the file.
    const file = { title: 'File', columns: [{ key: 'b' }], rows: [{ b: 1 }] }
    const source = joinTable({ src: '/a', title: null, rows: [{ a: 1 }] }, file)
    expect([source.textOf('title'), source.columns[0]?.key, source.rows]).toEqual(['File', 'b', [{ b: 1 }]])
    // A data file may be a bare list of rows. The columns then come from the fence.
    const named = joinTable({ src: '/a', title: '', columns: [{ key: 'a' }] }, parseDataFile('[{"a":1}]', ''))
    expect([named.textOf('title'), named.columns[0]?.key, named.rows]).toEqual(['', 'a', [{ a: 1 }]])
  })

  it('refuses what is no table', () => {
    // The second argument is the message for valid JSON that holds no table. Broken JSON has a
    // message of its own.
    expect(() => parseDataFile('42', 'foreign')).toThrow('foreign')
    expect(() => parseDataFile('{', 'foreign')).toThrow('Failed to parse data file as JSON')
    // A row that is null is refused while joining, before sorting or drawing could read a field of
    // it.
    expect(() => joinTable({ columns: [{ key: 'a' }], rows: [null] })).toThrow()
  })
})

// Stricter than Number(), which would turn the empty text and null into 0, true into 1 and '0x10'
// into 16. Surrounding blanks and exponents are accepted, thousands separators are not.
it.each([
  [' 12 ', 12],
  ['-1.5e3', -1500],
  ['1,200', undefined],
  ['', undefined],
  ['0x10', undefined],
  [true, undefined],
  [null, undefined],
])('%o reads as the number %o', (value, expected) => expect(readNumber(value)).toBe(expected))

// This is another rule than that of readNumber: currency signs, percent signs and commas pass
// here, while an exponent or a surrounding blank does not.
it('aligns like numbers what looks like one', () => {
  expect(['$1,234.50', '-12%', '€5', '5.'].every(isNumericValue)).toBe(true)
  expect(['1e5', '+5', '1.2.3', '', ' 5', true].some(isNumericValue)).toBe(false)
  // An alignment given for the column goes before the one that follows from its type.
  expect([colAlign('percent', undefined), colAlign('formula', undefined), colAlign('text', 'right')]).toEqual([
    'right',
    'left',
    'right',
  ])
})

describe('sorting', () => {
  // The third click on the same column leads back to no sort at all, which is the order the rows
  // came in.
  it('goes up, down and back, and starts anew at another column', () => {
    const up = nextSort(undefined, 'a')
    const down = nextSort(up, 'a')
    expect([up?.direction, down?.direction, nextSort(down, 'a')]).toEqual(['asc', 'desc', undefined])
    expect(nextSort(down, 'b')).toEqual({ key: 'b', direction: 'asc' })
  })

  // Descending is not the ascending list reversed: null and undefined stay last both ways. The
  // text '9' counts as a number and lands between 2 and 10, while '1x' is sorted among the texts.
  it.each([
    ['asc', [2, '9', 10, '1x', 'b', null, undefined]],
    ['desc', ['b', '1x', 10, '9', 2, null, undefined]],
  ] as const)('%s puts numbers by value, texts by letters, nothing last', (direction, expected) => {
    const rows = [10, null, '1x', '9', 'b', undefined, 2].map(a => ({ a }))
    expect(sortRows(rows, column('a'), direction).map(({ a }) => a)).toEqual(expected)
  })

  it('keeps the order of equal rows, and does not take a field from the language', () => {
    // Neither row has a field of this name, but plain property access would find the one inherited
    // from Object.prototype. Descending must not turn equal rows around either.
    const rows = [{ id: 1 }, { id: 2 }]
    expect(sortRows(rows, column('constructor'), 'desc')).toEqual(rows)
  })
})

describe('grouping', () => {
  it('keeps groups in the order of their first rows', () => {
    // The second 'b' joins the group that the first one opened, so b has two rows and stays ahead
    // of a.
    const groups = groupRows(
      ['b', 'a', 'b'].map(name => ({ name })),
      ({ name }) => String(name),
    )
    expect(groups.map(({ label, rows }) => `${label}${rows.length}`)).toEqual(['b2', 'a1'])
  })

  // Times are milliseconds. What is offered depends on the span between them: two equal times
  // leave only the fine steps, two years drop the hour, and a single time offers all four.
  it.each([
    [[0], 'Hour Day Month Year'],
    [[5, 5], 'Hour Day'],
    [[0, 60 * DAY], 'Hour Day Month'],
    [[0, 730 * DAY], 'Day Month Year'],
  ])('dates %j offer %s', (times, expected) =>
    expect(
      computeDateGranularities(times)
        .map(({ label }) => label)
        .join(' '),
    ).toBe(expected),
  )

  it('offers round widths for numbers that differ', () => {
    // Gives undefined when the column has no entry in the map, which means that no choice of width
    // is offered.
    const options = (type: string, values: unknown[]) =>
      computeGranularityOptions({ columns: [column('a', type)], rows: values.map(a => ({ a })) }).get('a')
    // '0.3' is read as a number and 'x' is passed over, so the widths fit a range from 0.01 to
    // 0.3.
    expect(options('percent', [0.01, '0.3', 'x'])?.map(({ label, value }) => `${label} ${value}`)).toEqual([
      'Exact exact',
      '10% 0.1',
      '5% 0.05',
      '2% 0.02',
    ])
    expect(options('currency', [0, 9000])?.[1]).toEqual({ label: '$5K', value: '5000' })
    // Equal numbers, a single number and a column of texts leave nothing to divide.
    expect([options('number', [3, 3]), options('number', [3]), options('text', [1, 2])]).toEqual([
      undefined,
      undefined,
      undefined,
    ])
  })

  // A bucket includes its lower bound and is rounded down, so -5 by 50 falls into -50 to 0. The
  // second case guards against rounding errors: 0.15 / 0.05 is 2.9999999999999996 in floating
  // point, and a plain floor would put it into 10%–15%. Values that cannot be read keep their own
  // text as label.
  it.each([
    [0.152, 'percent', '0.05', '15%–20%'],
    [0.15, 'percent', '0.05', '15%–20%'],
    [1200, 'currency', '1000', '$1K–$2K'],
    [-5, 'number', '50', '-50–0'],
    [1.2, 'number', '0.5', '1–1.5'],
    [1_060, 'number', '50', '1.05K–1.1K'],
    [-1_500, 'currency', '500', '$-1.5K–$-1K'],
    [0.1062, 'percent', '0.005', '10.5%–11%'],
    [2_500_000_000, 'number', '1000000000', '2B–3B'],
    [0.152, 'percent', 'exact', '15.2%'],
    ['1,200', 'number', '50', '1,200'],
    [null, 'date', 'day', '—'],
    ['soon', 'date', 'day', 'soon'],
    ['2024-01-31', 'date', 'year', '2024'],
  ])('%o as %s by %s belongs to %s', (value, type, granularity, expected) =>
    expect(bucketValue(value, type, granularity)).toBe(expected),
  )

  it('reads a date without a time as that day', () => {
    // JavaScript takes a date without a time as midnight in UTC, which is still the day before in
    // zones west of Greenwich. The local day must be the written one.
    expect(new Date(readDate('2024-02-01') ?? 0).getDate()).toBe(1)
    expect(readDate('2024-02-01T10:00:00Z')).toBe(Date.UTC(2024, 1, 1, 10))
    // A bare number is no date, and neither is a text that has the shape of one but a month 13.
    expect([readDate('12'), readDate(null), readDate('2024-13-45T99:00')]).toEqual([undefined, undefined, undefined])
  })
})

describe('export', () => {
  const columns = [{ key: 'a', label: 'A|B' }, column('b')]

  it('writes texts that stay tables', () => {
    // The second row has no b, which must give an empty cell and not shift or shorten the line.
    const rows = [{ a: 'x|y\nz', b: true }, { a: 'say "hi", you' }]
    // A pipe would open another cell and a line break would end the row, so one is escaped and the
    // other becomes a br element.
    expect(tableToMarkdown(columns, rows)).toBe(
      '| A\\|B | b |\n| --- | --- |\n| x\\|y<br>z | true |\n| say "hi", you |  |',
    )
    // Only a field with a comma, a quote or a line break is quoted, and quotes inside are doubled.
    // The pipe in the header needs nothing.
    expect(tableToCsv(columns, rows)).toBe('A|B,b\r\n"x|y\nz",true\r\n"say ""hi"", you",')
  })

  it('hands no formula of a stranger to a spreadsheet', () => {
    // Drops the header and gives one text for each value, which works as long as no value contains
    // CRLF itself.
    const cells = (type: string, ...values: string[]) =>
      tableToCsv(
        [column('a', type)],
        values.map(a => ({ a })),
      )
        .split('\r\n')
        .slice(1)
    // These begin with a sign like a formula, but are amounts, a phone number or dashes, and must
    // come out without an apostrophe in front.
    const amounts = ['-1,200.50', '+86 138-0013-8000', '-3%', '---', '-1.5e3']
    expect(cells('text', ...amounts)).toEqual(amounts.map(text => (text.includes(',') ? `"${text}"` : text)))
    // The apostrophe makes a spreadsheet take the cell as text. A column declared as formula,
    // below, is written unchanged.
    expect(cells('text', '=1+1', '@a', "-1+cmd|'/C calc'!A0")).toEqual(["'=1+1", "'@a", "'-1+cmd|'/C calc'!A0"])
    expect(cells('formula', '=A1*2')).toEqual(['=A1*2'])
  })

  it('writes a workbook with numbers as numbers and texts that every program reads', () => {
    // One column for each type, with the type as key, so the rows below read as type and value.
    const typed = ['number', 'percent', 'boolean', 'badge', 'text'].map(type => column(type, type))
    const parts = unzipSync(
      buildWorkbook(typed, [
        { number: 0.152, percent: -0.5, boolean: 0, badge: 'Done', text: 'a\u0000\u0007 & <b>\ud800' },
        {},
        { number: '1,200', percent: 'x', boolean: 'false', badge: [1], text: 12345678901234567890n },
      ]),
    )
    // The order of the parts is compared too, with the content types first.
    expect(Object.keys(parts)).toEqual([
      '[Content_Types].xml',
      '_rels/.rels',
      'xl/workbook.xml',
      'xl/_rels/workbook.xml.rels',
      'xl/worksheets/sheet1.xml',
      'xl/styles.xml',
    ])
    // The opening of text cells is cut out to keep the expected lines short, though their closing
    // tags remain. The skipped first entry is the header row.
    const [, first, second, third] = strFromU8(parts['xl/worksheets/sheet1.xml'] ?? new Uint8Array())
      .replaceAll(' t="inlineStr"><is><t>', '>')
      .split('<row ')
      .slice(1)
    // The control characters and the lone surrogate are gone from the last cell, which has no
    // style attribute because its style is 0.
    expect(first).toBe(
      'r="2"><c r="A2" s="5" t="n"><v>0.152</v></c><c r="B2" s="3" t="n"><v>-0.5</v></c><c r="C2" s="8" t="n"><v>0</v></c><c r="D2" s="9">Done</t></is></c><c r="E2">a &amp; &lt;b&gt;</t></is></c></row>',
    )
    expect(second).toBe('r="3"></row>')
    // '1,200' stays a text but keeps the look of its column. The bigint is written as text with
    // all its digits, which a double could not hold.
    expect(third).toBe(
      'r="4"><c r="A4" s="5">1,200</t></is></c><c r="B4" s="4">x</t></is></c><c r="C4" s="7">Yes</t></is></c><c r="D4" s="11">[1]</t></is></c><c r="E4">12345678901234567890</t></is></c></row></sheetData></worksheet>',
    )
  })

  // The steps where another letter begins, and XFD, the last column that Excel knows.
  it.each([
    [0, 'A'],
    [26, 'AA'],
    [701, 'ZZ'],
    [16_383, 'XFD'],
  ])('column %d is %s', (index, letters) => expect(colIndexToLetter(index)).toBe(letters))
})
