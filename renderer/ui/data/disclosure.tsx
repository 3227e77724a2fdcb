import { ChevronRight } from 'lucide-react'
import { Collapsible } from 'radix-ui'
import type { ReactNode } from 'react'
import { cn } from '../cn'

export interface DisclosureProps {
  title: ReactNode
  /** Drawn only while it is open. */
  children: ReactNode
  defaultOpen?: boolean
  className?: string
}

/** A section that folds away below its title. */
export const Disclosure = ({ title, children, defaultOpen, className }: DisclosureProps) => (
  <Collapsible.Root defaultOpen={defaultOpen} className={cn('min-w-0', className)}>
    <Collapsible.Trigger className="group flex h-8 w-full select-none items-center gap-1.5 rounded-md bg-foreground-3 px-2 text-left font-medium transition-colors hover:bg-foreground-5">
      <ChevronRight className="size-3.5 shrink-0 text-muted-foreground transition-transform group-data-[state=open]:rotate-90" />
      <span className="truncate">{title}</span>
    </Collapsible.Trigger>
    <Collapsible.Content>
      <div className="flex flex-col gap-4 pt-3">{children}</div>
    </Collapsible.Content>
  </Collapsible.Root>
)
