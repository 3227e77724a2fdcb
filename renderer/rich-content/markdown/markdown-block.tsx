/*
 * Draws one block of a longer Markdown text, through ReactMarkdown or, for code already cut out of
 * the source, directly. Links, and in an answer the formulas within sentences, are rewritten
 * before parsing; then come the syntax plugins, the check for lone tags, and the HTML and formula
 * plugins. A context tells what is inside how many lines stand before it, so it can name its place
 * in the whole text.
 */
import { memo, useMemo } from 'react'
import ReactMarkdown from 'react-markdown'
import rehypeRaw from 'rehype-raw'
import type { PluggableList } from 'unified'
import { preprocessLinks } from '../links/preprocess-links'
import { BlockPlaceContext, type MarkdownMode } from './answer-context'
import { CLEAN_HTML } from './clean-html'
import { InlineCode } from './code-block'
import { createComponents } from './elements'
import { FencedBlock } from './fenced-block'
import { FORMULAS } from './formulas'
import { keepLoneTags } from './lone-tags'
import { TextBoundary } from './plain-text'
import { type MarkdownDialect, SYNTAX } from './syntax'
import { writeSentenceFormulas } from './tex-formulas'
import { wrapCollapsibleSections } from './wrap-sections'

interface MarkdownBlockProps {
  text: string
  line: number
  /**
   * Link definitions that are set in front of the text, so that its reference links find their
   * addresses.
   */
  definitions: string
  mode: MarkdownMode
  dialect: MarkdownDialect
  collapsible: boolean
  /** Whether the end of this block may still be missing. */
  growing: boolean
}

/** One block of a text. It takes plain values only, so a block that did not change is not drawn again. */
export const MarkdownBlock = memo(function MarkdownBlock(props: MarkdownBlockProps) {
  const { text, line, definitions, mode, dialect, collapsible, growing } = props
  const linesBefore = line - definitions.split('\n').length
  const place = useMemo(() => ({ linesBefore, growing }), [linesBefore, growing])
  const written = useMemo(
    () => preprocessLinks(dialect === 'answer' ? writeSentenceFormulas(text) : text),
    [text, dialect],
  )
  // Looks at the rewritten text, whose signs are what the parser sees. In an answer a single `$`
  // is money, so only `$$` brings in the formula plugins.
  const hasFormula = written.includes(dialect === 'answer' ? '$$' : '$')
  return (
    <BlockPlaceContext value={place}>
      <TextBoundary text={text}>
        <ReactMarkdown
          remarkPlugins={[
            ...SYNTAX[dialect],
            [keepLoneTags, { growing }],
            ...(collapsible ? [wrapCollapsibleSections] : []),
          ]}
          rehypePlugins={REHYPE[`${text.includes('<')}-${hasFormula}`]}
          components={createComponents(mode)}
          urlTransform={keepAddress}
        >
          {definitions + written}
        </ReactMarkdown>
      </TextBoundary>
    </BlockPlaceContext>
  )
})

// `CLEAN_HTML` has looked at them, and file addresses are welcome.
const keepAddress = (url: string) => url

/**
 * The key is "has a `<`", then "has a formula". Raw HTML must become elements before `CLEAN_HTML`,
 * or the cleaning would not meet them as such; the formulas come last, so their own markup does
 * not pass through it.
 */
const REHYPE: Record<`${boolean}-${boolean}`, PluggableList> = {
  'false-false': CLEAN_HTML,
  'false-true': [...CLEAN_HTML, ...FORMULAS],
  'true-false': [rehypeRaw, ...CLEAN_HTML],
  'true-true': [rehypeRaw, ...CLEAN_HTML, ...FORMULAS],
}

interface SourceCodeBlockProps {
  value: string
  language?: string
  line: number
  lines: number
  mode: MarkdownMode
  growing: boolean
}

/** Code that stands for itself needs no second parser. */
export const SourceCodeBlock = memo(function SourceCodeBlock(props: SourceCodeBlockProps) {
  const { value, language, line, lines, mode, growing } = props
  const place = useMemo(() => ({ linesBefore: line - 1, growing }), [line, growing])
  if (mode === 'terminal')
    return (
      <pre>
        <code>{value}</code>
      </pre>
    )
  if (!language && lines === 1) return <InlineCode>{value}</InlineCode>
  return (
    <BlockPlaceContext value={place}>
      <FencedBlock code={value} language={/^[\w-]+/.exec(language ?? '')?.[0]} lines={[line, line + lines - 1]} />
    </BlockPlaceContext>
  )
})
