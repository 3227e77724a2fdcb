/*
 * Draws a form for one note whose text belongs to the caller: it comes in as `value`, and each
 * edit goes back through `onValueChange` before it shows. `mode` turns the same textarea into
 * plain reading, with a button that asks for editing, or into a field that takes focus and
 * submits. Buttons and keys end in the caller's callbacks, which decide what is saved or closed. A
 * caller that also offers sending gets a one-entry menu joined to the submit button.
 */
import { ChevronDown, Send } from 'lucide-react'
import { useIsPresent } from 'motion/react'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { t } from '../../shell/i18n'
import { Button, cn, Menu, Tooltip } from '../../ui'
import { swallow } from './island-dialog'
import type { IslandViewProps } from './island-views'

/** Marks what counts as the inside of an annotation island, wherever it is drawn. */
export const ANNOTATION_ISLAND_MARK = { 'data-dr-annotation-island': 'true' }

/**
 * The picked properties are not used by the component itself: `readViews` takes them from the
 * element, which can therefore stand directly among the children of an `Island`.
 */
export interface IslandFollowUpContentViewProps
  extends Pick<IslandViewProps, 'id' | 'morphFrom' | 'lockScroll' | 'blockOutsideInteraction'> {
  value: string
  onValueChange: (value: string) => void
  onCancel: () => void
  onSubmit: (value: string) => void
  onSubmitAndSend?: (value: string) => void
  onDelete?: () => void
  title?: string
  placeholder?: string
  submitLabel?: string
  submitAndSendLabel?: string
  editLabel?: string
  deleteLabel?: string
  maxInputHeight?: number
  /** With any other value than "enter", only Ctrl+Enter and Meta+Enter submit. */
  sendMessageKey?: string
  mode?: 'edit' | 'view'
  onRequestEdit?: () => void
  /** The note is on its way: what was typed now would be lost. */
  isSaving?: boolean
}

