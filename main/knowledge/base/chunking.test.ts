/*
 * Pins down where sections begin and how they are cut into chunks, with exact offsets into the
 * whole page. The chunk cases use the default sizes, so changing those changes the expected
 * numbers.
 */
import { expect, it } from 'vitest'
import { chunkMarkdownForSearch } from './chunking'
import { splitMarkdownSections } from './markdown-sections'

// Offsets include the skipped front matter: in the second case 5 + 6 + 6 + 2 = 19. In the last
// case three backticks don't close a fence of four, so `# no` is no heading, but the line with
// `js` does, and `# A` counts at 21.
it.each<[string, [path: string, start: number][]]>([
  ['---\ntitle: a\n---\n\n', []],
  [
    '---\r\na: b\r\n--- \r\n\r\n lead\r\n# A\r\ntext',
    [
      ['', 19],
      ['# A', 26],
    ],
  ],
  [
    '---\na\n----\n# A',
    [
      ['', 0],
      ['# A', 11],
    ],
  ],
  [
    '# A\n### C\n## B',
    [
      ['# A', 0],
      ['# A > ### C', 4],
      ['# A > ## B', 10],
    ],
  ],
  [
    '````\n```\n# no\n````js\n# A',
    [
      ['', 0],
      ['# A', 21],
    ],
  ],
])('finds the sections of %j', (page, sections) => {
  expect(splitMarkdownSections(page).map(({ headingPath, charStart }) => [headingPath, charStart])).toEqual(sections)
})

/**
 * Consecutive characters without any separator, so each slice can be told from the others.
 */
const run = (length: number, first = 0x4e00) =>
  Array.from({ length }, (_, place) => String.fromCharCode(first + place)).join('')

it('leaves a heading alone, slices what has no separator, and overlaps', () => {
  const text = run(2_500)
  expect(chunkMarkdownForSearch(`# A\n${text}`)).toMatchObject([
    { text: '# A', charStart: 0, charEnd: 3 },
    { text: `# A\n\n${text.slice(0, 1_500)}`, charStart: 1, charEnd: 1_504, oversized: false },
    { text: `${text.slice(1_340, 1_500)}\n\n${text.slice(1_500)}`, charStart: 1_344, charEnd: 2_504 },
  ])
})

it('packs paragraphs and sentences, and adds a small rest to the chunk before it', () => {
  const [a, b, c, d] = [0, 1, 2, 3].map(number => run(400, 0x4e00 + 400 * number))
  expect(chunkMarkdownForSearch(['# A', a, b, c, d].join('\n\n')).map(({ text }) => text)).toEqual([
    `# A\n\n${a}\n\n${b}`,
    `${b?.slice(-160)}\n\n${c}\n\n${d}`,
  ])
  // The sentence ends after its two spaces, at 900 + 1 + 2 = 903, although they are trimmed from
  // the text.
  expect(chunkMarkdownForSearch(`${run(900)}。  ${run(900)}`).map(({ charEnd }) => charEnd)).toEqual([903, 1_803])
  expect(chunkMarkdownForSearch(`# A\n\n# A${' '.repeat(1_500)}\n\nrest`).length).toBe(2)
})

it('names the cells of each row, and leaves a line of plain text alone', () => {
  // The cells get their names from the row below the dashes, and the empty cell is left out.
  const table = '| 清单 | 列 2 |\n| --- | --- |\n| 品名 | 数量 |\n| 茶\\|杯 | 3 |\n| 壶 |  |'
  expect(chunkMarkdownForSearch(`# A\n\n见表：\n${table}\n完`)[0]?.text).toBe(
    '# A\n\n见表：\n| 清单 | 列 2 |\n| 品名 | 数量 |\n| 品名: 茶|杯 | 数量: 3 |\n| 品名: 壶 |\n\n完',
  )
  const cells = '# a\n\n品名;说明\n壶;"两行\n和 ""引号"""\n杯;1;2'
  expect(chunkMarkdownForSearch(cells, 'separated-cells')).toMatchObject([
    { headingPath: '# a', text: '| 品名 | 说明 |\n| 品名: 壶 | 说明: 两行 和 "引号" |\n| 品名: 杯 | 说明: 1 | 2 |' },
  ])
  // In plain text `# two` opens no section, yet the first line still gives the heading path.
  const sections = chunkMarkdownForSearch('# a\n\none\n# two\nthree', 'plain').map(({ headingPath }) => headingPath)
  expect(sections).toEqual(['# a'])
})
