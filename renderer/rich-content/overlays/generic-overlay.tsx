/*
 * Shows a text as a code block in a framed preview, or two versions of it in two columns. One
 * language is settled first, from the prop, the title or the text, and it serves the badge and the
 * code blocks alike. The overlay around it is left to `PreviewOverlay`, which gets the open state
 * and the error.
 */
import { FileCode } from 'lucide-react'
import { t } from '../../shell/i18n'
import { CodeBlock } from '../markdown/code-block'
import type { CodeTheme } from '../markdown/highlighter'
import { detectLanguage, detectLanguageFromPath } from '../markdown/languages'
import { ContentFrame } from './content-frame'
import { PreviewOverlay } from './preview-overlay'

export interface GenericOverlayProps {
  isOpen: boolean
  onClose: () => void
  content: string
  /** Told by the title or the text when missing. */
  language?: string
  title?: string
  theme?: CodeTheme
  /** Shows two versions side by side instead of `content`. */
  diffMode?: boolean
  /**
   * Read only in `diffMode`, as is `modifiedContent`; a missing side is shown as an empty text.
   */
  originalContent?: string
  modifiedContent?: string
  error?: string
  embedded?: boolean
}

/** Any text that has no view of its own. */
export function GenericOverlay({
  isOpen,
  onClose,
  content,
  language,
  title = t('overlay.preview'),
  theme,
  diffMode = false,
  originalContent = '',
  modifiedContent = '',
  error,
  embedded,
}: GenericOverlayProps) {
  // An empty `language` counts as missing too. In `diffMode` the modified text decides for both
  // columns, so that they are coloured by the same rules.
  const shownLanguage = language || languageOf(title, diffMode ? modifiedContent : content)
  const show = (code: string) => (
    <CodeBlock code={code} language={shownLanguage} mode="minimal" theme={theme} className="p-4" />
  )
  return (
    <PreviewOverlay
      isOpen={isOpen}
      onClose={onClose}
      embedded={embedded}
      typeBadge={{ icon: <FileCode />, label: shownLanguage, variant: 'gray' }}
      title={title}
      error={error ? { label: 'Tool Failed', message: error } : undefined}
    >
      <ContentFrame title={t('overlay.preview')}>
        {diffMode ? (
          <div className="grid flex-1 grid-cols-2 divide-x">
            <Version title="Original">{show(originalContent)}</Version>
            <Version title="Modified">{show(modifiedContent)}</Version>
          </div>
        ) : (
          show(content)
        )}
      </ContentFrame>
    </PreviewOverlay>
  )
}

/**
 * Each column scrolls by itself once it is taller than three quarters of the window; `min-w-0`
 * lets it stay at half the width when its lines are long.
 */
const Version = ({ title, children }: { title: string; children: React.ReactNode }) => (
  <section aria-label={title} className="min-w-0">
    <h3 className="border-b px-4 py-2 text-muted-foreground text-xs">{title}</h3>
    <div className="max-h-[75vh] overflow-auto">{children}</div>
  </section>
)

/** A title that looks like a path tells the language, unless its ending is unknown. */
export function languageOf(title: string, content: string): string {
  // 'src/app.ts' has a slash and a dot, so its path is asked; 'Result' has neither and goes
  // straight to the content.
  const byPath = /[/.]/.test(title) ? detectLanguageFromPath(title) : 'text'
  // 'text' from the path counts as no answer, so the content is looked at even then.
  return byPath === 'text' ? detectLanguage(content) : byPath
}
