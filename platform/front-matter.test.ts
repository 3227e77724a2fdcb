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

it.each([
  ['keys', Array.from({ length: 30_000 }, (_, index) => `key${index}: 1`).join('\n'), 'larger than 64 KB'],
  ['list entries', `list:\n${'-\n'.repeat(30_000)}`, 'too many fields'],
  ['lists in lists', `list: ${'['.repeat(65_000)}`, 'nested too deeply'],
  ['fields in fields', `field: ${'{a: '.repeat(16_000)}`, 'nested too deeply'],
  ['entries in entries', `list:\n${'- '.repeat(30_000)}`, 'nested too deeply'],
])('refuses %s that would take seconds to read', (_, fields, reason) => {
  expect(() => splitFrontMatter(`---\n${fields}\n---\nText`)).toThrow(reason)
})

it('reads a long text and a long list', () => {
  const [text, names] = ['One line.\n  '.repeat(4_000), Array.from({ length: 1_000 }, (_, index) => `name${index}`)]
  const { frontMatter } = splitFrontMatter(`---\ndescription: |\n  ${text}\nnames: [${names.join()}]\n---\n`)
  expect(frontMatter).toMatchObject({ description: expect.stringMatching(/^One line\./), names })
})
