/*
 * Lays out a titled block of the role page, with room for buttons beside its heading, and the note
 * shown in place of an empty list.
 */
import type { ReactNode } from 'react'

interface RoleSectionProps {
  title: string
  description: string
  actions?: ReactNode
  children: ReactNode
}

/**
 * The label gives the section an accessible name, which lets assistive technology offer it as a
 * region.
 */
export const RoleSection = ({ title, description, actions, children }: RoleSectionProps) => (
  <section aria-label={title} className="border-t py-4">
    <div className="mb-3 flex items-center gap-2">
      <div className="min-w-0 flex-1">
        <h3 className="font-medium text-base">{title}</h3>
        <p className="text-muted-foreground text-xs">{description}</p>
      </div>
      {actions}
    </div>
    {children}
  </section>
)

export const EmptyNote = ({ children }: { children: string }) => (
  <p className="rounded-lg bg-foreground-3 px-3.5 py-3 text-muted-foreground">{children}</p>
)
