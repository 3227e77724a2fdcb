import { cn } from '../../ui'

/** A path, command or pattern on one line. The browser's own tooltip shows all of it: lists hold hundreds of these. */
export const CodeLine = ({ children, className }: { children: string; className?: string }) => (
  <span title={children} className={cn('block min-w-0 truncate font-mono text-xs', className)}>
    {children}
  </span>
)
