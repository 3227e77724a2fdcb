/*
 * Checks the prompt's edits on bare editor states, without a view or DOM. `stateOf` turns a string
 * with a caret mark into a state, the function under test yields a transaction, and `show` turns
 * the applied result back into such a string. Expectations therefore cover text, chips and caret
 * at once.
 */
import { getSchema } from '@tiptap/core'
import { EditorState, TextSelection } from '@tiptap/pm/state'
import { describe, expect, it } from 'vitest'
import type { MentionItem } from '../pickers/mention-items'
import { findTrigger, insertAtCaret, promptContent, relabelChips, replacePrompt, replaceTrigger } from './prompt-edits'
import { promptNodes, readText } from './prompt-schema'
import { CHIP_SPACE, readPrompt } from './prompt-text'

const schema = getSchema(promptNodes)
const item: MentionItem = {
  type: 'skill',
  key: 'skill:pdf',
  label: 'PDF 处理',
  description: '',
  searchText: '',
  skill: { slug: 'pdf', name: 'pdf', description: '' },
}
const items = new Map([[item.key, item]])
const contentOf = (text: string) => promptContent(schema, readPrompt(text, items))

/** "^" stands for the caret. */
function stateOf(marked: string) {
  const [before = '', after = ''] = marked.split('^')
  const doc = schema.node('doc', null, schema.node('prompt', null, contentOf(before + after)))
  // The prompt's opening takes one position, hence the 1. A chip counts as a single position
  // however long its token is, so the offset comes from the parsed content, not from the string.
  return EditorState.create({ doc, selection: TextSelection.create(doc, 1 + contentOf(before).size) })
}
const show = ({ doc, selection }: EditorState) =>
  [doc.slice(1, selection.from), doc.slice(selection.from, doc.content.size - 1)]
    .map(({ content }) => readText(schema.node('prompt', null, content)))
    .join('^')

describe('text from elsewhere', () => {
  it.each([
    ['新的^话', '旧的\n新的话', '旧的\n新的^话'],
    ['写到^一半', '写到一半 [skill:pdf]', `写到^一半 [skill:pdf]${CHIP_SPACE}`],
    ['aa^', 'aaa', 'aaa^'],
    ['说完了^', '', '^'],
  ])('%s becomes %j and the caret stays', (before, text, after) => {
    const state = stateOf(before)
    // For "aa" to "aaa" the common start is 2 and the ends are 0 and 1, giving an overlap of 2: a
    // single "a" goes in at position 3, and the caret moves behind it.
    const change = replacePrompt(state, contentOf(text))
    expect(change && show(state.apply(change))).toBe(after)
  })
})

it('puts a chip in place of exactly the marker and its query', () => {
  const state = stateOf('看 /pd^后面')
  const trigger = findTrigger(state)
  // The caret is at 6; minus two letters of query and one for the marker gives 3.
  expect(trigger).toEqual({ kind: 'skill', query: 'pd', from: 3 })
  const change = trigger && replaceTrigger(state, trigger, item)
  expect(change && show(state.apply(change))).toBe(`看 [skill:pdf]${CHIP_SPACE}^后面`)
  // The marker would end at 6, beyond this shorter prompt, so nothing may be replaced.
  expect(trigger && replaceTrigger(stateOf('别的^'), trigger, item)).toBeUndefined()
})

it.each([
  ['^', `[skill:pdf]${CHIP_SPACE}^`],
  ['^字', `${CHIP_SPACE}[skill:pdf]${CHIP_SPACE}^字`],
])('puts a chip at the caret of %j', (before, after) => {
  // Only a prompt that already has text gets a space in front of the chip.
  const state = stateOf(before)
  expect(show(state.apply(insertAtCaret(state, item)))).toBe(after)
})

it('renames chips in place', () => {
  const state = stateOf('[skill:pdf]^')
  // With labels unchanged there is no transaction at all, so nothing needs dispatching.
  expect(relabelChips(state, items)).toBeUndefined()
  const change = relabelChips(state, new Map([[item.key, { ...item, label: '新名字' }]]))
  expect(change?.doc.firstChild?.firstChild?.attrs.mentionTitle).toBe('新名字')
})
