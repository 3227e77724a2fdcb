/*
 * Renders a controlled group of radio buttons with words beside them, stacked or in a line. Each
 * option becomes a Radix item and a separate label, joined by an id, so a click on the label or
 * its description chooses the option. The choice goes out through `onValueChange` and shows once
 * the caller passes it back as `value`.
 */
import { RadioGroup as Primitive } from 'radix-ui'
import { type ComponentProps, type ReactNode, useId } from 'react'
import { cn } from '../cn'

export interface RadioOption<V extends string> {
  /**
   * Serves as the React key too and must be unique in the group.
   */
  value: V
  label: ReactNode
  description?: ReactNode
  disabled?: boolean
}

export interface RadioGroupProps<V extends string>
  extends Omit<ComponentProps<typeof Primitive.Root>, 'value' | 'onValueChange' | 'defaultValue' | 'children'> {
  options: readonly RadioOption<V>[]
  /**
   * Undefined leaves every button empty while the group stays controlled.
   */
  value: V | undefined
  onValueChange: (value: V) => void
  /** Side by side instead of one below the other. */
  inline?: boolean
}

export function RadioGroup<V extends string>({
  options,
  value,
  onValueChange,
  inline = false,
  className,
  ...props
}: RadioGroupProps<V>) {
  // One id for the group, extended by the position: the third option gets the suffix "-2". This
  // keeps several groups on a page apart and needs nothing of the values' characters.
  const id = useId()
  return (
    <Primitive.Root
      {...props}
      value={value ?? ''}
      onValueChange={next => {
        // The lookup narrows the string to V without a cast and passes on known options only.
        const option = options.find(({ value }) => value === next)
        if (option) onValueChange(option.value)
      }}
      className={cn('flex', inline ? 'flex-wrap gap-x-5 gap-y-2' : 'flex-col gap-2.5', className)}
    >
      {options.map((option, index) => {
        // Radix disables the items itself when the whole group is disabled, but the label lies
        // outside the item. It has to combine both flags to be dimmed along with its button.
        const disabled = option.disabled || props.disabled
        return (
          <div key={option.value} className="flex items-start gap-2">
            <span className="flex h-5 items-center">
              <Primitive.Item
                id={`${id}-${index}`}
                value={option.value}
                disabled={option.disabled}
                className="flex size-4 shrink-0 items-center justify-center rounded-full border border-foreground-30 bg-background transition-colors hover:border-muted-foreground disabled:opacity-45 data-[state=checked]:border-brand data-[state=checked]:bg-brand"
              >
                <Primitive.Indicator className="size-1.5 rounded-full bg-white" />
              </Primitive.Item>
            </span>
            <label htmlFor={`${id}-${index}`} className={cn('min-w-0 select-none', disabled && 'opacity-45')}>
              {option.label}
              {option.description && <span className="block text-muted-foreground text-xs">{option.description}</span>}
            </label>
          </div>
        )
      })}
    </Primitive.Root>
  )
}
