import { cn } from '../../ui'
import { HighlightedLines } from '../markdown/highlighted-lines'
import type { CodeTheme } from '../markdown/highlighter'
import { resolveLanguage } from '../markdown/languages'

export interface HighlightedCodeViewerProps {
  code: string
  language?: string
  /** Tells the language when none is given. */
  filePath?: string
  startLine?: number
  theme?: CodeTheme
  onReady?: () => void
  className?: string
}

/** A text with numbered lines and colours, to read only. It fills the place that it is given. */
export const HighlightedCodeViewer = ({
  code,
  language,
  filePath,
  startLine = 1,
  theme,
  onReady,
  className,
}: HighlightedCodeViewerProps) => (
  <pre className={cn('h-full overflow-auto bg-background py-3 font-mono text-[13px] leading-[1.6]', className)}>
    <code className="block w-max min-w-full">
      <HighlightedLines
        code={code}
        language={resolveLanguage(language, filePath)}
        theme={theme}
        startLine={startLine}
        onReady={onReady}
      />
    </code>
  </pre>
)
