/*
 * Two small bars that float over the knowledge editor: one offers marks for selected text, the
 * other turns an empty line into another block. Both run against the same editor instance, the
 * first through the toolbar's shared action buttons, the second through applyBlockType. They hold
 * no state of their own.
 */
import type { Editor } from '@tiptap/core'
import { BubbleMenu, FloatingMenu } from '@tiptap/react/menus'
import { Heading1, List, ListChecks, Pilcrow, Quote } from 'lucide-react'
import { Button } from '../../../ui'
import { applyBlockType } from './block-types'
import { ActionButtons, markActions } from './toolbar'

const BAR_LOOK = 'z-10 flex gap-0.5 rounded-lg border bg-background p-1'

/**
 * The order here is the order of the buttons, and `type` doubles as the React key, so it must stay
 * unique. `as const` keeps the literal types that applyBlockType is called with.
 */
const QUICK_BLOCKS = [
  { type: 'paragraph', label: '正文', Icon: Pilcrow },
  { type: 'h1', label: '标题', Icon: Heading1 },
  { type: 'bullet', label: '列表', Icon: List },
  { type: 'task', label: '任务', Icon: ListChecks },
  { type: 'quote', label: '引用', Icon: Quote },
] as const

/** Far enough from the cursor to leave the placeholder free. */
const BESIDE_THE_LINE = { placement: 'right', offset: 150 } as const

/** Over the selected text. */
export const KnowledgeBubbleMenu = ({ editor }: { editor: Editor }) => (
  <BubbleMenu editor={editor} className={`${BAR_LOOK} shadow-layer`}>
    <ActionButtons editor={editor} actions={markActions} />
  </BubbleMenu>
)

/** Beside an empty line. */
export const KnowledgeFloatingMenu = ({ editor }: { editor: Editor }) => (
  <FloatingMenu editor={editor} options={BESIDE_THE_LINE} className={`${BAR_LOOK} p-0.5 shadow-card`}>
    {QUICK_BLOCKS.map(({ type, label, Icon }) => (
      <Button
        key={type}
        variant="ghost"
        size="sm"
        className="h-6 px-2 font-normal text-muted-foreground text-xs"
        icon={<Icon />}
        onMouseDown={event => event.preventDefault()}
        onClick={() => applyBlockType(editor, type)}
      >
        {label}
      </Button>
    ))}
  </FloatingMenu>
)
