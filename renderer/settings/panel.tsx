import type { ReactNode } from 'react'
import { ErrorNote, ScrollArea, Spinner } from '../ui'
import { PanelHeader } from './panel-header'

/** A page of the area: its header, and below it a column that scrolls. */
export const Panel = ({ title, actions, children }: { title: string; actions?: ReactNode; children: ReactNode }) => (
  <div className="flex min-w-0 flex-1 flex-col">
    <PanelHeader title={title} actions={actions} />
    <ScrollArea label={title} className="relative flex-1 px-6">
      <div className="mx-auto flex max-w-150 flex-col gap-7 pt-6 pb-12">{children}</div>
    </ScrollArea>
  </div>
)

/** Stands in place of controls whose stored values aren't known, so that nothing can overwrite them. */
export const NotLoaded = ({ error, onRetry }: { error?: string; onRetry: () => void }) =>
  error ? (
    <ErrorNote onRetry={onRetry}>加载失败：{error}</ErrorNote>
  ) : (
    <Spinner className="mx-auto my-10 text-muted-foreground" />
  )
