import { Fragment, type ReactNode, useEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { cn } from '../../ui'

export interface SlashMenuItem {
  key: string
  title: string
  /** A second line. */
  detail?: string
  /** A short sign or an icon before the title. */
  marker: ReactNode
  /** Stands above the first item of a row of items that share it. */
  group?: string
}

export interface SlashMenuSurfaceProps<Item extends SlashMenuItem> {
  heading: string
  /** The items' groups head the list, and `heading` is only read aloud. */
  grouped?: boolean
  emptyText: string
  items: readonly Item[]
  selectedIndex: number
  /** Where the typed "/" stands in the window. With its `top`, the list lies above it where there is no room below. */
  anchor: { left: number; bottom: number; top?: number }
  gap?: number
  onSelectIndex: (index: number) => void
  onChoose: (item: Item) => void
}

const WIDTH = 260
const LEAST_HEIGHT = 160
const headingLook = 'px-2 py-1 text-muted-foreground text-xs'

function placeAt({ left, top, bottom }: SlashMenuSurfaceProps<SlashMenuItem>['anchor'], gap: number) {
  const above = top !== undefined && innerHeight - bottom < LEAST_HEIGHT
  const distance = (above ? innerHeight - top : bottom) + gap
  return {
    left: Math.min(left, innerWidth - WIDTH - gap),
    [above ? 'bottom' : 'top']: distance,
    width: WIDTH,
    maxHeight: `min(320px, 100vh - ${distance + gap}px)`,
  }
}

/** The list below a typed "/". The focus stays in the text, whose editor handles the keys. */
export function SlashMenuSurface<Item extends SlashMenuItem>(props: SlashMenuSurfaceProps<Item>) {
  const { heading, grouped, emptyText, items, selectedIndex, anchor, gap = 6, onSelectIndex, onChoose } = props
  const list = useRef<HTMLDivElement>(null)
  const selectedKey = items[selectedIndex]?.key
  useEffect(() => {
    if (selectedKey) list.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' })
  }, [selectedKey])

  return createPortal(
    // A modal dialog takes the mouse from all that hangs at the body.
    // biome-ignore lint/a11y/noStaticElementInteractions: it only leaves the focus in the text.
    <div
      style={placeAt(anchor, gap)}
      className="pointer-events-auto fixed z-(--z-floating-menu) scroll-pt-8 scroll-pb-1 overflow-y-auto rounded-lg border bg-background p-1 text-sm shadow-layer"
      onMouseDown={event => event.preventDefault()}
    >
      {!grouped && <p className={headingLook}>{heading}</p>}
      {items.length === 0 ? (
        <p role="status" className="px-2 py-1.5 text-muted-foreground">
          {emptyText}
        </p>
      ) : (
        <div ref={list} role="listbox" aria-label={heading}>
          {items.map((item, index) => (
            <Fragment key={item.key}>
              {item.group !== items[index - 1]?.group && (
                <p aria-hidden className={cn(headingLook, index > 0 && '-mx-1 mt-1 border-t px-3 pt-2')}>
                  {item.group}
                </p>
              )}
              <button
                type="button"
                role="option"
                tabIndex={-1}
                aria-selected={index === selectedIndex}
                className={cn(
                  'flex w-full items-center gap-2.5 rounded-md px-2 py-1 text-left',
                  index === selectedIndex && 'bg-hover',
                )}
                onMouseMove={() => onSelectIndex(index)}
                onMouseDown={() => onChoose(item)}
              >
                <span
                  aria-hidden
                  className={cn(
                    'flex shrink-0 items-center justify-center',
                    item.detail
                      ? 'size-7 rounded-md border bg-background font-medium text-xs'
                      : 'text-muted-foreground',
                  )}
                >
                  {item.marker}
                </span>
                <span className="min-w-0">
                  <span className="block truncate">{item.title}</span>
                  {item.detail && <span className="block truncate text-muted-foreground text-xs">{item.detail}</span>}
                </span>
              </button>
            </Fragment>
          ))}
        </div>
      )}
    </div>,
    document.body,
  )
}
