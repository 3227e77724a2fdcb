import { X } from 'lucide-react'
import { Dialog } from 'radix-ui'
import { type ReactNode, useRef } from 'react'
import { PreviewHeader } from '../../rich-content/overlays/header/preview-header'
import { PreviewHeaderBadge } from '../../rich-content/overlays/header/preview-header-badge'
import { cn, IconButton, ScrollArea, useFocusReturn } from '../../ui'

export interface PreviewFrameProps {
  open: boolean
  onClose: () => void
  badge: { icon: ReactNode; label: string }
  title: string
  /** Buttons before the one that closes. */
  actions?: ReactNode
  /** Fills the window and is closed by its button alone; otherwise a panel with the page around it. */
  fullWindow?: boolean
  children: ReactNode
}

/** Head and place of a file's preview. */
export function PreviewFrame({
  open,
  onClose,
  badge,
  title,
  actions,
  fullWindow = false,
  children,
}: PreviewFrameProps) {
  const body = useRef<HTMLElement>(null)
  const { onOpenAutoFocus, onCloseAutoFocus } = useFocusReturn()
  const stay = (event: Event) => {
    if (fullWindow) event.preventDefault()
  }
  return (
    <Dialog.Root open={open} onOpenChange={next => !next && onClose()}>
      <Dialog.Portal>
        <Dialog.Content
          aria-describedby={undefined}
          onOpenAutoFocus={event => {
            onOpenAutoFocus(event)
            // The arrow keys read on at once.
            event.preventDefault()
            body.current?.focus()
          }}
          onCloseAutoFocus={onCloseAutoFocus}
          onEscapeKeyDown={stay}
          onInteractOutside={stay}
          // React hands it on to the page below, though it happens above it.
          onMouseDown={event => event.stopPropagation()}
          className={cn(
            'window-no-drag layer-motion fixed inset-0 z-(--z-fullscreen) flex flex-col bg-foreground-3 text-foreground text-sm outline-none',
            !fullWindow &&
              'm-auto h-fit max-h-[calc(100vh-72px)] w-[min(1040px,100vw-180px)] overflow-hidden rounded-xl border shadow-[0_16px_56px_rgb(0_0_0/22%)]',
          )}
        >
          <PreviewHeader
            height={48}
            className="border-b bg-background"
            rightActions={
              <>
                {actions}
                <IconButton label="关闭" icon={<X />} tooltipSide="bottom" onClick={onClose} />
              </>
            }
          >
            <PreviewHeaderBadge {...badge} />
            <Dialog.Title className="contents">
              <PreviewHeaderBadge label={title} shrinkable />
            </Dialog.Title>
          </PreviewHeader>
          <ScrollArea ref={body} label={title} className="flex flex-1 flex-col scroll-smooth outline-none">
            {children}
          </ScrollArea>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  )
}
