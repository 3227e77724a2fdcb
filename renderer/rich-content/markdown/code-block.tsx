import type { ReactNode } from 'react'
import { t } from '../../shell/i18n'
import { cn } from '../../ui'
import { CopyButton } from '../overlays/header/copy-button'
import { HighlightedLines } from './highlighted-lines'
import type { CodeTheme } from './highlighter'
import { languageName } from './languages'

export interface CodeBlockProps {
  code: string
  language?: string
  /** "minimal" is the code alone, without its box and head. */
  mode?: 'full' | 'minimal'
  theme?: CodeTheme
  /** Whether this stands for something that asks too much of the window. */
  tooLarge?: boolean
  className?: string
}

export function CodeBlock({ code, language, mode = 'full', theme, tooLarge = false, className }: CodeBlockProps) {
  const lines = (
    <pre className="overflow-x-auto font-mono text-sm">
      <code className={cn('block w-max min-w-full', mode === 'full' && 'px-3.5 pb-3')}>
        <HighlightedLines code={code} language={language} theme={theme} />
      </code>
    </pre>
  )
  if (mode === 'minimal') return <div className={className}>{lines}</div>
  return (
    // Its head is there from the first character, so that nothing moves later.
    <figure className={cn('overflow-hidden rounded-lg bg-foreground-3', className)}>
      <figcaption className="flex h-8.5 select-none items-center justify-between pr-1 pl-3.5 text-muted-foreground text-xs">
        <span>
          {[language && languageName(language), tooLarge && t('common.tooLarge')].filter(Boolean).join(' · ')}
        </span>
        <CopyButton content={code} title={t('common.copyCode')} />
      </figcaption>
      {lines}
    </figure>
  )
}

export const InlineCode = ({ children }: { children?: ReactNode }) => <code>{children}</code>
