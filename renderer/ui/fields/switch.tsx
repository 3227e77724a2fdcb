/*
 * A Radix switch in two sizes that can also show, with a spinner in its thumb, that a change is
 * being saved. The caller's props are spread first, so the state worked out here wins over them.
 */
import { Switch as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from '../cn'
import { Spinner } from '../page/spinner'

export interface SwitchProps extends ComponentProps<typeof Primitive.Root> {
  size?: 'sm' | 'md'
  /** The change is being saved; a further one waits. */
  loading?: boolean
}

export function Switch({ size = 'md', loading = false, disabled, className, ...props }: SwitchProps) {
  // The thumb's travel has to fit the track: width 9 less 1 of padding leaves 8, which is thumb 4
  // plus shift 4; the small one has 7 - 1 = 3 + 3.
  const small = size === 'sm'
  return (
    <Primitive.Root
      {...props}
      disabled={disabled || loading}
      aria-busy={loading || undefined}
      className={cn(
        'inline-flex shrink-0 items-center rounded-full bg-foreground-20 p-0.5 transition-colors enabled:hover:bg-foreground-30 data-[state=checked]:bg-brand data-[state=checked]:enabled:hover:bg-brand-hover',
        small ? 'h-4 w-7' : 'h-5 w-9',
        disabled && 'opacity-45',
        className,
      )}
    >
      <Primitive.Thumb
        className={cn(
          'flex items-center justify-center rounded-full bg-white text-brand shadow-card transition-transform',
          small ? 'size-3 data-[state=checked]:translate-x-3' : 'size-4 data-[state=checked]:translate-x-4',
        )}
      >
        {loading && <Spinner decorative className={small ? 'size-2.5' : 'size-3'} />}
      </Primitive.Thumb>
    </Primitive.Root>
  )
}
