/*
 * Draws a controlled checkbox with three looks, alone or with a clickable label beside it. The box
 * is built once and then either returned as it is or wrapped together with the words, which are
 * tied to it by a shared id.
 */
import { Check, Minus } from 'lucide-react'
import { Checkbox as Primitive } from 'radix-ui'
import { type ComponentProps, type ReactNode, useId } from 'react'
import { cn } from '../cn'

export interface CheckboxProps
  extends Omit<ComponentProps<typeof Primitive.Root>, 'onCheckedChange' | 'checked' | 'defaultChecked'> {
  /**
   * 'indeterminate' can be shown but is not reported back: a click on such a box reports true.
   */
  checked: boolean | 'indeterminate'
  onCheckedChange: (checked: boolean) => void
  /** The words beside the box; a click on them ticks it too. */
  children?: ReactNode
}

export function Checkbox({ checked, onCheckedChange, children, className, id, ...props }: CheckboxProps) {
  // The hook runs even when an `id` is given, since hooks must not be conditional. The same
  // fallback is used for the box and for `htmlFor`; if they differed, the words would no longer
  // tick it.
  const ownId = useId()
  const box = (
    <Primitive.Root
      {...props}
      id={id ?? ownId}
      checked={checked}
      onCheckedChange={next => onCheckedChange(next === true)}
      className={cn(
        'flex size-4 shrink-0 items-center justify-center rounded-sm border border-foreground-30 bg-background text-white transition-colors hover:border-muted-foreground disabled:opacity-45 aria-invalid:border-destructive data-[state=checked]:border-brand data-[state=indeterminate]:border-brand data-[state=checked]:bg-brand data-[state=indeterminate]:bg-brand',
        !children && className,
      )}
    >
      <Primitive.Indicator>
        {checked === 'indeterminate' ? <Minus className="size-3 stroke-3" /> : <Check className="size-3 stroke-3" />}
      </Primitive.Indicator>
    </Primitive.Root>
  )
  // `className` goes to the outermost element: the box here, the wrapper below.
  if (!children) return box
  return (
    <div className={cn('flex items-start gap-2', className)}>
      <span className="flex h-5 items-center">{box}</span>
      <label htmlFor={id ?? ownId} className={cn('min-w-0 select-none', props.disabled && 'opacity-45')}>
        {children}
      </label>
    </div>
  )
}
