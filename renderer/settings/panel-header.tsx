/*
 * Draws a header with a title that is cut short before the actions shrink, their box left out when
 * absent.
 */
import type { ReactNode } from 'react'

export const PanelHeader = ({ title, actions }: { title: string; actions?: ReactNode }) => (
  <header className="flex h-13 shrink-0 items-center justify-between gap-4 border-b px-6">
    <h1 className="truncate font-semibold text-base">{title}</h1>
    {actions && <div className="flex shrink-0 items-center gap-2">{actions}</div>}
  </header>
)
