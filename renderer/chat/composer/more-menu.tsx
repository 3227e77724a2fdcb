/*
 * Builds the composer's menu for files, apps, connectors and the local knowledge switch. The
 * parent owns whether the menu is open and all the values; the menu itself remembers just which
 * side panel is shown. Pointing at an entry or focusing it sets that panel, and the entries
 * without a panel clear it. Picking an app, finishing with files or connectors, and flipping the
 * switch all end in the same close step.
 */
import { BookOpen, Boxes, Check, ChevronRight, Paperclip, Plug, Plus } from 'lucide-react'
import { type ReactElement, type ReactNode, useRef, useState } from 'react'
import { IconButton, Spinner } from '../../ui'
import { type ComposerConnectors, ConnectorsPanel } from './connectors-panel'
import { keepFocus, PickerPopover } from './picker-popover'
import { PickerRow } from './picker-row'
import { AppAgentPanel } from './pickers/app-agent-panel'
import type { MentionItem } from './pickers/mention-items'

type SidePanel = 'apps' | 'connectors'

export interface MoreMenuProps extends ComposerConnectors {
  open: boolean
  onOpenChange: (open: boolean) => void
  disabled: boolean
  /**
   * Puts a spinner on the button and on the file entry, and disables that entry so that no second
   * pick starts meanwhile. The menu can still be opened.
   */
  isReadingFiles: boolean
  /** Done when the files are picked and read, or none was picked. */
  onPickFiles: () => Promise<void>
  /**
   * When empty, the entry for apps is disabled.
   */
  appAgentItems: readonly MentionItem[]
  onPickAppAgent: (item: MentionItem) => void
  localKnowledgeFirst: boolean
  onLocalKnowledgeFirstChange: (enabled: boolean) => void
}

/** What can be added to a message besides its text. Two entries open a panel at their side. */
export function MoreMenu({ open, onOpenChange, disabled, appAgentItems, onPickAppAgent, ...props }: MoreMenuProps) {
  // One value for both panels, so they can't be open together.
  const [panel, setPanel] = useState<SidePanel>()
  // What is left in `connectors` goes to `ConnectorsPanel` as a whole. A prop added to
  // `MoreMenuProps` has to be taken out here, or it ends up there too.
  const { isReadingFiles, onPickFiles, localKnowledgeFirst, onLocalKnowledgeFirstChange, ...connectors } = props
  // Clears the panel on opening as well as on closing, so the menu starts without one.
  const change = (next: boolean) => {
    setPanel(undefined)
    onOpenChange(next)
  }
  const close = () => change(false)
  const side = (name: SidePanel) => ({
    open: open && panel === name,
    // A panel may only clear itself. When the pointer goes from apps to connectors, `shown` is
    // already `connectors`; a late close from apps then finds another name and leaves it alone.
    onOpenChange: (next: boolean) => setPanel(shown => (next ? name : shown === name ? undefined : shown)),
  })

  const entries = (
    <div className="flex w-44 flex-col">
      <PickerRow
        icon={isReadingFiles ? <Spinner decorative className="size-4" /> : <Paperclip />}
        disabled={disabled || isReadingFiles}
        onPointerEnter={() => setPanel(undefined)}
        onFocus={() => setPanel(undefined)}
        onClick={() => void onPickFiles().then(close)}
      >
        添加文件
      </PickerRow>
      <SideEntry
        {...side('apps')}
        icon={<Boxes />}
        label="选择应用"
        disabled={appAgentItems.length === 0}
        content={
          <AppAgentPanel
            items={appAgentItems}
            active={open && panel === 'apps'}
            onClose={close}
            onPick={item => {
              close()
              onPickAppAgent(item)
            }}
          />
        }
      />
      <SideEntry
        {...side('connectors')}
        icon={<Plug />}
        label="连接器"
        content={<ConnectorsPanel {...connectors} onDone={close} />}
      />
      <PickerRow
        icon={<BookOpen />}
        aria-pressed={localKnowledgeFirst}
        after={localKnowledgeFirst && <Check className="size-3.5 text-brand" />}
        onPointerEnter={() => setPanel(undefined)}
        onFocus={() => setPanel(undefined)}
        onClick={() => {
          // Reports the opposite of the current value; the tick follows once the parent passes it
          // back.
          onLocalKnowledgeFirstChange(!localKnowledgeFirst)
          close()
        }}
      >
        本地知识
      </PickerRow>
    </div>
  )

  return (
    <PickerPopover open={open} onOpenChange={change} label="更多功能" content={entries}>
      <IconButton
        label="更多功能"
        icon={isReadingFiles ? <Spinner decorative /> : <Plus />}
        size="md"
        disabled={disabled}
        className="rounded-full"
        onMouseDown={keepFocus}
      />
    </PickerPopover>
  )
}

interface SideEntryProps {
  icon: ReactElement
  label: string
  content: ReactNode
  disabled?: boolean
  open: boolean
  onOpenChange: (open: boolean) => void
}

/** An entry whose panel opens as soon as it is pointed at. From the keyboard, the right arrow leads into the panel. */
function SideEntry({ icon, label, content, disabled, open, onOpenChange }: SideEntryProps) {
  const entry = useRef<HTMLButtonElement>(null)
  const panel = useRef<HTMLDivElement>(null)
  // True just while `goBack` moves the focus.
  const comingBack = useRef(false)
  const show = () => onOpenChange(true)
  // `focus()` runs the row's `onFocus` before it returns. The flag is therefore set around that
  // one call, and the handler skips `show`, which it would otherwise run as for any arrival by
  // keyboard.
  const goBack = () => {
    comingBack.current = true
    entry.current?.focus()
    comingBack.current = false
  }
  // With `anchor` the row is only the place for the popover, so its own handlers do the opening.
  // Escape brings the focus to the row only if it was inside the panel; a caret in the text stays
  // where it is.
  return (
    <PickerPopover
      anchor
      side="right"
      open={open}
      onOpenChange={onOpenChange}
      label={label}
      width={300}
      className="max-h-100"
      onEscapeKeyDown={() => panel.current?.contains(document.activeElement) && goBack()}
      content={
        // biome-ignore lint/a11y/noStaticElementInteractions: it only listens for the way back.
        <div ref={panel} onKeyDown={event => event.key === 'ArrowLeft' && goBack()}>
          {content}
        </div>
      }
    >
      <PickerRow
        ref={entry}
        icon={icon}
        active={open}
        aria-expanded={open}
        disabled={disabled}
        after={<ChevronRight className="size-3.5 text-muted-foreground" />}
        onPointerEnter={show}
        onFocus={() => comingBack.current || show()}
        onClick={show}
        onKeyDown={event => {
          // Goes to the first enabled button. Without a panel or such a button the focus stays on
          // the row.
          if (event.key === 'ArrowRight') panel.current?.querySelector<HTMLElement>('button:enabled')?.focus()
        }}
      >
        {label}
      </PickerRow>
    </PickerPopover>
  )
}
