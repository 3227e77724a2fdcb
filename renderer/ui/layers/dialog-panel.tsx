import { X } from 'lucide-react'
import { Dialog as Primitive } from 'radix-ui'
import { type CSSProperties, type KeyboardEvent as KeyPress, type ReactNode, useState } from 'react'
import { cn } from '../cn'
import { LayerHome } from './layer-home'
import { useFocusReturn } from './use-focus-return'

export interface DialogPanelProps {
  title: ReactNode
  /** Title and description are only read aloud: the content has a head of its own. */
  hiddenTitle?: boolean
  /** One line below the title that says what this is about. */
  description?: ReactNode
  children?: ReactNode
  /** The buttons, at the end of the last line. */
  footer?: ReactNode
  closeButton?: boolean
  /** Small controls at the end of the title's line; for a dialog without a close button. */
  actions?: ReactNode
  /** Whether Escape and a click beside it close it. */
  dismissible?: boolean
  /** While work goes on nothing closes it. */
  busy?: boolean
  /** Sees Escape first. Preventing the event keeps the dialog open. */
  onEscapeKeyDown?: (event: KeyboardEvent) => void
  /** Puts the focus somewhere else than on the first control. */
  focusAtOpening?: () => void
  /** Makes the panel a form: Enter and a button of the type "submit" call it. */
  onSubmit?: () => void
  bodyClassName?: string
}

/** At the last control the toolkit would lead each Tab back to the first one, also when an editor has used the key. */
function leaveUsedTab(event: KeyPress) {
  if (event.key === 'Tab' && event.defaultPrevented) event.stopPropagation()
}

/** Head, scrolling body and foot, the same for a dialog in the middle and a sheet at the edge. */
export function DialogPanel({
  title,
  hiddenTitle = false,
  description,
  children,
  footer,
  closeButton = true,
  actions,
  dismissible = true,
  busy = false,
  onEscapeKeyDown,
  focusAtOpening,
  onSubmit,
  bodyClassName,
  className,
  style,
}: DialogPanelProps & { className?: string; style?: CSSProperties }) {
  const [home, setHome] = useState<HTMLElement | null>(null)
  const focusReturn = useFocusReturn()
  const refuse = (event: Event) => {
    if (!dismissible || busy) event.preventDefault()
  }
  const parts = (
    <>
      <header className={hiddenTitle ? 'sr-only' : cn('flex items-start gap-3 px-5 pt-4 pb-3', closeButton && 'pr-12')}>
        <div className="flex min-w-0 flex-1 flex-col gap-1">
          <Primitive.Title className="font-semibold text-lg">{title}</Primitive.Title>
          {description && (
            <Primitive.Description className="text-muted-foreground text-sm">{description}</Primitive.Description>
          )}
        </div>
        {actions}
      </header>
      {children && (
        // biome-ignore lint/a11y/noStaticElementInteractions: it only hears what its controls have done with the key.
        <div onKeyDown={leaveUsedTab} className={cn('min-h-0 flex-1 overflow-y-auto px-5 pt-1 pb-5', bodyClassName)}>
          {children}
        </div>
      )}
      {footer && <footer className="flex flex-wrap justify-end gap-2 border-t px-5 py-3">{footer}</footer>}
    </>
  )
  return (
    <Primitive.Content
      {...(description ? {} : { 'aria-describedby': undefined })}
      {...focusReturn}
      onOpenAutoFocus={event => {
        focusReturn.onOpenAutoFocus(event)
        if (!focusAtOpening) return
        event.preventDefault()
        focusAtOpening()
      }}
      onEscapeKeyDown={event => {
        // Escape first ends the word that an input method is composing.
        if (event.isComposing) event.preventDefault()
        // A search field empties itself first, but hears the key only after the dialog.
        const { target } = event
        if (target instanceof HTMLInputElement && target.type === 'search' && target.value) event.preventDefault()
        else onEscapeKeyDown?.(event)
        refuse(event)
      }}
      onInteractOutside={refuse}
      style={style}
      className={cn(
        'relative flex flex-col bg-background text-foreground text-sm shadow-layer outline-none',
        className,
      )}
    >
      <LayerHome value={home}>
        {onSubmit ? (
          <form
            noValidate
            className="flex min-h-0 flex-1 flex-col"
            onSubmit={event => {
              event.preventDefault()
              // React hands on the forms of dialogs that were opened from this one.
              if (event.target === event.currentTarget && !busy) onSubmit()
            }}
          >
            {parts}
          </form>
        ) : (
          parts
        )}
      </LayerHome>
      {closeButton && (
        <Primitive.Close
          aria-label="Close"
          disabled={busy}
          className="absolute top-3.5 right-3.5 flex size-7 items-center justify-center rounded-md text-muted-foreground transition-colors disabled:opacity-45 enabled:hover:bg-hover enabled:hover:text-foreground enabled:active:bg-pressed"
        >
          <X className="size-4" />
        </Primitive.Close>
      )}
      <div ref={setHome} />
    </Primitive.Content>
  )
}
