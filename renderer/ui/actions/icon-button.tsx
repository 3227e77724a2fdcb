import { cva, type VariantProps } from 'class-variance-authority'
import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../cn'
import { Tooltip, type TooltipProps } from '../layers/tooltip'
import { Spinner } from '../page/spinner'

const iconButtonLook = cva(
  'inline-flex shrink-0 select-none items-center justify-center rounded-md text-muted-foreground transition-colors disabled:opacity-45 aria-expanded:bg-hover aria-expanded:text-foreground aria-pressed:bg-pressed aria-pressed:text-foreground enabled:hover:bg-hover enabled:hover:text-foreground enabled:aria-pressed:hover:bg-pressed enabled:active:bg-pressed [&_svg]:shrink-0',
  {
    variants: {
      size: {
        xs: 'size-6 [&_svg]:size-3.5',
        sm: 'size-7 [&_svg]:size-4',
        md: 'size-8 [&_svg]:size-4',
      },
      variant: { ghost: '', plain: 'border border-field-border bg-background' },
    },
    defaultVariants: { size: 'sm', variant: 'ghost' },
  },
)

export interface IconButtonProps
  extends Omit<ComponentProps<'button'>, 'children'>,
    VariantProps<typeof iconButtonLook> {
  /** What the button does; read aloud, and shown beside it. */
  label: string
  icon: ReactNode
  loading?: boolean
  /** For a button that stays on or off. */
  pressed?: boolean
  /** Where fewer words do beside the thing that the label names. */
  tooltip?: string
  tooltipSide?: TooltipProps['side']
}

export function IconButton({
  label,
  icon,
  loading = false,
  pressed,
  size,
  variant,
  tooltip = label,
  tooltipSide,
  className,
  onClick,
  ...props
}: IconButtonProps) {
  return (
    <Tooltip content={tooltip} side={tooltipSide}>
      <button
        type="button"
        {...props}
        aria-label={label}
        aria-pressed={pressed}
        aria-busy={loading || undefined}
        aria-disabled={loading || undefined}
        onClick={event => {
          if (loading) event.preventDefault()
          else onClick?.(event)
        }}
        className={cn(iconButtonLook({ size, variant }), className)}
      >
        {loading ? <Spinner decorative /> : icon}
      </button>
    </Tooltip>
  )
}
