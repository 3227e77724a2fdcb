import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../cn'
import { EllipsisText } from './ellipsis-text'
import { openUnlessHandled } from './open-unless-handled'

export interface CardProps extends Omit<ComponentProps<'article'>, 'title'> {
  /** An avatar or icon before the title. */
  picture?: ReactNode
  title?: ReactNode
  /** A quiet line below the title: who made it, which version. */
  subtitle?: ReactNode
  /** Small controls in the upper right corner. */
  actions?: ReactNode
  /** Two lines at most; their room is kept free, so all cards of a row are alike. */
  description?: ReactNode
  /** The last line: marks at the left, figures or a button at the right. */
  footer?: ReactNode
  /** Makes the whole card a way in. Buttons on it keep their own meaning. */
  onOpen?: () => void
  selected?: boolean
}

export function Card({
  picture,
  title,
  subtitle,
  actions,
  description,
  footer,
  onOpen,
  selected = false,
  className,
  children,
  ...props
}: CardProps) {
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the title is a button, which serves the keyboard.
    <article
      {...props}
      onClick={onOpen && (event => openUnlessHandled(event, onOpen))}
      className={cn(
        'flex min-w-0 flex-col rounded-lg border bg-background p-4 text-sm shadow-card transition-[border-color,box-shadow]',
        onOpen && 'hover:border-foreground-20 hover:shadow-[0_2px_8px_rgb(0_0_0/6%)]',
        selected && 'border-brand! ring-1 ring-brand',
        className,
      )}
    >
      {(title || picture) && (
        <header className="flex items-center gap-3">
          {picture}
          <div className="min-w-0 flex-1">
            <h3 className="font-medium text-base">
              {onOpen ? (
                <button type="button" className="block max-w-full rounded-sm text-left" onClick={onOpen}>
                  <EllipsisText>{title}</EllipsisText>
                </button>
              ) : (
                <EllipsisText>{title}</EllipsisText>
              )}
            </h3>
            {subtitle && <EllipsisText className="text-muted-foreground text-xs">{subtitle}</EllipsisText>}
          </div>
          {actions && (
            <div className={cn('-mr-1.5 flex shrink-0 items-center', subtitle && 'self-start')}>{actions}</div>
          )}
        </header>
      )}
      {description !== undefined && (
        <EllipsisText lines={2} className="mt-3 min-h-10 text-muted-foreground">
          {description}
        </EllipsisText>
      )}
      {children}
      {footer && <footer className="mt-auto flex min-h-5 items-center justify-between gap-2 pt-3">{footer}</footer>}
    </article>
  )
}
