import type { Editor, JSONContent } from '@tiptap/core'
import { normalizeCodeLanguage, VISUAL_LANGUAGES } from './code-languages'

/** Asks the host to open its editor for the source of the diagram or formula that is selected. */
export const RICH_BLOCK_EDIT_EVENT = 'richBlockEdit'

declare module '@tiptap/core' {
  interface EditorEvents {
    [RICH_BLOCK_EDIT_EVENT]: []
  }
}

export type RichBlockType = 'mermaidBlock' | 'latexBlock'

const lastCodeLanguageByEditor = new WeakMap<Editor, string>()

/** The language of the code block at the caret, or of the last one before it. */
function findLastCodeLanguageInDoc({ state: { doc, selection } }: Editor) {
  let last: string | undefined
  doc.nodesBetween(0, selection.from, node => {
    const language = node.type.name === 'codeBlock' && normalizeCodeLanguage(node.attrs.language)
    if (language && !VISUAL_LANGUAGES.includes(language)) last = language
  })
  return last
}

const resolvePreferredCodeLanguage = (editor: Editor) =>
  lastCodeLanguageByEditor.get(editor) ?? findLastCodeLanguageInDoc(editor) ?? 'plaintext'

/** Inserts a block and answers where it begins: it takes the place of an empty paragraph, and splits any other. */
function insertBlock(editor: Editor, block: JSONContent, position: number) {
  editor.chain().focus().insertContentAt(position, block).run()
  const { doc } = editor.state
  let start: number | undefined
  doc.nodesBetween(Math.max(0, position - 1), doc.content.size, (node, at) => {
    if (node.type.name === block.type && at >= position - 1) start ??= at
    return start === undefined
  })
  return start
}

export function insertCodeBlockWithPlaceholder(editor: Editor, position = editor.state.selection.from) {
  const language = resolvePreferredCodeLanguage(editor)
  const block = { type: 'codeBlock', attrs: { language }, content: [{ type: 'text', text: ' ' }] }
  const start = insertBlock(editor, block, position)
  if (start !== undefined) editor.commands.setTextSelection(start + 1)
  lastCodeLanguageByEditor.set(editor, language)
}

export function requestRichBlockEdit(editor: Editor, start: number | undefined) {
  if (start !== undefined) {
    editor.commands.setNodeSelection(start)
    // The editor's own command would take the focus a frame later, from the host's dialog.
    editor.view.focus()
  }
  queueMicrotask(() => editor.emit(RICH_BLOCK_EDIT_EVENT))
}

export const insertRichBlockAndOpenEditor = (
  editor: Editor,
  type: RichBlockType,
  code: string,
  position = editor.state.selection.from,
) => requestRichBlockEdit(editor, insertBlock(editor, { type, attrs: { code } }, position))
