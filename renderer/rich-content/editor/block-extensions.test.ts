/*
 * Sends Markdown through the editor's block extensions without an editor on screen, and compares
 * what comes out with what went in. CommonMark's own examples are judged by a second, independent
 * parser, so a mistake in reading can't hide behind the same mistake in writing. The other tables
 * pin down which node type takes which fence, and what the lookups of languages and slash commands
 * answer.
 */
import { createRequire } from 'node:module'
import { MarkdownManager } from '@tiptap/markdown'
import { Parser } from 'commonmark'
import { describe, expect, test } from 'vitest'
import { blockExtensions } from './block-extensions'
import { filterLanguageOptions, getLanguageLabel } from './code-languages'
import { filterSlashCommandItems } from './slash-commands'

const markdown = new MarkdownManager({ extensions: blockExtensions() })
/**
 * One round trip, from text to document and back. The text itself may change, as "~~~" comes back
 * as backticks, so the examples are compared by their code blocks.
 */
const rewrite = (text: string) => markdown.serialize(markdown.parse(text))

describe('fences', () => {
  // The package has no types.
  const { tests }: { tests: { section: string; number: number; markdown: string }[] } = createRequire(import.meta.url)(
    'commonmark-spec',
  )

  // Code blocks are leaves, so the walker passes each of them once. An indented one has no info,
  // and the editor writes it back as a fence without a language, hence both count as ''.
  function codeBlocksOf(text: string) {
    const blocks = []
    const walker = new Parser().parse(text).walker()
    for (let step = walker.next(); step; step = walker.next()) {
      const { type, info, literal } = step.node
      // The editor knows no difference between no line and one empty line.
      if (type === 'code_block') blocks.push({ info: info ?? '', code: literal?.replace(/\n$/, '') })
    }
    return blocks
  }

  test("CommonMark's examples hold the same code after the editor has read and written them", () => {
    const examples = tests.filter(({ section }) => section === 'Fenced code blocks')
    // Without the count, a renamed section would leave nothing to compare and the test would pass.
    expect(examples).toHaveLength(29)
    for (const { number, markdown: text } of examples)
      expect.soft(codeBlocksOf(rewrite(text)), `example ${number}`).toEqual(codeBlocksOf(text))
  })

  // In the third case the code holds three backticks, so the fence grows to four. Diagrams and
  // formulas come back under one name for their kind, while a code block keeps its language as it
  // was typed.
  test.each([
    ['```Mermaid\ngraph TD\n```', 'mermaidBlock', '```mermaid\ngraph TD\n```'],
    ['```math\na_1 < b\n```', 'latexBlock', '```latex\na_1 < b\n```'],
    ['~~~KaTeX\n```\n~~~', 'latexBlock', '````latex\n```\n````'],
    ['~~~TypeScript\na * b && <c>\n~~~', 'codeBlock', '```TypeScript\na * b && <c>\n```'],
  ])('%j is a %s', (text, type, written) => {
    expect(markdown.parse(text).content?.map(node => node.type)).toEqual([type])
    expect(rewrite(text)).toBe(written)
  })
})

// Ids are trimmed and put in lower case before the lookup. One that no option has is shown in that
// form, hence "unheard".
test.each([
  [' TypeScript ', 'Typescript'],
  ['tsx', 'TSX'],
  ['objective-c', 'Objective C'],
  ['Unheard', 'unheard'],
  [null, 'Plain text'],
])('the language %j is labelled %j', (language, label) => {
  expect(getLanguageLabel(language)).toBe(label)
})

// "yml" finds YAML by its alias and also the id of that name; YAML comes first as a priority
// language. Formulas have no option, since they are never code blocks.
test.each([
  ['yml', ['yaml', 'yml']],
  [' PLAIN', [null]],
  ['latex', []],
])('the filter %j finds the languages %j', (filter, values) => {
  expect(filterLanguageOptions(filter).map(option => option.value)).toEqual(values)
})

// "callout" and "fenced" stand in neither title, so the search has to look at more than titles.
test.each([
  ['list', ['Bullet List', 'Numbered List', 'Todo List']],
  [' Heading 2', ['Heading 2']],
  ['callout', ['Quote']],
  ['fenced', ['Code Block']],
  ['zzz', []],
])('"/%s" offers %j', (query, titles) => {
  expect(filterSlashCommandItems(query).map(item => item.title)).toEqual(titles)
})
