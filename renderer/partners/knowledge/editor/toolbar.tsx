/*
 * Describes formatting commands as data and draws them as buttons. An action has a step to add to
 * a command chain and, where it makes sense, tests for its pressed and disabled looks.
 * ActionButtons reads those looks from the editor and runs the chosen step; the fixed toolbar puts
 * a block type select in front of it, and the bubble menu uses it with the marks alone.
 */
import type { ChainedCommands, Editor } from '@tiptap/core'
import { useEditorState } from '@tiptap/react'
import {
  Bold,
  Code,
  Heading1,
  Heading2,
  Heading3,
  Italic,
  List,
  ListChecks,
  ListOrdered,
  type LucideIcon,
  Minus,
  Quote,
  Redo2,
  RemoveFormatting,
  SquareCode,
  Strikethrough,
  Undo2,
} from 'lucide-react'
import { IconButton, Select } from '../../../ui'
import { applyBlockType, BLOCK_OPTIONS, BLOCKS, currentBlockType, type KnowledgeBlockType } from './block-types'

interface ToolbarAction {
  /**
   * Label and React key at once, so it must be unique within a list of actions.
   */
  title: string
  Icon: LucideIcon
  /**
   * Gets a chain that already focuses the editor, and returns it without running it.
   */
  run: (chain: ChainedCommands) => ChainedCommands
  /**
   * Left out for actions that are never "on", such as undo; `pressed` is then undefined, not
   * false.
   */
  active?: (editor: Editor) => boolean
  disabled?: (editor: Editor) => boolean
}

/**
 * `name` must be the name of a mark in the editor's schema, as it serves both the toggle and the
 * test.
 */
const mark = (name: string, title: string, Icon: LucideIcon): ToolbarAction => ({
  title,
  Icon,
  run: chain => chain.toggleMark(name),
  active: editor => editor.isActive(name),
})

const block = (type: KnowledgeBlockType, title: string, Icon: LucideIcon): ToolbarAction => ({
  title,
  Icon,
  run: BLOCKS[type].toggle,
  active: BLOCKS[type].isActive,
})

export const markActions = [
  mark('bold', '加粗', Bold),
  mark('italic', '斜体', Italic),
  mark('strike', '删除线', Strikethrough),
  mark('code', '行内代码', Code),
]

/**
 * Array order is button order. Clearing the format takes two steps, because block types and marks
 * are separate: clearNodes makes plain paragraphs, unsetAllMarks strips the inline styles.
 */
const toolbarActions: ToolbarAction[] = [
  ...markActions,
  block('h1', '一级标题', Heading1),
  block('h2', '二级标题', Heading2),
  block('h3', '三级标题', Heading3),
  block('bullet', '无序列表', List),
  block('ordered', '有序列表', ListOrdered),
  block('task', '任务列表', ListChecks),
  block('quote', '引用', Quote),
  block('code', '代码块', SquareCode),
  { title: '分割线', Icon: Minus, run: chain => chain.setHorizontalRule() },
  { title: '清除格式', Icon: RemoveFormatting, run: chain => chain.clearNodes().unsetAllMarks() },
  { title: '撤销', Icon: Undo2, run: chain => chain.undo(), disabled: editor => !editor.can().undo() },
  { title: '重做', Icon: Redo2, run: chain => chain.redo(), disabled: editor => !editor.can().redo() },
]

interface ActionButtonsProps {
  editor: Editor
  actions: readonly ToolbarAction[]
  /**
   * Left out, only an action's own `disabled` counts.
   */
  readOnly?: boolean
}

/** Drawn again only when a button changes its look, not with each key. */
export function ActionButtons({ editor, actions, readOnly }: ActionButtonsProps) {
  // The selector builds a new array each time, but useEditorState compares results by content, so
  // equal looks cause no new drawing.
  const looks = useEditorState({
    editor,
    selector: () =>
      actions.map(({ active, disabled }) => ({ pressed: active?.(editor), disabled: disabled?.(editor) })),
  })
  // `looks` comes from the same `actions` in the same order, so the index pairs a button with its
  // look. Preventing the default on mouse down keeps the focus, and with it the selection, in the
  // text.
  return actions.map(({ title, Icon, run }, index) => (
    <IconButton
      key={title}
      label={title}
      icon={<Icon />}
      pressed={looks[index]?.pressed}
      disabled={readOnly || looks[index]?.disabled}
      onMouseDown={event => event.preventDefault()}
      onClick={() => run(editor.chain().focus()).run()}
    />
  ))
}

export function KnowledgeEditorToolbar({ editor, readOnly }: { editor: Editor; readOnly: boolean }) {
  // Follows the cursor: moving into another kind of block changes the select's value without a
  // change to the text.
  const type = useEditorState({ editor, selector: () => currentBlockType(editor) })
  return (
    <div role="toolbar" aria-label="文档格式" className="flex flex-wrap items-center gap-0.5 border-y px-5 py-1.5">
      <Select
        aria-label="块类型"
        size="sm"
        className="mr-2 w-28"
        options={BLOCK_OPTIONS}
        value={type}
        disabled={readOnly}
        onValueChange={next => applyBlockType(editor, next)}
      />
      <ActionButtons editor={editor} actions={toolbarActions} readOnly={readOnly} />
    </div>
  )
}
