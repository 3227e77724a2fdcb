import type { ReactNode } from 'react'
import { cn } from '../../ui'
import { settingsUI } from './settings-ui'

const cardLook = 'overflow-hidden rounded-lg border bg-background shadow-card'

/** A hairline above each child but the first, inset by the card's spacing. */
export const dividedLook =
  '*:relative *:not-first:before:absolute *:not-first:before:inset-x-4 *:not-first:before:top-0 *:not-first:before:border-border *:not-first:before:border-t'

export interface SettingsCardProps {
  children: ReactNode
  className?: string
  divided?: boolean
}

export const SettingsCard = ({ children, className, divided = true }: SettingsCardProps) => (
  <div className={cn(cardLook, divided && dividedLook, className)}>{children}</div>
)

/** Its children stand at the end; "mr-auto" pushes one to the start. */
export const SettingsCardFooter = ({ children }: { children: ReactNode }) => (
  <div className="flex items-center justify-end gap-2 border-t bg-foreground-3 px-4 py-2.5 before:hidden">
    {children}
  </div>
)

export interface TitledCardProps {
  title: string
  note: string
  badge?: ReactNode
  children: ReactNode
}

/** A divided card that says what it lists. */
export const TitledCard = ({ title, note, badge, children }: TitledCardProps) => (
  <section aria-label={title} className={cn(cardLook, dividedLook)}>
    <header className="flex items-start gap-4 px-4 py-3">
      <div className={settingsUI.labelGroup}>
        <h3 className={settingsUI.label}>{title}</h3>
        <p className={cn(settingsUI.description, settingsUI.labelDescriptionGap)}>{note}</p>
      </div>
      {badge}
    </header>
    {children}
  </section>
)

/** In place of the lines of an empty list. */
export const EmptyLine = ({ children }: { children: ReactNode }) => (
  <p className="px-4 py-5 text-center text-muted-foreground text-sm">{children}</p>
)
