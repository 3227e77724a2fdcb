/*
 * Draws the toolbar of the Markdown source editor. It never touches the text itself: each button
 * or menu entry hands an edit to the caller, who applies it to the editor's state. Pictures take
 * another way, from a hidden file input to a callback of their own.
 */
import {
  Bold,
  Code,
  Heading,
  ImagePlus,
  Italic,
  Link,
  List,
  ListChecks,
  ListOrdered,
  Quote,
  Sigma,
  SquareCode,
  Strikethrough,
  Table,
  Workflow,
} from 'lucide-react'
import { type ReactNode, useRef } from 'react'
import { IconButton, Menu } from '../../ui'
import { DIAGRAM_TEMPLATES } from './diagram-templates'
import { insertBlock, type MarkdownEdit, markLines, wrap } from './markdown-edits'

const TOOLS: { label: string; icon: ReactNode; edit: MarkdownEdit }[] = [
  { label: '加粗', icon: <Bold />, edit: wrap('**', '**', '加粗文字') },
  { label: '斜体', icon: <Italic />, edit: wrap('*', '*', '斜体文字') },
  { label: '删除线', icon: <Strikethrough />, edit: wrap('~~', '~~', '删除的文字') },
  { label: '引用', icon: <Quote />, edit: markLines(() => '> ') },
  { label: '无序列表', icon: <List />, edit: markLines(() => '- ') },
  { label: '有序列表', icon: <ListOrdered />, edit: markLines(index => `${index + 1}. `) },
  { label: '任务列表', icon: <ListChecks />, edit: markLines(() => '- [ ] ') },
  { label: '链接', icon: <Link />, edit: wrap('[', '](https://)', '链接文字') },
  { label: '行内代码', icon: <Code />, edit: wrap('`', '`', '代码') },
  { label: '代码块', icon: <SquareCode />, edit: insertBlock('```\n\n```') },
  { label: '表格', icon: <Table />, edit: insertBlock('| 标题 | 标题 |\n| --- | --- |\n| 内容 | 内容 |') },
  { label: '公式', icon: <Sigma />, edit: insertBlock('$$\nE = mc^2\n$$') },
]

interface EditorToolbarProps {
  onEdit: (edit: MarkdownEdit) => void
  /**
   * Gets the files of one choice together, in the order of the input's list.
   */
  onImages: (files: File[]) => void
  uploading: boolean
}

export function EditorToolbar({ onEdit, onImages, uploading }: EditorToolbarProps) {
  // The input is hidden, so the picture button clicks it through this ref to open the system's
  // file dialog.
  const chooser = useRef<HTMLInputElement>(null)
  return (
    <div role="toolbar" aria-label="格式" className="flex shrink-0 flex-wrap items-center gap-0.5 border-b px-2 py-1">
      <Menu
        trigger={<IconButton label="标题" icon={<Heading />} />}
        entries={[1, 2, 3, 4].map(level => ({
          label: `${level} 级标题`,
          // Level 2 puts "## " before each selected line, in place of another heading, list or
          // quote mark. The same level chosen again takes it away, if all the lines have it.
          onSelect: () => onEdit(markLines(() => `${'#'.repeat(level)} `)),
        }))}
      />
      {TOOLS.map(({ label, icon, edit }) => (
        <IconButton key={label} label={label} icon={icon} onClick={() => onEdit(edit)} />
      ))}
      <Menu
        trigger={<IconButton label="图表" icon={<Workflow />} />}
        entries={DIAGRAM_TEMPLATES.map(({ label, text }) => ({ label, onSelect: () => onEdit(insertBlock(text)) }))}
      />
      <IconButton label="上传图片" icon={<ImagePlus />} loading={uploading} onClick={() => chooser.current?.click()} />
      <input
        ref={chooser}
        type="file"
        accept="image/*"
        multiple
        hidden
        onChange={event => {
          // Copied into an array first, because clearing the value below also empties the input's
          // own list.
          onImages(Array.from(event.currentTarget.files ?? []))
          // The same file can be chosen again.
          event.currentTarget.value = ''
        }}
      />
    </div>
  )
}
