import { cva, type VariantProps } from 'class-variance-authority'
import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../cn'
import { Spinner } from '../page/spinner'

const buttonLook = cva(
  'inline-flex shrink-0 select-none items-center justify-center gap-1.5 whitespace-nowrap rounded-md font-medium text-sm transition-colors disabled:opacity-45 [&_svg]:size-4 [&_svg]:shrink-0',
  {
    variants: {
      variant: {
        primary:
          'bg-brand text-brand-foreground enabled:hover:bg-brand-hover enabled:active:bg-brand-pressed aria-busy:bg-brand-hover',
        plain:
          'border border-field-border bg-background text-foreground aria-expanded:bg-foreground-5 enabled:hover:bg-foreground-3 enabled:active:bg-foreground-5',
        ghost: 'text-foreground aria-expanded:bg-hover enabled:hover:bg-hover enabled:active:bg-pressed',
        danger:
          'bg-destructive text-white enabled:hover:bg-destructive-hover enabled:active:bg-destructive-pressed aria-busy:bg-destructive-hover',
        link: 'text-brand-text underline-offset-3 enabled:hover:underline enabled:active:opacity-70',
      },
      size: { sm: 'h-7 px-2.5', md: 'h-8 px-3' },
    },
    compoundVariants: [
      // Two Chinese characters leave room for the sign of work, so the button keeps its width.
      { variant: ['primary', 'plain', 'danger'], size: 'md', className: 'min-w-18' },
      { variant: ['primary', 'plain', 'danger'], size: 'sm', className: 'min-w-14' },
      { variant: 'link', className: 'h-auto px-0' },
    ],
    defaultVariants: { variant: 'plain', size: 'md' },
  },
)

export interface ButtonProps extends ComponentProps<'button'>, VariantProps<typeof buttonLook> {
  icon?: ReactNode
  /** Shows that the button's work goes on. It keeps the focus and takes no second click. */
  loading?: boolean
}

export function Button({
  variant,
  size,
  icon,
  loading = false,
  className,
  children,
  onClick,
  type = 'button',
  ...props
}: ButtonProps) {
  return (
    <button
      {...props}
      type={type}
      aria-busy={loading || undefined}
      aria-disabled={loading || undefined}
      onClick={event => {
        if (loading) event.preventDefault()
        else onClick?.(event)
      }}
      className={cn(buttonLook({ variant, size }), className)}
    >
      {loading ? <Spinner decorative /> : icon}
      {children}
    </button>
  )
}
