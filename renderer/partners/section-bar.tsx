import type { ReactNode } from 'react'

interface SectionBarProps {
  title: string
  description: ReactNode
  children?: ReactNode
}

/** The head of a part of the manage page. It stays at the top while that part scrolls. */
export const SectionBar = ({ title, description, children }: SectionBarProps) => (
  <div className="sticky top-0 z-10 flex flex-wrap items-center gap-x-4 gap-y-2 bg-background py-3">
    <div className="min-w-48 flex-1">
      <h2 className="font-semibold text-lg">{title}</h2>
      <p className="text-muted-foreground text-xs">{description}</p>
    </div>
    <div className="flex items-center gap-2">{children}</div>
  </div>
)
