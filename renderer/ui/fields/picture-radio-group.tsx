/*
 * Renders a controlled radio group as one row of equally wide picture tiles, each with a caption
 * and a check mark when chosen. Radix handles the keys and the checked state; a choice is matched
 * to its option before the caller hears of it, and the tile changes once `value` comes back.
 */
import { Check } from 'lucide-react'
import { RadioGroup as Primitive } from 'radix-ui'
import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../cn'

/**
 * `value` doubles as the React key, so no two options may share it.
 */
export interface PictureOption<V extends string> {
  value: V
  /**
   * Kept to one line and cut off when the tile is too narrow.
   */
  label: string
  /** 40 px wide and high. */
  picture: ReactNode
}

export interface PictureRadioGroupProps<V extends string>
  extends Omit<ComponentProps<typeof Primitive.Root>, 'value' | 'onValueChange' | 'defaultValue' | 'children'> {
  options: readonly PictureOption<V>[]
  /**
   * Undefined means nothing is chosen yet. Radix gets a string instead, because undefined would
   * make it keep a choice of its own.
   */
  value: V | undefined
  onValueChange: (value: V) => void
}

/** A choice among pictures that stand side by side. */
export function PictureRadioGroup<V extends string>({
  options,
  value,
  onValueChange,
  className,
  ...props
}: PictureRadioGroupProps<V>) {
  return (
    <Primitive.Root
      {...props}
      value={value ?? ''}
      onValueChange={next => {
        // Turns the plain string from Radix back into a V; one that belongs to no option is
        // ignored.
        const option = options.find(({ value }) => value === next)
        if (option) onValueChange(option.value)
      }}
      className={cn('grid auto-cols-fr grid-flow-col gap-2', className)}
    >
      {options.map(({ value, label, picture }) => (
        <Primitive.Item
          key={value}
          value={value}
          className="relative flex min-w-0 flex-col items-center gap-1.5 rounded-lg border px-1 pt-2.5 pb-2 text-muted-foreground text-xs transition-colors disabled:opacity-45 data-[state=checked]:border-brand data-[state=checked]:bg-brand/5 data-[state=checked]:text-foreground enabled:hover:border-foreground-20 enabled:data-[state=checked]:hover:border-brand"
        >
          <Primitive.Indicator className="absolute top-1 right-1 flex size-4 items-center justify-center rounded-full bg-brand text-brand-foreground [&>svg]:size-2.5 [&>svg]:stroke-3">
            <Check />
          </Primitive.Indicator>
          <span className="flex size-10 items-center justify-center">{picture}</span>
          <span className="max-w-full truncate">{label}</span>
        </Primitive.Item>
      ))}
    </Primitive.Root>
  )
}
