/*
 * Renders a controlled row of tabs over Radix Tabs, with an optional panel below it. The open tab
 * is kept by the caller: a click reaches the root's handler, is matched against `items` and goes
 * out through `onValueChange`, and the row changes once the caller passes the new `value` back.
 * Both looks share the same markup and differ only in classes.
 */
import { Tabs as Primitive } from 'radix-ui'
import type { ReactNode } from 'react'
import { cn } from '../cn'

/**
 * `value` is the React key as well as the tab's identity, so it must be unique within `items`.
 */
export interface TabItem<V extends string> {
  value: V
  label: ReactNode
  icon?: ReactNode
  /**
   * Compared with undefined when drawn, so a count of 0 still shows.
   */
  count?: number
  disabled?: boolean
}

export interface TabsProps<V extends string> {
  items: readonly TabItem<V>[]
  value: V
  onValueChange: (value: V) => void
  /** What is chosen here; read aloud. */
  label: string
  /** A line of words above a page, or a small switch between a few views. */
  look?: 'line' | 'segments'
  /** What belongs to the open tab. */
  children?: ReactNode
  className?: string
  /** For the part below the tabs. */
  panelClassName?: string
}

/**
 * There is one panel, not one per tab. It carries the current `value`, so it counts as the open
 * one, and the caller swaps `children` to match. Null children still draw an empty panel; only
 * undefined leaves it out.
 */
export function Tabs<V extends string>({
  items,
  value,
  onValueChange,
  label,
  look = 'line',
  children,
  className,
  panelClassName,
}: TabsProps<V>) {
  const line = look === 'line'
  return (
    <Primitive.Root
      value={value}
      onValueChange={next => {
        // Radix hands back a plain string. Looking it up returns the item's own value, typed V
        // without a cast, and drops a string that fits no item.
        const item = items.find(({ value }) => value === next)
        if (item) onValueChange(item.value)
      }}
      className={cn('min-w-0', className)}
    >
      <Primitive.List
        aria-label={label}
        className={line ? 'flex gap-5 border-b' : 'inline-flex max-w-full gap-0.5 rounded-lg bg-foreground-5 p-0.5'}
      >
        {items.map(item => (
          <Primitive.Trigger
            key={item.value}
            value={item.value}
            disabled={item.disabled}
            className={cn(
              'flex min-w-0 select-none items-center gap-1.5 whitespace-nowrap text-muted-foreground transition-colors disabled:opacity-45 enabled:hover:text-foreground data-[state=active]:text-foreground [&_svg]:size-4',
              line
                ? '-mb-px h-9 border-transparent border-b-2 font-medium data-[state=active]:border-brand'
                : 'h-6.5 justify-center rounded-md px-2.5 data-[state=active]:bg-background data-[state=active]:font-medium data-[state=active]:shadow-card',
            )}
          >
            {item.icon}
            <span className="truncate">{item.label}</span>
            {item.count !== undefined && (
              <span className="font-normal text-muted-foreground text-xs tabular-nums">{item.count}</span>
            )}
          </Primitive.Trigger>
        ))}
      </Primitive.List>
      {children !== undefined && (
        <Primitive.Content value={value} tabIndex={-1} className={cn('outline-none', panelClassName)}>
          {children}
        </Primitive.Content>
      )}
    </Primitive.Root>
  )
}
