import { cva, type VariantProps } from 'class-variance-authority'
import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../cn'

const badgeLook = cva(
  'inline-flex h-5 min-w-0 max-w-full shrink-0 items-center gap-1 whitespace-nowrap rounded-sm px-1.5 font-medium text-xs [&_svg]:size-3 [&_svg]:shrink-0',
  {
    variants: {
      tone: {
        grey: 'bg-foreground-5 text-muted-foreground',
        outline: 'border text-muted-foreground',
        brand: 'bg-brand/9 text-brand-text',
        info: 'bg-info/10 text-info-text',
        success: 'bg-success/10 text-success-text',
        warning: 'bg-warning/11 text-warning-text',
        danger: 'bg-destructive/8 text-destructive-text',
      },
    },
    defaultVariants: { tone: 'grey' },
  },
)

export interface BadgeProps extends ComponentProps<'span'>, VariantProps<typeof badgeLook> {
  icon?: ReactNode
}

/** Keeps its width beside a title that is cut; the class "shrink" lets it give way. */
export const Badge = ({ tone, icon, className, children, ...props }: BadgeProps) => (
  <span {...props} className={cn(badgeLook({ tone }), className)}>
    {icon}
    <span className="truncate">{children}</span>
  </span>
)
