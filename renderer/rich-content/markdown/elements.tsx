import type { Element } from 'hast'
import { type ComponentProps, type ReactNode, useContext } from 'react'
import type { Components } from 'react-markdown'
import { getFileLinkMeta } from '../links/file-glyphs'
import { childrenText, startsWithEmoji } from '../links/link-text'
import { AnswerContext, BlockPlaceContext, type MarkdownMode } from './answer-context'
import { LARGE_TABLE_TAG } from './clean-html'
import { InlineCode } from './code-block'
import { FencedBlock } from './fenced-block'
import { Formula } from './formula'
import { FORMULA_TAG } from './formulas'
import { Picture } from './picture'
import { PlainText } from './plain-text'
import { Section } from './sections'

type Drawn<Name extends keyof React.JSX.IntrinsicElements> = ComponentProps<Name> & { node?: Element }

const contentOnly = ({ children }: { children?: ReactNode }) => children

/** Whoever shows the text decides what a click does, so a link has no behaviour of its own. */
function Link({ node: _, href = '', title, children, ...props }: Drawn<'a'>) {
  // With a glyph, every domain would look like a file.
  const glyph = /^(?:https?:|mailto:|ftp:|#|\/\/)/i.test(href) ? null : getFileLinkMeta(href)
  return (
    <a {...props} href={href} title={title ?? readableAddress(href)} className={glyph ? 'file-link' : props.className}>
      {glyph && !startsWithEmoji(childrenText(children)) && (
        // biome-ignore lint/security/noDangerouslySetInnerHtml: the drawings are constants of ours.
        <span className="file-glyph" dangerouslySetInnerHTML={{ __html: glyph }} />
      )}
      {children}
    </a>
  )
}

function readableAddress(href: string) {
  try {
    return decodeURI(href) || undefined
  } catch {
    return href
  }
}

function Code({ node, className, children }: Drawn<'code'>) {
  const { linesBefore } = useContext(BlockPlaceContext)
  const language = /language-([\w-]+)/.exec(className ?? '')?.[1]
  const first = node?.position?.start.line ?? 1
  const last = node?.position?.end.line ?? first
  if (!language && first === last) return <InlineCode>{children}</InlineCode>
  const code = childrenText(children).replace(/\n$/, '')
  return <FencedBlock code={code} language={language} lines={[first + linesBefore, last + linesBefore]} />
}

function Input({ node: _, ...props }: Drawn<'input'>) {
  if (props.type !== 'checkbox') return <input {...props} readOnly />
  const checked = Boolean(props.checked)
  return <input type="checkbox" aria-label={checked ? '已完成' : '未完成'} checked={checked} readOnly disabled />
}

/** The page has its own title. Read aloud, that of an answer lies below it. */
const Title = ({ node: _, children, ...props }: Drawn<'h1'>) => (
  <h1 {...props} aria-level={2}>
    {children}
  </h1>
)

const Table = ({ node: _, ...props }: Drawn<'table'>) => (
  <div className="table-scroll">
    <table {...props} />
  </div>
)

function Division({ node: _, ...props }: Drawn<'div'>) {
  return useContext(AnswerContext).collapsible ? <Section {...props} /> : <div {...props} />
}

const Image = ({ src, alt, title, width, height }: Drawn<'img'>) => (
  <Picture src={typeof src === 'string' ? src : ''} alt={alt} title={title} width={width} height={height} />
)

const LargeTable = ({ text }: { text: string }) => <PlainText text={text} tooLarge />

const everywhere = { a: Link, div: Division, img: Image, [FORMULA_TAG]: Formula, [LARGE_TABLE_TAG]: LargeTable }
const rich: Components = { ...everywhere, code: Code, h1: Title, pre: contentOnly, input: Input, table: Table }

// A model sometimes wraps its whole answer in such an element.
const wrappers = { markdown: contentOnly }

const COMPONENTS: Record<MarkdownMode, Components> = {
  minimal: rich,
  full: { ...rich, ...wrappers },
  terminal: everywhere,
}

/** The elements that are more than a tag with a style; markdown.css has the rest. */
export const createComponents = (mode: MarkdownMode) => COMPONENTS[mode]
