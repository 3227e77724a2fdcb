import 'katex/dist/katex.min.css'
import katex from 'katex'
import { memo } from 'react'
import { formulaWork, MOST_WORK, mostExpansions } from '../drawing-budget'

/** Half a formula, as it arrives, is no error that needs red. */
const OPTIONS = { errorColor: 'var(--muted-foreground)', maxSize: 10, trust: false, throwOnError: false }

/** The HTML of a formula, unless it asks too much or the typesetter breaks down over it. */
export function typeset(source: string, displayMode: boolean): string | undefined {
  if (formulaWork(source) > MOST_WORK) return undefined
  try {
    return katex.renderToString(source, {
      ...OPTIONS,
      displayMode,
      strict: 'ignore',
      maxExpand: mostExpansions(source),
    })
  } catch {
    return undefined
  }
}

/** The browser takes the typesetter's many small elements much faster as HTML than one by one. */
export const Formula = memo(
  function Formula({ source, block = false }: { source: string; block?: boolean }) {
    const html = typeset(source, block)
    const Box = block ? 'div' : 'span'
    // biome-ignore lint/security/noDangerouslySetInnerHtml: the typesetter writes foreign text as text.
    return html ? <Box dangerouslySetInnerHTML={{ __html: html }} /> : <Box>{source}</Box>
  },
  (before, now) => before.source === now.source && before.block === now.block,
)
