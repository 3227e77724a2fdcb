import { useMemo, useState } from 'react'
import { cn } from '../../ui'
import { typeset } from '../markdown/formula'
import type { RichBlockProps } from './rich-block'

/** A formula on a line of its own. */
export function MarkdownLatexBlock({ code, growing = false, className }: RichBlockProps) {
  const html = useMemo(() => typeset(code.trim(), true), [code])
  // Half a formula mostly is none: the last whole one stays until the next.
  const isWhole = html !== undefined && !html.includes('katex-error')
  const [lastWhole, setLastWhole] = useState(html)
  if (isWhole && html !== lastWhole) setLastWhole(html)
  const shown = growing && !isWhole ? lastWhole : html
  if (!shown)
    return <pre className={cn('whitespace-pre-wrap font-mono text-destructive-text text-sm', className)}>{code}</pre>
  return (
    <div
      className={cn('overflow-x-auto overflow-y-hidden py-2', className)}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: the typesetter writes foreign text as text.
      dangerouslySetInnerHTML={{ __html: shown }}
    />
  )
}