/** The view of an island in which a note is read or written. */
export function IslandFollowUpContentView({
  value,
  onValueChange,
  onCancel,
  onSubmit,
  onSubmitAndSend,
  onDelete,
  title = t('chat.followUp'),
  placeholder = t('chat.annotationPlaceholder'),
  submitLabel = t('common.continue'),
  submitAndSendLabel = t('chat.followUpSaveAndSend'),
  editLabel = t('common.edit'),
  deleteLabel = t('common.delete'),
  maxInputHeight = 400,
  sendMessageKey = 'enter',
  mode = 'edit',
  onRequestEdit,
  isSaving = false,
}: IslandFollowUpContentViewProps) {
  const editing = mode === 'edit'
  // Text of nothing but spaces and line breaks counts as empty and cannot be submitted. Other text
  // is handed over untrimmed.
  const blank = value.trim() === ''
  const field = useRef<HTMLTextAreaElement>(null)
  // A view that is called back while it fades out is not mounted anew.
  const present = useIsPresent()
  // Waiting a frame lets the field take the focus after `useIslandDialog` has given it to the
  // outline in a layout effect. The effect runs again when reading turns into editing, and the
  // caret goes behind the last character.
  useEffect(() => {
    if (!editing || !present) return
    const frame = requestAnimationFrame(() => {
      const end = field.current?.value.length ?? 0
      field.current?.focus({ preventScroll: true })
      field.current?.setSelectionRange(end, end)
    })
    // A view that starts to leave, or goes back to reading, before the frame comes must not take
    // the focus any more.
    return () => cancelAnimationFrame(frame)
  }, [editing, present])

  // During a composition Enter and Escape belong to the input method. In an island that acts as a
  // dialog, the window listener of `useIslandDialog` hears Escape first and stops it once it has
  // gone back or closed, so the branch here serves the other cases.
  function onKeyDown(event: KeyboardEvent) {
    if (!editing || event.nativeEvent.isComposing) return
    if (event.key === 'Escape') {
      event.preventDefault()
      onCancel()
    }
    // With "enter", Enter submits and Shift+Enter breaks the line, while Ctrl+Shift+Enter still
    // submits. With any other value a plain Enter breaks the line too.
    const submits = event.metaKey || event.ctrlKey || (sendMessageKey === 'enter' && !event.shiftKey)
    if (event.key === 'Enter' && submits) {
      // Cancelled even for a blank note, or Enter would put a line break into it.
      event.preventDefault()
      if (!blank) onSubmit(value)
    }
  }

  // Truthy only while editing with a send callback; the submit button then loses its right corners
  // so that the menu's button fits against it.
  const splits = editing && onSubmitAndSend
  return (
    <div className="flex w-82.5 select-none flex-col gap-2 p-3">
      <p className="font-medium">{title}</p>
      <textarea
        ref={field}
        aria-label={title}
        value={value}
        placeholder={editing ? placeholder : undefined}
        readOnly={!editing || isSaving}
        tabIndex={editing ? undefined : -1}
        rows={editing ? 2 : 1}
        style={{ maxHeight: maxInputHeight }}
        className={cn(
          'field-sizing-content w-full select-text resize-none bg-transparent outline-none',
          editing ? 'min-h-11' : 'min-h-5',
        )}
        onChange={event => onValueChange(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <div className="flex items-center gap-2">
        {onDelete && (
          <Button variant="ghost" size="sm" className="-ml-2 px-2 text-destructive-text" onClick={() => onDelete()}>
            {deleteLabel}
          </Button>
        )}
        <Button variant="ghost" size="sm" className="ml-auto" onClick={() => onCancel()}>
          {t('common.cancel')}
        </Button>
        <div className="flex gap-px">
          <Button
            variant="primary"
            size="sm"
            disabled={editing && blank}
            loading={isSaving}
            className={cn(splits && 'rounded-r-none')}
            onClick={() => (editing ? onSubmit(value) : onRequestEdit?.())}
          >
            {editing ? submitLabel : editLabel}
          </Button>
          {splits && (
            <SendMenu label={submitAndSendLabel} disabled={blank || isSaving} onSend={() => onSubmitAndSend(value)} />
          )}
        </div>
      </div>
    </div>
  )
}

/** The narrow half of the submit button. */
function SendMenu({ label, disabled, onSend }: { label: string; disabled: boolean; onSend: () => void }) {
  const [open, setOpen] = useState(false)
  useEffect(() => {
    if (!open) return
    // The press that closes the menu is none outside the island, which would drop the note.
    const closeOutside = (event: PointerEvent) => {
      // Presses within a menu pass through, or its entry could not be chosen.
      if (event.target instanceof Element && event.target.closest('[role="menu"]')) return
      // Stopped at the window, the press reaches neither the document listener of
      // `useIslandDialog`, which could close the island, nor the element under the pointer.
      swallow(event)
      setOpen(false)
    }
    window.addEventListener('pointerdown', closeOutside, true)
    return () => window.removeEventListener('pointerdown', closeOutside, true)
  }, [open])
  // `next && !disabled` refuses to open the menu for a blank or saving note but lets it close at
  // any time. The mark makes the menu's content count as part of the island.
  return (
    <Tooltip content={open ? undefined : t('chat.moreSubmitActions')}>
      <span className="flex">
        <Menu
          open={open}
          onOpenChange={next => setOpen(next && !disabled)}
          side="bottom"
          align="end"
          className="z-(--z-island-popover)"
          contentProps={{ ...ANNOTATION_ISLAND_MARK, sideOffset: 6 }}
          entries={[{ label, icon: <Send />, onSelect: onSend }]}
          trigger={
            <Button
              variant="primary"
              size="sm"
              aria-label={t('chat.moreSubmitActions')}
              disabled={disabled}
              icon={<ChevronDown />}
              className="min-w-0 rounded-l-none px-1"
            />
          }
        />
      </span>
    </Tooltip>
  )
}
