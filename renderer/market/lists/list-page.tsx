import { RotateCw } from 'lucide-react'
import type { ReactNode } from 'react'
import { usePageState } from '../../shell/stores/page-store'
import {
  cn,
  ErrorNote,
  IconButton,
  LoadMore,
  type LoadMoreProps,
  PageHeader,
  type PageHeaderProps,
  Spinner,
} from '../../ui'
import type { PagedList } from './paged-list'

interface ListPageProps extends PageHeaderProps {
  filters?: ReactNode
  /** What the list is; read aloud. */
  label: string
  children: ReactNode
}

/** Head and filters stay, the list scrolls below them. */
export const ListPage = ({ filters, label, children, ...header }: ListPageProps) => (
  <div className="flex h-full min-h-0 flex-col">
    <div className="flex flex-col gap-4 px-6 pt-5 pb-3">
      <PageHeader {...header} />
      {filters}
    </div>
    <section aria-label={label} className="relative flex min-h-0 flex-1 flex-col overflow-y-auto px-6 pt-1 pb-5">
      {children}
    </section>
  </div>
)

export const RefreshButton = ({ label, busy, onClick }: { label: string; busy: boolean; onClick: () => void }) => (
  <IconButton label={label} size="md" icon={<RotateCw />} loading={busy} onClick={onClick} />
)

export const ListSpinner = ({ label, text = `${label}…` }: { label: string; text?: string }) => (
  <div role="status" aria-label={label} className="flex items-center justify-center gap-2 py-24 text-muted-foreground">
    <Spinner decorative />
    {text}
  </div>
)

interface ListFacesProps<Row, Query> {
  list: PagedList<Row, Query>
  loading: ReactNode
  empty: ReactNode
  /** Where a filter of the page lets no row through. */
  isEmpty?: boolean
  onRetry?: () => void
  children: ReactNode
}

/** Loading, failed, empty or full. Rows that stand there stay below the note of a failed reload. */
export function ListFaces<Row, Query>({
  list,
  loading,
  empty,
  isEmpty,
  onRetry,
  children,
}: ListFacesProps<Row, Query>) {
  const { rows, busy, failed, error } = usePageState(list)
  if (busy === 'first') return loading
  const hasNothing = isEmpty ?? rows.length === 0
  return (
    <>
      {failed === 'first' && (
        // It stays in view: the change whose reload has failed may have been made far down the list.
        <div className="sticky -top-1 z-10 mb-3 rounded-b-lg bg-background">
          <ErrorNote onRetry={onRetry ?? list.reload}>{error}</ErrorNote>
        </div>
      )}
      {hasNothing ? failed !== 'first' && empty : children}
    </>
  )
}

type ListEndProps<Row, Query> = { list: PagedList<Row, Query> } & Pick<
  LoadMoreProps,
  'moreText' | 'loadingText' | 'endText' | 'className'
>

export function ListEnd<Row, Query>({ list, className, ...texts }: ListEndProps<Row, Query>) {
  const { hasMore, busy, failed, error } = usePageState(list)
  return (
    <LoadMore
      {...texts}
      // After a failed reload only its own retry goes on, or the list would ask for ever.
      hasMore={hasMore && failed !== 'first'}
      endText={hasMore ? undefined : texts.endText}
      loading={busy === 'more'}
      error={failed === 'more' ? error : undefined}
      onLoad={list.more}
      className={cn('shrink-0', className)}
    />
  )
}
