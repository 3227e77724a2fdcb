import { expect, it } from 'vitest'
import { chunkMarkdownForSearch } from './chunking'
import { splitMarkdownSections } from './markdown-sections'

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
  expect(chunkMarkdownForSearch(`${run(900)}。  ${run(900)}`).map(({ charEnd }) => charEnd)).toEqual([903, 1_803])
  expect(chunkMarkdownForSearch(`# A\n\n# A${' '.repeat(1_500)}\n\nrest`).length).toBe(2)
})
