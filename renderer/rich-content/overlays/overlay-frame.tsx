/*
 * Builds the two parts of a preview's frame: a header of fixed height, and a body that can scroll
 * beneath it. The header reads a record of optional fields and leaves out whatever is not given.
 * The body is told how many pixels of its top are covered, so it works both under a header that
 * lies over it and, with 0, below one that takes its own space. An error stands inside the body,
 * above the children.
 */
import type { ReactNode } from 'react'
import { t } from '../../shell/i18n'
import { cn } from '../../ui'
import { CopyButton } from './header/copy-button'
import { FilePathBadge } from './header/file-path-badge'
import { PreviewHeader } from './header/preview-header'
import { type PreviewBadgeVariant, PreviewHeaderBadge } from './header/preview-header-badge'

/** What every full-window view says about itself. */
export interface OverlayHead {
  typeBadge?: { icon?: ReactNode; label: string; variant?: PreviewBadgeVariant }
  /** Shown instead of a title. */
  filePath?: string
  title?: string
  /**
   * Has an effect only while the title is shown, so not beside a filePath.
   */
  onTitleClick?: () => void
  subtitle?: string
  headerActions?: ReactNode
  /** Adds a button that copies this text. */
  copyContent?: string
}

export interface OverlayError {
  label: string
  message: string
}

export const HEADER_HEIGHT = 48
/**
 * In pixels. With 48 covered, the content starts at 72, the mask turns from clear at 48 to opaque
 * at 72, and the last 24 fade out again. Padding and mask use the same sums, so that content at
 * rest is not faded.
 */
const FADE = 24

/**
 * An empty copyContent still counts, because only undefined means that there is no copy button.
 * The other fields count by truthiness, as they do when the header draws them.
 */
export const hasOverlayHeader = (head: OverlayHead) =>
  Boolean(head.typeBadge || head.filePath || head.title || head.subtitle || head.headerActions) ||
  head.copyContent !== undefined

export const OverlayHeader = ({
  head,
  onClose,
  className,
}: {
  head: OverlayHead
  onClose: () => void
  className?: string
}) => (
  <PreviewHeader
    height={HEADER_HEIGHT}
    onClose={onClose}
    className={className}
    rightActions={
      <>
        {head.copyContent !== undefined && <CopyButton content={head.copyContent} title={t('common.copyAll')} />}
        {head.headerActions}
      </>
    }
  >
    {head.typeBadge && <PreviewHeaderBadge {...head.typeBadge} />}
    {head.filePath ? (
      <FilePathBadge filePath={head.filePath} />
    ) : (
      head.title && <PreviewHeaderBadge label={head.title} onClick={head.onTitleClick} shrinkable />
    )}
    {head.subtitle && <PreviewHeaderBadge label={head.subtitle} />}
  </PreviewHeader>
)

interface OverlayBodyProps {
  error?: OverlayError
  /** How much of the top the header covers. */
  covered: number
  children?: ReactNode
  className?: string
}

/** Scrolls under the header and fades at both ends. A short content stands in the middle. */
export const OverlayBody = ({ error, covered, children, className }: OverlayBodyProps) => (
  <div
    className={cn('relative overflow-y-auto', className)}
    style={{
      paddingBlock: `${covered + FADE}px ${FADE}px`,
      scrollPaddingTop: covered + FADE,
      maskImage: `linear-gradient(transparent ${covered}px, black ${covered + FADE}px calc(100% - ${FADE}px), transparent)`,
    }}
  >
    <div className="flex min-h-full flex-col justify-center">
      {error && <OverlayErrorBanner {...error} />}
      {children}
    </div>
  </div>
)

export const OverlayErrorBanner = ({ label, message }: OverlayError) => (
  <div className="mb-4 px-6">
    <div role="alert" className="mx-auto max-w-212.5 rounded-lg bg-destructive/6 px-4 py-3 text-destructive-text">
      <p className="font-semibold text-xs">{label}</p>
      <p className="mt-1 whitespace-pre-wrap font-mono text-sm">{message}</p>
    </div>
  </div>
)
