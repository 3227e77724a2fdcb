import { Table } from 'lucide-react'
import type { ReactNode } from 'react'
import { PreviewOverlay } from '../overlays/preview-overlay'

export interface DataTableOverlayProps {
  isOpen: boolean
  onClose: () => void
  title: string
  subtitle?: string
  headerActions?: ReactNode
  children: ReactNode
}

/** A table over the whole window. It scrolls in its own card, so that its head and both its bars stay in sight. */
export const DataTableOverlay = ({ title, children, ...props }: DataTableOverlayProps) => (
  <PreviewOverlay {...props} title={title} typeBadge={{ icon: <Table />, label: 'Table' }}>
    <div className="px-6">
      <section
        aria-label={title}
        className="mx-auto max-h-[calc(100vh-6rem)] w-fit min-w-[min(100%,850px)] max-w-full overflow-auto rounded-lg border bg-background shadow-card"
      >
        {children}
      </section>
    </div>
  </PreviewOverlay>
)
