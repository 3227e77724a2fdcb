import '@fontsource-variable/inter/wght-italic.css'
import './markdown.css'
import { type MouseEvent, memo, useMemo, useState } from 'react'
import { decodeUriText } from '../../../common/decode-uri-text'
import { cn } from '../../ui'
import { resolveMarkdownLinkTarget } from '../links/link-target'
import { type Answer, AnswerContext, type MarkdownMode, type PictureHosts } from './answer-context'
import { CodeBlock } from './code-block'
import { copyFormulas } from './copy-formulas'
import { MarkdownBlock, SourceCodeBlock } from './markdown-block'
import { closeOpenMarks } from './open-marks'
import { PlainText, TextBoundary } from './plain-text'
import { LONG_TEXT, type SourceBlock, SourceBlocks } from './source-blocks'
import { type MarkdownDialect, parseOutline } from './syntax'
import { writeFormulaBlocks } from './tex-formulas'
import { useReadOn } from './use-read-on'

export interface MarkdownProps {
  /** The Markdown text. */
  children: string
  mode?: MarkdownMode
  dialect?: MarkdownDialect
  /** Whether the text is still being written. */
  growing?: boolean
  className?: string
  onUrlClick?: (url: string) => void
  onFileClick?: (path: string) => void
  /** Whether headings fold, with a `CollapsibleMarkdownContext` around it. */
  collapsible?: boolean
  /** Whether a diagram that opens the text goes without its expand button: the host has one of its own. */
  hideFirstMermaidExpand?: boolean
}

const NO_HOSTS: ReadonlySet<string> = new Set()

/** Shows Markdown from outside: whatever the text holds, it stays in its box, and nothing in it acts by itself. */
export const Markdown = memo(function Markdown(props: MarkdownProps) {
  return (
    <TextBoundary text={props.children}>
      <MarkdownText {...props} />
    </TextBoundary>
  )
})

function MarkdownText({
  children,
  mode = 'minimal',
  dialect = 'answer',
  growing = false,
  className,
  onUrlClick,
  onFileClick,
  collapsible = false,
  hideFirstMermaidExpand = true,
}: MarkdownProps) {
  const text = useMemo(() => {
    const read = growing ? withoutLooseMarks(children) : children
    return dialect === 'answer' ? writeFormulaBlocks(read, growing) : read
  }, [children, growing, dialect])
  const source = useMemo(() => new SourceBlocks(part => parseOutline(part, dialect)), [dialect])
  const parts = source.read(text)
  useReadOn(!source.complete)
  // A section reaches over several blocks.
  const isOneBlock = collapsible && source.complete && !parts.some(part => part.isPlain)
  const blocks: readonly SourceBlock[] = isOneBlock ? [{ place: 0, text, line: 1, definitions: '' }] : parts
  const plainBefore = new Set(blocks.filter((_, index) => blocks[index - 1]?.isPlain).map(({ place }) => place))

  // What a person writes and reads again has asked for its pictures.
  const [pictureHosts, setPictureHosts] = useState<PictureHosts>(dialect === 'writing' ? 'all' : NO_HOSTS)
  const leadingDiagram = hideFirstMermaidExpand ? findLeadingDiagram(text) : undefined
  const answer = useMemo<Answer>(
    () => ({
      mode,
      leadingDiagram,
      pictureHosts,
      loadPicturesOf: host => setPictureHosts(hosts => (hosts === 'all' ? hosts : new Set([...hosts, host]))),
      collapsible,
    }),
    [mode, leadingDiagram, pictureHosts, collapsible],
  )

  const openLink = (event: MouseEvent<HTMLElement>) => {
    const link = event.target instanceof Element && event.target.closest('a')
    if (!link) return
    event.preventDefault()
    if (event.type === 'auxclick') return
    const address = link.getAttribute('href')?.trim()
    if (address?.startsWith('#'))
      return event.currentTarget
        .querySelector(`[id="${CSS.escape(decodeUriText(address.slice(1)))}"]`)
        ?.scrollIntoView()
    const name = address || link.textContent?.trim()
    if (!name) return
    const target = resolveMarkdownLinkTarget(name)
    if (target.kind === 'file') onFileClick?.(target.path)
    else onUrlClick?.(target.url)
  }

  const draw = ({ place, code, text: blockText, line, definitions, isPlain }: SourceBlock) => {
    if (isPlain && code) return <CodeBlock key={place} code={code.value} language={code.language} tooLarge />
    // Said once for all that follow each other.
    if (isPlain) return <PlainText key={place} text={blockText} tooLarge={!plainBefore.has(place)} />
    const shared = { line, mode, growing: growing && place === blocks.at(-1)?.place }
    return code ? (
      <SourceCodeBlock key={place} {...code} {...shared} />
    ) : (
      <MarkdownBlock
        key={place}
        text={shared.growing ? closeOpenMarks(blockText) : blockText}
        definitions={definitions}
        dialect={dialect}
        collapsible={collapsible}
        {...shared}
      />
    )
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: links take keys by themselves.
    <div
      className={cn('markdown-content', className)}
      data-mode={mode}
      data-long={text.length > LONG_TEXT || undefined}
      onClick={openLink}
      // The middle button would open a second window.
      onAuxClick={openLink}
      onCopy={copyFormulas}
    >
      <AnswerContext value={answer}>
        {blocks.filter(block => block.stretch === undefined).map(draw)}
        {groupStretches(blocks).map(([stretch, members]) => (
          <div key={stretch} className="markdown-stretch">
            {members.map(draw)}
          </div>
        ))}
      </AnswerContext>
    </div>
  )
}

function groupStretches(blocks: readonly SourceBlock[]) {
  const stretches = new Map<number, SourceBlock[]>()
  for (const block of blocks) {
    if (block.stretch === undefined) continue
    if (!stretches.has(block.stretch)) stretches.set(block.stretch, [])
    stretches.get(block.stretch)?.push(block)
  }
  return [...stretches]
}

/** The first dash of a list would turn the line above it into a heading for a moment. */
const withoutLooseMarks = (text: string) => text.replace(/(^|\n)[ \t>]*(?:[-=|`~*+_#:]+|\d+[.)])[ \t]*$|\\$/, '$1')

const findLeadingDiagram = (text: string) =>
  /^\s*```mermaid\n([\s\S]+?)(?:```|$)/.exec(text)?.[1]?.replace(/\n$/, '') || undefined
