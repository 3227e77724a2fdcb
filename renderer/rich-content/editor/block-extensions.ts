import { TaskItem, TaskList } from '@tiptap/extension-list'
import { Markdown } from '@tiptap/markdown'
import { StarterKit } from '@tiptap/starter-kit'
import { CodeBlockNode } from './code-block-node'
import { LatexBlockNode, MermaidBlockNode, richBlockInteractions } from './rich-block-nodes'
import { SlashCommands } from './slash-menu'

/** The kit's blocks and its slash menu, with all that their commands need, for an editor that stores Markdown. */
export const blockExtensions = () => [
  StarterKit.configure({ codeBlock: false, underline: false, link: { openOnClick: false } }),
  TaskList,
  TaskItem.configure({ nested: true }),
  Markdown,
  CodeBlockNode,
  MermaidBlockNode,
  LatexBlockNode,
  richBlockInteractions,
  SlashCommands,
]
