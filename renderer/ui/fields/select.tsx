/*
 * A dropdown that offers a list of options and reports the value of the chosen one, built on the
 * Radix select. Each option value gets a prefix on its way into the toolkit, and the change
 * handler finds the option again by that prefixed text. The current option is looked up on every
 * render, so trigger and list both follow the options and value that the caller passes.
 */
import { Check, ChevronDown } from 'lucide-react'
import { Select as Primitive } from 'radix-ui'
import type { ComponentProps, ReactNode } from 'react'
import { menuSurface } from '../actions/menu-entries'
import { cn } from '../cn'
import { fieldFocus, fieldLook } from './field-look'

export interface SelectOption<V extends string = string> {
  value: V
  label: ReactNode
  icon?: ReactNode
  /**
   * Shown in the list only, outside the item's text; the closed trigger shows just icon and label.
   */
  description?: ReactNode
  disabled?: boolean
}

/**
 * The remaining button attributes land on the trigger. The omitted ones would clash with the
 * select's own meaning of value, change and content.
 */
export interface SelectProps<V extends string>
  extends Omit<ComponentProps<'button'>, 'value' | 'onChange' | 'children' | 'type' | 'name'> {
  /**
   * Values have to be unique: they are the React keys, and both lookups stop at the first match.
   */
  options: readonly SelectOption<V>[]
  /** Undefined, or a value that no option has, shows the placeholder. */
  value: V | undefined
  onValueChange: (value: V) => void
  placeholder?: string
  /** Lower and without a frame's weight, for a row of filters. */
  size?: 'sm' | 'md'
}

// The toolkit takes an empty value for "nothing chosen", while lists often offer an empty one, such as "all".
const MARK = '='

export function Select<V extends string>({
  options,
  value,
  onValueChange,
  placeholder = '请选择',
  size = 'md',
  disabled,
  className,
  ...trigger
}: SelectProps<V>) {
  // A value without an option leaves this undefined, and the root then gets the bare '', which
  // makes the toolkit show the placeholder. An option whose value is '' becomes '=' instead and so
  // counts as a real choice.
  const chosen = options.find(option => option.value === value)
  return (
    <Primitive.Root
      value={chosen ? MARK + chosen.value : ''}
      disabled={disabled}
      onValueChange={marked => {
        // Choosing "all" arrives here as "=all". Searching the options instead of cutting off the
        // prefix gives back a value of type V without a cast, and a text that fits no option is
        // dropped without calling the caller.
        const next = options.find(option => MARK + option.value === marked)
        if (next) onValueChange(next.value)
      }}
    >
      <Primitive.Trigger
        {...trigger}
        className={cn(
          fieldLook,
          fieldFocus,
          'flex select-none items-center gap-2 px-2.5 text-left data-[placeholder]:text-muted-foreground data-[state=open]:border-foreground-30',
          size === 'sm' ? 'h-7' : 'h-8',
          className,
        )}
      >
        <span className="flex min-w-0 flex-1 items-center gap-2 [&_svg]:size-4 [&_svg]:shrink-0">
          {chosen?.icon}
          <span className="truncate">
            <Primitive.Value placeholder={placeholder}>{chosen?.label}</Primitive.Value>
          </span>
        </span>
        <ChevronDown className="size-3.5 shrink-0 text-muted-foreground" />
      </Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          position="popper"
          sideOffset={4}
          collisionPadding={8}
          className={cn(
            menuSurface,
            'max-w-100 min-w-(--radix-select-trigger-width) [--menu-height:min(20rem,var(--radix-select-content-available-height))]',
          )}
        >
          <Primitive.Viewport>
            {options.length === 0 && <p className="px-2 py-1 text-muted-foreground">暂无可选项</p>}
            {options.map(option => (
              <Primitive.Item
                key={option.value}
                value={MARK + option.value}
                disabled={option.disabled}
                className="flex min-h-7 cursor-default select-none items-center gap-2 rounded-md px-2 py-1 outline-none data-[disabled]:opacity-45 data-[highlighted]:bg-hover [&_svg]:size-4 [&_svg]:shrink-0"
              >
                {option.icon}
                <span className="min-w-0 flex-1">
                  <Primitive.ItemText>{option.label}</Primitive.ItemText>
                  {option.description && (
                    <span className="block text-muted-foreground text-xs">{option.description}</span>
                  )}
                </span>
                <span className="w-3.5">
                  <Primitive.ItemIndicator>
                    <Check className="size-3.5! text-brand" />
                  </Primitive.ItemIndicator>
                </span>
              </Primitive.Item>
            ))}
          </Primitive.Viewport>
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  )
}
