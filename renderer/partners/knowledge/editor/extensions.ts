import { type Editor, type EditorOptions, Extension, type JSONContent } from '@tiptap/core'
import { TaskItem, TaskList } from '@tiptap/extension-list'
import { TableKit } from '@tiptap/extension-table'
import { Placeholder } from '@tiptap/extensions'
import { Markdown } from '@tiptap/markdown'
import { StarterKit } from '@tiptap/starter-kit'
import { isRecord } from '../../../../common/is-record'
import type { EditorSnapshot } from '../document/document-draft'

/**
 * Behind the text comes the title. Who presses Tab there goes on writing, and would write over the name. Lists, tables
 * and code use the key first; Shift+Tab leads out.
 */
const TabStays = Extension.create({
  name: 'tabStays',
  priority: 1,
  addKeyboardShortcuts: () => ({ Tab: () => true }),
})

/** Only what Markdown can hold. Tables have no buttons: they are there so that pasted ones keep their columns. */
export const knowledgeExtensions = () => [
  StarterKit.configure({ underline: false, link: { openOnClick: false }, codeBlock: { enableTabIndentation: true } }),
  TaskList,
  TaskItem.configure({ nested: true, a11y: { checkboxLabel: item => `完成：${item.textContent}` } }),
  TableKit,
  Placeholder.configure({ placeholder: ({ editor }) => (editor.isEmpty ? '开始记录这份知识...' : '') }),
  Markdown.configure({ markedOptions: { gfm: true } }),
  TabStays,
]

/** A new document is stored without any paragraph, where no placeholder could stand. */
export function initialContent({
  contentJson,
  contentMarkdown,
}: EditorSnapshot): Pick<EditorOptions, 'content' | 'contentType'> {
  const blocks = isRecord(contentJson) && contentJson.type === 'doc' ? contentJson.content : undefined
  if (Array.isArray(blocks) && blocks.length > 0) return { content: { type: 'doc', content: blocks } }
  return contentMarkdown ? { content: contentMarkdown, contentType: 'markdown' } : { content: '' }
}

/** Reads the text as it is now, at any later time: also when the editor is gone. */
export function editorSnapshot({ state: { doc }, markdown }: Editor): () => EditorSnapshot {
  return () => {
    const contentJson: JSONContent = doc.toJSON()
    // The Markdown is searched and never read back. Escaped, as `max\_tokens` or `R&amp;D`, no search would find it.
    const writer = markdown && Object.assign(markdown, { encodeTextForMarkdown: (text: string) => text })
    const text: string = (writer as Editor['markdown'])?.serialize(contentJson) ?? ''
    // The writer holds the place of empty paragraphs with an entity.
    return { contentJson, contentMarkdown: text.replace(/^&nbsp;$/gm, '').trimEnd() }
  }
}
