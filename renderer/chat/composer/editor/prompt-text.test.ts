/*
 * Checks how a prompt is split into text and chips, how the chips are written back as tokens, and
 * how two edits of one text are merged. The reading cases share a small index with one skill and
 * one artifact, so tokens outside it show what happens to unknown items.
 */
import { describe, expect, it } from 'vitest'
import type { MentionItem } from '../pickers/mention-items'
import { CHIP_SPACE, chipToken, joinEdits, readPrompt } from './prompt-text'

const skill = { slug: 'pdf', name: 'pdf', description: '' }
const items = new Map<string, MentionItem>([
  ['skill:pdf', { type: 'skill', key: 'skill:pdf', label: 'PDF 处理', description: '', searchText: '', skill }],
  [
    'artifact:a1',
    {
      type: 'artifact',
      key: 'artifact:a1',
      label: '报告.pdf',
      description: '',
      searchText: '',
      artifact: { artifactId: 'a1', title: '报告.pdf', kind: 'pdf', source: 'material' },
    },
  ],
])

/**
 * A chip becomes a one-element array, so it can't be mistaken for plain text with the same words.
 */
const show = (text: string) =>
  readPrompt(text, items).map(part => (typeof part === 'string' ? part : [part.mentionTitle]))
const write = (text: string) =>
  readPrompt(text, items)
    .map(part => (typeof part === 'string' ? part : chipToken(part)))
    .join('')

describe('readPrompt', () => {
  it.each([
    ['plain text\n\nwith lines', ['plain text\n\nwith lines']],
    ['用 [skill:pdf] 处理', ['用 ', ['PDF 处理'], CHIP_SPACE, ' 处理']],
    ['[skill:unknown/one]', [['unknown/one'], CHIP_SPACE]],
    // Only the partner's own agents can be run.
    ['[agent:weekly] [skill:pdf]', ['[agent:weekly] ', ['PDF 处理'], CHIP_SPACE]],
    ['[app:A1|name=]', [['A1'], CHIP_SPACE]],
    ['[artifact:x|title=a|kind=video]', ['[artifact:x|title=a|kind=video]']],
  ])('%s', (text, parts) => expect(show(text)).toEqual(parts))

  it('writes what it read, with one space behind each chip however often', () => {
    // The artifact is in the index, so its current label replaces `old`, and its source is added.
    const once = write('[artifact:a1|title=old|kind=pdf][app:A1|name=%7C%5D%3D%25]')
    expect(once).toBe(
      `[artifact:a1|title=%E6%8A%A5%E5%91%8A.pdf|kind=pdf|source=material]${CHIP_SPACE}[app:A1|name=%7C%5D%3D%25]${CHIP_SPACE}`,
    )
    expect(write(once)).toBe(once)
  })
})

// In the third row `before` is empty, which every text ends with, so the composed words go behind
// `old`. In the last row `a` stands at neither end, and the outside text wins.
it.each([
  ['a', 'a你好', 'old\na', 'old\na你好'],
  ['a', 'a你好', 'a[skill:pdf]', 'a你好[skill:pdf]'],
  ['', '你好', 'old', 'old你好'],
  ['a', 'a你好', '全新的文字', '全新的文字'],
])('joinEdits(%j, %j, %j)', (before, composed, outside, joined) =>
  expect(joinEdits(before, composed, outside)).toBe(joined),
)
