import { Maximize2 } from 'lucide-react'
import { type ReactNode, useMemo, useState } from 'react'
import { t } from '../../../shell/i18n'
import { cn, IconButton, Spinner } from '../../../ui'
import { CodeBlock } from '../../markdown/code-block'
import { ItemNavigator } from '../../overlays/header/item-navigator'
import { BlockBoundary } from '../block-boundary'
import type { RichBlockProps } from '../rich-block'
import { type FilePreviewItem, type FilePreviewSpec, parseFilePreview } from './file-fence'

interface FilePreviewProps extends RichBlockProps {
  name: string
  /** Shows the files of an accepted fence. */
  children: (spec: FilePreviewSpec) => ReactNode
}

/** What a fence names, or its text while it names nothing. */
export function FilePreview({ name, code, className, children }: FilePreviewProps) {
  const spec = useMemo(() => parseFilePreview(code), [code])
  if (!spec) return <CodeBlock code={code} language="json" className={className} />
  return (
    <BlockBoundary name={name} code={code} language="json">
      {children(spec)}
    </BlockBoundary>
  )
}

export type FileChoice = ReturnType<typeof useFileChoice>

/** Which of the files is shown, and whether it covers the window. */
export function useFileChoice(items: readonly FilePreviewItem[]) {
  const [chosen, select] = useState(0)
  const [isOpen, setOpen] = useState(false)
  const activeIndex = chosen < items.length ? chosen : 0
  return {
    items,
    activeIndex,
    active: items[activeIndex] ?? { src: '' },
    select,
    isOpen,
    open: () => setOpen(true),
    close: () => setOpen(false),
  }
}

interface FileFrameProps {
  icon: ReactNode
  title: string
  choice: FileChoice
  actions?: ReactNode
  className?: string
  children: ReactNode
}

/** The frame of a page or a document: what it is, its neighbours, and the way to the whole window. */
export const FileFrame = ({ icon, title, choice, actions, className, children }: FileFrameProps) => (
  <figure className={cn('group/file overflow-hidden rounded-lg border', className)}>
    <figcaption className="flex h-9 select-none items-center gap-1.5 border-b bg-foreground-3 pr-1 pl-3 font-medium text-muted-foreground text-xs [&>svg]:size-3.5 [&>svg]:shrink-0">
      {icon}
      <span className="min-w-0 flex-1 truncate" title={title}>
        {title}
      </span>
      {actions}
      <ItemNavigator items={choice.items} activeIndex={choice.activeIndex} onSelect={choice.select} />
      <FullscreenButton choice={choice} />
    </figcaption>
    <div className="relative">{children}</div>
  </figure>
)

export const FullscreenButton = ({ choice, className }: { choice: FileChoice; className?: string }) => (
  <IconButton
    label={t('common.viewFullscreen')}
    icon={<Maximize2 />}
    onClick={choice.open}
    className={cn(
      '[&_svg]:size-3.5',
      choice.items.length < 2 && 'opacity-0 transition-opacity focus-visible:opacity-100 group-hover/file:opacity-100',
      className,
    )}
  />
)

/** In place of a file that is being read, or that cannot be read. */
export function FileNote({ isReading, error }: { isReading?: boolean; error?: string }) {
  if (isReading)
    return (
      // As high as the file will be.
      <p className="flex h-100 items-center justify-center gap-2 text-muted-foreground text-sm">
        <Spinner decorative />
        {t('common.loading')}
      </p>
    )
  if (!error) return null
  return (
    <p role="alert" className="px-4 py-8 text-center text-destructive-text text-sm">
      {error}
    </p>
  )
}

/** Tells that there is more below. */
export const BottomFade = () => (
  <div className="pointer-events-none absolute inset-x-0 bottom-0 z-10 h-8 bg-linear-to-b from-transparent to-foreground-3" />
)
