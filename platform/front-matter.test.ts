import { expect, it } from 'vitest'
import { splitFrontMatter } from './front-matter'

it.each([
  ['---\nname: Mail\nglobs: ["*.md"]\n---\nText\n---\n', { name: 'Mail', globs: ['*.md'] }, 'Text\n---\n'],
  ['\uFEFF---\r\nname: Mail\r\n---\r\nText', { name: 'Mail' }, 'Text'],
  ['---\n---\nText\n---\nmore', {}, 'Text\n---\nmore'],
  ['---\nname: Mail\n---', { name: 'Mail' }, ''],
  ['Text\n---\nname: Mail\n---\n', {}, 'Text\n---\nname: Mail\n---\n'],
  ['---js\n({ name: process.exit() })\n---\n', {}, '---js\n({ name: process.exit() })\n---\n'],
])('splits %j', (text, frontMatter, body) => {
  expect(splitFrontMatter(text)).toEqual({ frontMatter, body })
})

it('fails for fields that cannot be read', () => {
  expect(() => splitFrontMatter('---\nname: "Mail\n---\n')).toThrow()
  expect(() => splitFrontMatter('---\n- Mail\n---\n')).toThrow('named fields')
  expect(() => splitFrontMatter('---\nname: Mail\n\tglobs: []\n---\n')).toThrow('at line 3,')
})

it('refuses fields that would take seconds to read', () => {
  const fields = Array.from({ length: 30_000 }, (_, index) => `key${index}: 1`).join('\n')
  expect(() => splitFrontMatter(`---\n${fields}\n---\nText`)).toThrow('larger than 64 KB')
})
