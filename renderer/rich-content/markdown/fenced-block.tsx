/*
 * Draws a fenced block either with a view made for its language or as plain highlighted code. The
 * language picks an entry of the table, which gives both the view and the type written on the
 * surrounding element. Type, lines and the start of the code together make the block's id, so a
 * change to one of them gives the block another id.
 */
import { type ComponentType, useContext } from 'react'
import { BlockBoundary } from '../blocks/block-boundary'
import { MarkdownDiffBlock } from '../blocks/diff-block'
import { MarkdownHtmlBlock } from '../blocks/files/html-block'
import { MarkdownImageBlock } from '../blocks/files/image-block'
import { MarkdownPdfBlock } from '../blocks/files/pdf-block'
import { MarkdownJsonBlock } from '../blocks/json-block'
import { MarkdownLatexBlock } from '../blocks/latex-block'
import { MarkdownMermaidBlock, type MermaidBlockProps } from '../blocks/mermaid-block'
import { MarkdownDatatableBlock } from '../tables/datatable-block'
import { MarkdownSpreadsheetBlock } from '../tables/spreadsheet-block'
import { AnswerContext, BlockPlaceContext } from './answer-context'
import { CodeBlock } from './code-block'
import { stableHash } from './stable-hash'

/**
 * Keys must match the fence's word exactly, including case. Different words may share a view, as
 * 'latex' and 'math' do. The type goes into the attributes and the hashed id, so renaming one
 * changes the ids of such blocks.
 */
const RICH_BLOCKS = new Map<string, { type: string; View: ComponentType<MermaidBlockProps> }>([
  ['diff', { type: 'code', View: MarkdownDiffBlock }],
  ['json', { type: 'code', View: MarkdownJsonBlock }],
  ['datatable', { type: 'datatable', View: MarkdownDatatableBlock }],
  ['spreadsheet', { type: 'spreadsheet', View: MarkdownSpreadsheetBlock }],
  ['html-preview', { type: 'html-preview', View: MarkdownHtmlBlock }],
  ['pdf-preview', { type: 'pdf-preview', View: MarkdownPdfBlock }],
  ['image-preview', { type: 'image-preview', View: MarkdownImageBlock }],
  ['latex', { type: 'latex', View: MarkdownLatexBlock }],
  ['math', { type: 'latex', View: MarkdownLatexBlock }],
  ['mermaid', { type: 'mermaid', View: MarkdownMermaidBlock }],
])

interface FencedBlockProps {
  code: string
  language?: string
  /** Its first and last line in the whole text. */
  lines: [first: number, last: number]
}

/** A fenced block as what its language stands for, with the marks by which annotations find it again. */
export function FencedBlock({ code, language, lines }: FencedBlockProps) {
  // Compared by text below: a mermaid block with this very code gets no expand button, other
  // mermaid blocks do, and the remaining views get undefined.
  const { leadingDiagram } = useContext(AnswerContext)
  const { growing } = useContext(BlockPlaceContext)
  const rich = language ? RICH_BLOCKS.get(language) : undefined
  const type = rich?.type ?? 'code'
  const path = `line:${lines.join('-')}`
  return (
    <div
      className="markdown-block"
      data-dr-block-type={type}
      data-dr-block-path={path}
      data-dr-block-id={`blk-${stableHash(`${type}|${path}|${code.slice(0, 240)}`)}`}
    >
      {rich ? (
        <BlockBoundary name={language ?? type} code={code} language={language}>
          <rich.View
            code={code}
            growing={growing}
            showExpandButton={type === 'mermaid' ? code !== leadingDiagram : undefined}
          />
        </BlockBoundary>
      ) : (
        <CodeBlock code={code} language={language} />
      )}
    </div>
  )
}
