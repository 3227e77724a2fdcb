import { closeHistory } from '@tiptap/pm/history'
import { Fragment, type Node, type Schema, Slice } from '@tiptap/pm/model'
import { type EditorState, TextSelection, type Transaction } from '@tiptap/pm/state'
import { type InlineTrigger, readInlineTrigger } from '../pickers/inline-trigger'
import type { MentionItem } from '../pickers/mention-items'
import { chipFields, readText } from './prompt-schema'
import { CHIP_SPACE, type ChipFields, chipKey, type MentionIndex, toChip } from './prompt-text'

// Changes of the prompt, as pure functions of the editor's state. The prompt is the only child of the document, so its
// content begins at 1.

/** Where a marker stands, with what was typed after it. */
export interface PlacedTrigger extends InlineTrigger {
  from: number
}

const OBJECT = '\ufffc'

export function findTrigger({ selection }: EditorState): PlacedTrigger | undefined {
  if (!(selection instanceof TextSelection) || !selection.empty) return undefined
  const { $from, from } = selection
  const text = $from.parent.textBetween(0, $from.parentOffset, '', OBJECT)
  const trigger = readInlineTrigger(text.slice(text.lastIndexOf(OBJECT) + 1))
  return trigger && { ...trigger, from: from - trigger.query.length - 1 }
}

export const promptContent = (schema: Schema, parts: readonly (string | ChipFields)[]): Fragment =>
  Fragment.fromArray(parts.map(part => (typeof part === 'string' ? schema.text(part) : chipNode(schema, part))))

const chipNode = (schema: Schema, chip: ChipFields): Node => schema.node('chip', chip)

/** Replaces only what differs, so that the caret stays where somebody types. */
export function replacePrompt(state: EditorState, next: Fragment): Transaction | undefined {
  const { content } = promptOf(state)
  const start = content.findDiffStart(next)
  const end = content.findDiffEnd(next)
  if (start === null || !end) return undefined
  // In "aa" and "aaa" both ends claim the same letters.
  const overlap = Math.max(0, start - Math.min(end.a, end.b))
  const change = new Slice(next.cut(start, end.b + overlap), 0, 0)
  return closeHistory(state.tr.replace(1 + start, 1 + end.a + overlap, change))
}

/** Gives the chips the names that their things have now. */
export function relabelChips(state: EditorState, items: MentionIndex): Transaction | undefined {
  const { tr } = state
  state.doc.descendants((node, place) => {
    if (node.type.name !== 'chip') return
    const chip = chipFields(node)
    const label = items.get(chipKey(chip))?.label
    if (label !== undefined && label !== chip.mentionTitle) tr.setNodeAttribute(place, 'mentionTitle', label)
  })
  return tr.docChanged ? tr.setMeta('addToHistory', false) : undefined
}

/** Puts a chip in place of a marker and its query; nothing when they are no longer there. */
export function replaceTrigger(state: EditorState, trigger: PlacedTrigger, item: MentionItem): Transaction | undefined {
  const { from, kind, query } = trigger
  const to = from + 1 + query.length
  const written = `${kind === 'skill' ? '/' : '@'}${query}`
  if (to > state.doc.content.size - 1 || state.doc.textBetween(from, to, '', OBJECT) !== written) return undefined
  return insertChip(state.tr, from, to, item)
}

/** Puts a chip at the caret, in place of what is selected. */
export function insertAtCaret(state: EditorState, item: MentionItem): Transaction {
  const from = Math.max(1, state.selection.from)
  const to = Math.min(state.doc.content.size - 1, state.selection.to)
  const tr = state.tr.delete(from, to)
  const hasText = readText(tr.doc).trim() !== ''
  if (hasText) tr.insertText(CHIP_SPACE, from)
  const place = hasText ? from + 1 : from
  return insertChip(tr, place, place, item)
}

function insertChip(tr: Transaction, from: number, to: number, item: MentionItem): Transaction {
  const { schema } = tr.doc.type
  tr.replaceWith(from, to, [chipNode(schema, toChip(item)), schema.text(CHIP_SPACE)])
  return closeHistory(tr.setSelection(TextSelection.create(tr.doc, from + 2)).scrollIntoView())
}

export const promptOf = (state: EditorState): Node => state.doc.child(0)
