/*
 * Lays out the detail view of one item: picture, name and action on top, the text at the left and
 * a column of facts beside it. The caller fills the main part, for which `DetailSection` gives
 * titled blocks, while `Tags` draws a list of labels wherever one is wanted. Nothing here holds
 * state.
 */
import type { ReactNode } from 'react'
import { Badge, EllipsisText } from '../../ui'

/**
 * `facts` are drawn in the order of their keys, and a fact without a value still shows its label,
 * so leave out what should not appear.
 */
interface DetailLayoutProps {
  picture: ReactNode
  name: string
  summary?: string
  action: ReactNode
  /** The side column: labels with their values. */
  facts: Record<string, ReactNode>
  children: ReactNode
}

/** What a store tells of one of its goods. */
export const DetailLayout = ({ picture, name, summary, action, facts, children }: DetailLayoutProps) => (
  <>
    <div className="flex items-center gap-4 border-b pb-5">
      {picture}
      <div className="min-w-0 flex-1">
        <h3 className="font-semibold text-xl">
          <EllipsisText>{name}</EllipsisText>
        </h3>
        <EllipsisText lines={2} className="mt-0.5 text-muted-foreground">
          {summary}
        </EllipsisText>
      </div>
      {action}
    </div>
    <div className="flex gap-8 pt-5 max-md:flex-col">
      <div className="flex min-w-0 flex-1 flex-col gap-6">{children}</div>
      <dl className="wrap-anywhere flex w-48 shrink-0 flex-col gap-4">
        {Object.entries(facts).map(([label, value]) => (
          <div key={label}>
            <dt className="text-muted-foreground text-xs">{label}</dt>
            <dd className="mt-1 whitespace-pre-line">{value}</dd>
          </div>
        ))}
      </dl>
    </div>
  </>
)

export const DetailSection = ({ title, children }: { title: string; children: ReactNode }) => (
  <section>
    <h4 className="mb-2 font-semibold text-base">{title}</h4>
    {children}
  </section>
)

/**
 * Repeated tags are dropped because each tag is also its React key: a, b, a draws a and b. An
 * empty list shows a dash instead of a gap.
 */
export const Tags = ({ tags }: { tags: readonly string[] }) =>
  tags.length === 0 ? (
    '—'
  ) : (
    <span className="flex flex-wrap gap-1.5">
      {[...new Set(tags)].map(tag => (
        <Badge key={tag} tone="outline">
          {tag}
        </Badge>
      ))}
    </span>
  )
