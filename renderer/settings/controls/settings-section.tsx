/*
 * Groups settings under a heading, with an optional description and an action at the end of the
 * header.
 */
import type { ReactNode } from 'react'
import { cn } from '../../ui'
import { settingsUI } from './settings-ui'

export interface SettingsSectionProps {
  title: string
  description?: string
  action?: ReactNode
  children: ReactNode
}

/**
 * The title also names the region for screen readers. The children are placed as they are, so a
 * caller that wants a card around them must bring it.
 */
export const SettingsSection = ({ title, description, action, children }: SettingsSectionProps) => (
  <section aria-label={title} className="flex flex-col gap-3">
    <header className="flex items-start justify-between gap-4">
      <div className={settingsUI.labelGroup}>
        <h2 className="font-semibold text-base">{title}</h2>
        {description && <p className={cn(settingsUI.description, settingsUI.labelDescriptionGap)}>{description}</p>}
      </div>
      {action}
    </header>
    {children}
  </section>
)
