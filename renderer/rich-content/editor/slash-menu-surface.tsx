import { useEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { cn } from '../../ui'

export interface SlashMenuItem {
  key: string
  title: string
  detail: string
  /** A short sign before the title. */
  marker: string
}

export interface SlashMenuSurfaceProps<Item extends SlashMenuItem> {
  heading: string
  emptyText: string
  items: readonly Item[]
  selectedIndex: number
  /** Where the typed "/" stands in the window. */
  anchor: { left: number; bottom: number }
  onSelectIndex: (index: number) => void
  onChoose: (item: Item) => void
}

const GAP = 6

/** The list below a typed "/". The focus stays in the text, whose editor handles the keys. */
export function SlashMenuSurface<Item extends SlashMenuItem>(props: SlashMenuSurfaceProps<Item>) {
  const { heading, emptyText, items, selectedIndex, anchor, onSelectIndex, onChoose } = props
  const list = useRef<HTMLDivElement>(null)
  useEffect(() => {
    list.current?.children[selectedIndex]?.scrollIntoView({ block: 'nearest' })
  }, [selectedIndex])
  const top = anchor.bottom + GAP

  return createPortal(
    // A modal dialog takes the mouse from all that hangs at the body.
    <div
      style={{ left: anchor.left, top, maxHeight: `min(320px, 100vh - ${top + GAP}px)` }}
      className="pointer-events-auto fixed z-(--z-floating-menu) w-65 overflow-y-auto rounded-lg border bg-background p-1 text-sm shadow-layer"
    >
      <p className="px-2 py-1 text-muted-foreground text-xs">{heading}</p>
      {items.length === 0 ? (
        <p role="status" className="px-2 py-1.5 text-muted-foreground">
          {emptyText}
        </p>
      ) : (
        <div ref={list} role="listbox" aria-label={heading}>
          {items.map((item, index) => (
            <button
              key={item.key}
              type="button"
              role="option"
              tabIndex={-1}
              aria-selected={index === selectedIndex}
              className={cn(
                'flex w-full items-center gap-2.5 rounded-md px-2 py-1 text-left',
                index === selectedIndex && 'bg-hover',
              )}
              onMouseMove={() => onSelectIndex(index)}
              onMouseDown={event => {
                event.preventDefault()
                onChoose(item)
              }}
            >
              <span
                aria-hidden
                className="flex size-7 shrink-0 items-center justify-center rounded-md border bg-background font-medium text-xs"
              >
                {item.marker}
              </span>
              <span className="min-w-0">
                <span className="block truncate">{item.title}</span>
                <span className="block truncate text-muted-foreground text-xs">{item.detail}</span>
              </span>
            </button>
          ))}
        </div>
      )}
    </div>,
    document.body,
  )
}
