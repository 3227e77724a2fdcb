/*
 * Mounts a Tiptap editor on a sample document and shows the Markdown it yields beside it. The
 * editor and the source dialog talk through an event on the editor: when it fires with a block
 * selected, the dialog copies that block's source into its own state. Saving writes the copy back
 * to the node, and the Markdown pane follows.
 */
import '../../rich-content/markdown/markdown.css'
import { NodeSelection } from '@tiptap/pm/state'
import { type Editor, EditorContent, type UseEditorOptions, useEditor, useEditorState } from '@tiptap/react'
import { useEffect, useState } from 'react'
import { blockExtensions } from '../../rich-content/editor/block-extensions'
import { RICH_BLOCK_EDIT_EVENT } from '../../rich-content/editor/insert-blocks'
import { Button, cn, Dialog, Textarea } from '../../ui'
import { Group } from './specimen'

/**
 * Backticks and backslashes are escaped for the template literal, so \\max reaches the editor as
 * \max.
 */
const SAMPLE = `## 库存核对

在任何位置输入斜杠，选择要插入的块。

- [x] 导出昨日库存
- [ ] 通知负责人

\`\`\`python
def shortage(stock, orders):
    # 缺口不会小于零
    return max(0, sum(orders) - stock)
\`\`\`

\`\`\`mermaid
graph LR
  导出 --> 核对 --> 通知
\`\`\`

\`\`\`math
s = \\max(0, \\sum o_i - q)
\`\`\`

每天早上九点执行。`

const TEXT_LOOK = cn(
  'markdown-content m-0 min-h-120 rounded-lg border p-4 outline-none',
  '[&_[data-type=taskList]]:pl-0 [&_[data-type=taskList]>li]:flex [&_[data-type=taskList]>li>div]:flex-1 [&_li_p]:my-0',
)

/** An editor with all of the kit's blocks, and beside it the Markdown that it would store. */
export function BlockEditor() {
  // The initializer runs at mount, so later renders hand useEditor the same object instead of
  // building the extensions again.
  const [options] = useState(
    (): UseEditorOptions => ({
      extensions: blockExtensions(),
      content: SAMPLE,
      contentType: 'markdown',
      editorProps: {
        attributes: { class: TEXT_LOOK, role: 'textbox', 'aria-multiline': 'true', 'aria-label': '块编辑器正文' },
      },
    }),
  )
  const editor = useEditor(options)
  // A transaction that leaves the Markdown equal, such as a caret move, gives no new value here.
  const markdown = useEditorState({ editor, selector: state => state.editor.getMarkdown() })
  return (
    <Group id="block-editor" title="块编辑器">
      <div className="grid grid-cols-[3fr_2fr] gap-4 *:min-w-0">
        <EditorContent editor={editor} />
        <section aria-label="Markdown 源码" className="rounded-lg bg-foreground-3 p-4">
          <pre className="whitespace-pre-wrap font-mono text-xs">{markdown}</pre>
        </section>
      </div>
      <SourceDialog editor={editor} />
    </Group>
  )
}

/** Changes the source of the selected diagram or formula. */
function SourceDialog({ editor }: { editor: Editor }) {
  const [open, setOpen] = useState(false)
  // A working copy. Cancelling leaves the node untouched, and the next edit event replaces
  // whatever was typed.
  const [block, setBlock] = useState({ type: '', code: '' })
  useEffect(() => {
    const edit = () => {
      const { selection } = editor.state
      // Only a node selection carries a node to read, so with a text caret the dialog stays
      // closed.
      if (!(selection instanceof NodeSelection)) return
      setBlock({ type: selection.node.type.name, code: selection.node.attrs.code })
      setOpen(true)
      // When the dialog gives the focus back, the browser would put the caret at the top.
      editor.once('focus', () => editor.view.focus())
    }
    editor.on(RICH_BLOCK_EDIT_EVENT, edit)
    // Needs the same function that was registered. The void drops the return value of off, since a
    // cleanup should return nothing.
    return () => void editor.off(RICH_BLOCK_EDIT_EVENT, edit)
  }, [editor])
  return (
    <Dialog
      open={open}
      onOpenChange={setOpen}
      title={block.type === 'mermaidBlock' ? '编辑图表' : '编辑公式'}
      onSubmit={() => {
        // Acts on nodes of this type within the current selection, so the block must still be
        // selected when the form is submitted.
        editor.commands.updateAttributes(block.type, { code: block.code })
        setOpen(false)
      }}
      footer={
        <>
          <Button onClick={() => setOpen(false)}>取消</Button>
          <Button type="submit" variant="primary">
            保存
          </Button>
        </>
      }
    >
      <Textarea
        aria-label="源码"
        rows={6}
        spellCheck={false}
        className="font-mono"
        value={block.code}
        onChange={event => setBlock({ ...block, code: event.target.value })}
      />
    </Dialog>
  )
}
