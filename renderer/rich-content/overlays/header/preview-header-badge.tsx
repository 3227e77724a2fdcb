import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../../../ui'

/** What the badge stands for. All look alike. */
export type PreviewBadgeVariant =
  | 'edit'
  | 'write'
  | 'read'
  | 'bash'
  | 'grep'
  | 'glob'
  | 'blue'
  | 'amber'
  | 'orange'
  | 'green'
  | 'purple'
  | 'gray'
  | 'default'

export interface PreviewHeaderBadgeProps extends Omit<ComponentProps<'button'>, 'children' | 'type'> {
  icon?: ReactNode
  label: string
  variant?: PreviewBadgeVariant
  /** Whether a long label gives way to its neighbours. */
  shrinkable?: boolean
}

/** A name or a kind in the header of a preview; with `onClick`, or as a menu's trigger, it is a button. */
export function PreviewHeaderBadge({
  icon,
  label,
  variant = 'default',
  shrinkable = false,
  title = label,
  className,
  ...props
}: PreviewHeaderBadgeProps) {
  const isButton = Boolean(props.onClick || props['aria-haspopup'])
  const look = cn(
    'inline-flex h-6.5 items-center gap-1.5 rounded-md bg-background px-2 text-foreground/70 text-xs shadow-[0_0_0_1px_var(--border)] [&_svg]:size-3.5 [&_svg]:shrink-0',
    shrinkable || isButton ? 'min-w-0 shrink' : 'shrink-0',
    className,
  )
  const text = (
    <>
      {icon}
      <span className="truncate">{label}</span>
    </>
  )
  if (!isButton)
    return (
      <span className={look} title={title} data-variant={variant}>
        {text}
      </span>
    )
  return (
    <button {...props} type="button" title={title} data-variant={variant} className={cn(look, 'hover:underline')}>
      {text}
    </button>
  )
}
