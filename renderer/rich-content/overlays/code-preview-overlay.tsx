/*
 * Shows a file's text in an overlay, with the command above it if there is one. The mode picks
 * both the badge and the wording of an error, while the code itself goes to the viewer in either
 * case. The component keeps no state: whether it is open is up to its caller, who is told through
 * onClose.
 */
import { BookOpen, PenLine } from 'lucide-react'
import { t } from '../../shell/i18n'
import type { CodeTheme } from '../markdown/highlighter'
import { ContentFrame } from './content-frame'
import { HighlightedCodeViewer } from './highlighted-code-viewer'
import { PreviewOverlay } from './preview-overlay'

export interface CodePreviewOverlayProps {
  isOpen: boolean
  onClose: () => void
  content: string
  filePath?: string
  language?: string
  /** What the agent did with the file. */
  mode?: 'read' | 'write'
  /**
   * The number of the first line in content, counted from 1. It goes to the viewer as well as into
   * the subtitle, so both count from the same line.
   */
  startLine?: number
  /** Lines of the whole file, and how many of them are shown. */
  totalLines?: number
  numLines?: number
  theme?: CodeTheme
  /** Why reading or writing failed. */
  error?: string
  embedded?: boolean
  /** A shell command to show above the code. */
  command?: string
}

/**
 * In pixels the same as max-w-212.5 on the command panel, at the usual 16 pixels per rem; change
 * both together, or the panel and the code no longer line up.
 */
const WIDTH = 850

/** The text of a file as the agent read or wrote it. */
export function CodePreviewOverlay({
  isOpen,
  onClose,
  content,
  filePath,
  language,
  mode = 'read',
  startLine = 1,
  totalLines,
  numLines,
  theme,
  error,
  embedded,
  command,
}: CodePreviewOverlayProps) {
  const isRead = mode === 'read'
  const isPart = totalLines !== undefined && numLines !== undefined
  return (
    <PreviewOverlay
      isOpen={isOpen}
      onClose={onClose}
      embedded={embedded}
      typeBadge={
        isRead
          ? { icon: <BookOpen />, label: 'Read', variant: 'blue' }
          : { icon: <PenLine />, label: 'Write', variant: 'amber' }
      }
      filePath={filePath}
      subtitle={isPart ? `Lines ${startLine}–${startLine + numLines - 1} of ${totalLines}` : undefined}
      error={error ? { label: isRead ? 'Read Failed' : 'Write Failed', message: error } : undefined}
    >
      {command && (
        <section aria-label="Command" className="w-full px-6">
          <div className="mx-auto max-w-212.5 rounded-lg border bg-background px-4 py-3">
            <h2 className="font-semibold text-muted-foreground text-xs">Command</h2>
            <pre className="mt-1 overflow-x-auto font-mono text-sm">
              <span className="select-none text-muted-foreground">$ </span>
              {command}
            </pre>
          </div>
        </section>
      )}
      <ContentFrame title={t('overlay.code')} fitContent minWidth={WIDTH}>
        <HighlightedCodeViewer
          code={content}
          filePath={filePath}
          language={language}
          startLine={startLine}
          theme={theme}
        />
      </ContentFrame>
    </PreviewOverlay>
  )
}
