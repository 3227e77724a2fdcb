import './knowledge-editor.css'
import { EditorContent, type UseEditorOptions, useEditor } from '@tiptap/react'
import { memo, type Ref, useEffect, useImperativeHandle, useState } from 'react'
import type { EditorSnapshot } from '../document/document-draft'
import { editorSnapshot, initialContent, knowledgeExtensions } from './extensions'
import { KnowledgeBubbleMenu, KnowledgeFloatingMenu } from './menus'
import { SlashMenu, SlashMenuView } from './slash-menu'
import { KnowledgeEditorToolbar } from './toolbar'

/** Room below the cursor, for the slash menu. */
const CURSOR_MARGIN = { top: 16, right: 0, bottom: 140, left: 0 }

export interface KnowledgeEditorHandle {
  /** Whether it was open. A dialog sees Escape before the editor does, and has to ask. */
  closeSlashMenu: () => boolean
  focus: () => void
}

interface KnowledgeBlockEditorProps {
  ref: Ref<KnowledgeEditorHandle>
  /** Read once; from then on the editor has the text. */
  content: EditorSnapshot
  readOnly: boolean
  /** Called with each key. Reading is the costly part, and left to the caller. */
  onChange: (read: () => EditorSnapshot) => void
}

export const KnowledgeBlockEditor = memo(function KnowledgeBlockEditor({
  ref,
  content,
  readOnly,
  onChange,
}: KnowledgeBlockEditorProps) {
  const [menu] = useState(() => new SlashMenu())
  const [options] = useState(
    (): UseEditorOptions => ({
      ...initialContent(content),
      extensions: [...knowledgeExtensions(), menu.extension()],
      editorProps: {
        attributes: { class: 'knowledge-text', role: 'textbox', 'aria-multiline': 'true', 'aria-label': '文档正文' },
        scrollThreshold: CURSOR_MARGIN,
        scrollMargin: CURSOR_MARGIN,
      },
      // The editor's own additions, such as the paragraph behind a last table, are nobody's change.
      onUpdate: ({ editor, transaction }) => transaction.docChanged && onChange(editorSnapshot(editor)),
      onBlur: () => menu.close(),
    }),
  )
  const editor = useEditor(options)
  useImperativeHandle(ref, () => ({ closeSlashMenu: () => menu.close(), focus: () => editor.view.focus() }), [
    menu,
    editor,
  ])
  useEffect(() => editor.setEditable(!readOnly, false), [editor, readOnly])

  return (
    <>
      <KnowledgeEditorToolbar editor={editor} readOnly={readOnly} />
      <div className="relative min-h-0 flex-1 overflow-y-auto">
        <EditorContent editor={editor} className="grid min-h-full grid-cols-1" />
        {!readOnly && (
          <>
            <KnowledgeBubbleMenu editor={editor} />
            <KnowledgeFloatingMenu editor={editor} />
          </>
        )}
      </div>
      <SlashMenuView menu={menu} />
    </>
  )
})
