import type { ChainedCommands, Editor } from '@tiptap/core'

interface Block {
  label: string
  isActive: (editor: Editor) => boolean
  toggle: (chain: ChainedCommands) => ChainedCommands
}

const heading = (level: 1 | 2 | 3): Block => ({
  label: `标题 ${level}`,
  isActive: editor => editor.isActive('heading', { level }),
  toggle: chain => chain.toggleHeading({ level }),
})

const block = (label: string, name: string, toggle: Block['toggle']): Block => ({
  label,
  isActive: editor => editor.isActive(name),
  toggle,
})

/** In the order of the select, which is also the order in which they are told apart. */
export const BLOCKS = {
  paragraph: block('正文', 'paragraph', chain => chain.setParagraph()),
  h1: heading(1),
  h2: heading(2),
  h3: heading(3),
  bullet: block('项目列表', 'bulletList', chain => chain.toggleBulletList()),
  ordered: block('编号列表', 'orderedList', chain => chain.toggleOrderedList()),
  task: block('任务列表', 'taskList', chain => chain.toggleTaskList()),
  quote: block('引用', 'blockquote', chain => chain.toggleBlockquote()),
  code: block('代码块', 'codeBlock', chain => chain.toggleCodeBlock()),
}

export type KnowledgeBlockType = keyof typeof BLOCKS

const TYPES = Object.keys(BLOCKS) as KnowledgeBlockType[]

export const BLOCK_OPTIONS = TYPES.map(value => ({ value, label: BLOCKS[value].label }))

/** Lists and quotes hold paragraphs, so a paragraph is what is nothing else. */
export const currentBlockType = (editor: Editor): KnowledgeBlockType =>
  TYPES.find(type => type !== 'paragraph' && BLOCKS[type].isActive(editor)) ?? 'paragraph'

/** Unlike the toolbar's buttons, this never switches a block off. */
export function applyBlockType(editor: Editor, type: KnowledgeBlockType) {
  if (currentBlockType(editor) !== type) BLOCKS[type].toggle(editor.chain().focus()).run()
}
