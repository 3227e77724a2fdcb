import { useMemo, useState } from 'react'
import { cn } from '../../ui'
import { formulaWork } from '../drawing-budget'
import { CodeBlock } from '../markdown/code-block'
import { typeset } from '../markdown/formula'
import type { RichBlockProps } from './rich-block'

/** Formulas on lines of their own, or the code of what is none: a model also hands over whole documents this way. */
export function MarkdownLatexBlock({ code, growing = false, className }: RichBlockProps) {
  const html = useMemo(() => typesetAll(code), [code])
  // Half a formula mostly is none: the last whole one stays until the next.
  const [lastWhole, setLastWhole] = useState(html)
  if (html && html !== lastWhole) setLastWhole(html)
  const shown = growing && !isDocument(code) ? (html ?? lastWhole) : html
  if (!shown) {
    const tooLarge = !isDocument(code) && formulaWork(code) === Infinity
    return <CodeBlock code={code} language="latex" tooLarge={tooLarge} className={className} />
  }
  return (
    <div
      className={cn('overflow-x-auto overflow-y-hidden py-2', className)}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: the typesetter writes foreign text as text.
      dangerouslySetInnerHTML={{ __html: shown }}
    />
  )
}

/** What stands in a document around its formulas. */
const DOCUMENT =
  /\\(?:documentclass|usepackage|(?:sub)*section|chapter|paragraph|title|author|maketitle|item|caption|label|cite|bibliography|newtheorem|input|include|begin\s*\{(?:document|itemize|enumerate|description|figure|table|tabular|tabularx|longtable|center|abstract|theorem|lemma|proof|quote|verbatim|lstlisting|tikzpicture|frame))(?![a-z])/i

const isDocument = (code: string) => DOCUMENT.test(code)

/** Undefined when a part of the text is no formula. An empty line parts one formula from the next. */
function typesetAll(code: string): string | undefined {
  if (isDocument(code) || formulaWork(code) === Infinity) return undefined
  const formulas = withoutDelimiters(code).split(/\n[ \t]*\n/)
  // Inside an environment an empty line parts nothing.
  const whole = formulas.every(isBalanced) ? formulas : [formulas.join('\n')]
  const parts = whole.filter(formula => formula.trim()).map(formula => typeset(formula.trim(), true))
  const isWhole = parts.length > 0 && parts.every(html => html && !html.includes('katex-error'))
  return isWhole ? parts.join('') : undefined
}

const count = (text: string, mark: RegExp) => text.match(mark)?.length ?? 0
const isBalanced = (formula: string) =>
  count(formula, /\\begin\b/g) === count(formula, /\\end\b/g) && count(formula, /\{/g) === count(formula, /\}/g)

/** Some write the signs around a formula into the block as well. */
const withoutDelimiters = (code: string) =>
  /^\s*(?:\$\$((?:(?!\$\$)[\s\S])*)\$\$|\\\[((?:(?!\\[[\]])[\s\S])*)\\\])\s*$/.exec(code)?.slice(1).find(Boolean) ??
  code
