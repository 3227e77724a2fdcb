/*
 * Draws a settings row with label and description at the start and controls at the end. With
 * onClick the whole row becomes a button; otherwise it is a plain element.
 */
import type { ReactNode } from 'react'
import { cn, EllipsisText } from '../../ui'
import { rowSpacing, settingsUI } from './settings-ui'

export interface SettingsRowProps {
  label: ReactNode
  description?: string
  /** For a description that must be read to its end. Others are cut to one line. */
  wraps?: boolean
  children?: ReactNode
  /**
   * Makes the row itself a button, and HTML allows no further buttons or inputs inside one, so
   * children and action should then only display something.
   */
  onClick?: () => void
  action?: ReactNode
  className?: string
  inCard?: boolean
}

export function SettingsRow({
  label,
  description,
  wraps = false,
  children,
  onClick,
  action,
  className,
  inCard = true,
}: SettingsRowProps) {
  const look = cn('flex w-full items-center gap-4 text-left', rowSpacing(inCard), className)
  // The capital letter matters: JSX would take a lower-case name for an HTML tag instead of this
  // variable.
  const Description = wraps ? 'span' : EllipsisText
  // Built from spans, because a button may not contain block elements such as div or p.
  const content = (
    <>
      <span className={settingsUI.labelGroup}>
        <span className={settingsUI.label}>{label}</span>
        {description && (
          <Description className={cn(settingsUI.description, settingsUI.labelDescriptionGap)}>
            {description}
          </Description>
        )}
      </span>
      {(children || action) && (
        <span className="flex shrink-0 items-center gap-2">
          {children}
          {action}
        </span>
      )}
    </>
  )
  if (!onClick) return <div className={look}>{content}</div>
  return (
    <button type="button" onClick={onClick} className={cn(look, '-outline-offset-2 transition-colors hover:bg-hover')}>
      {content}
    </button>
  )
}
