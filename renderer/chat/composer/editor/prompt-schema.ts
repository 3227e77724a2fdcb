import { type Attribute, Node } from '@tiptap/core'
import type { Node as ContentNode } from '@tiptap/pm/model'
import { createChipElement } from './chip-view'
import { type ChipFields, chipToken } from './prompt-text'

// When a line is emptied, Chromium puts the text outside the prompt for a moment; its line feeds must survive there too.
const PromptDocument = Node.create({ name: 'doc', topNode: true, content: 'prompt', whitespace: 'pre' })

const Text = Node.create({ name: 'text' })

/** One run of text and chips. A line break is a line feed in the text, so what is read out is what was typed. */
const Prompt = Node.create({
  name: 'prompt',
  content: '(text | chip)*',
  whitespace: 'pre',
  renderHTML: () => ['div', 0],
})

const chipAttributes: Record<keyof ChipFields, Attribute> = {
  mentionType: { default: 'skill' },
  mentionTitle: { default: '' },
  mentionId: { default: null },
  mentionKind: { default: null },
  mentionSource: { default: null },
  mentionSlug: { default: null },
  mentionCode: { default: null },
  mentionIcon: { default: null },
}

const Chip = Node.create({
  name: 'chip',
  inline: true,
  atom: true,
  selectable: false,
  addAttributes: () => chipAttributes,
  renderHTML: ({ node }) => ['span', chipFields(node).mentionTitle],
  addNodeView:
    () =>
    ({ node }) => ({ dom: createChipElement(chipFields(node)) }),
})

export const promptNodes = [PromptDocument, Prompt, Text, Chip]

// The attributes of a chip are declared above, one for each field.
export const chipFields = (node: ContentNode) => node.attrs as ChipFields

/** The text with each chip as its token. */
export const readText = (node: ContentNode): string =>
  node.textBetween(0, node.content.size, '', leaf => chipToken(chipFields(leaf)))
