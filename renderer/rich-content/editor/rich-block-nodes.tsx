/*
 * Turns fenced code of certain languages into editor blocks that draw a diagram or a formula, and
 * outlines such blocks when a text selection runs across them. One factory builds a Tiptap node
 * from a kind object that holds what differs between the blocks. The code travels as the node's
 * `code` attribute: read from a fence or from HTML, drawn by the view, and written back as a
 * fence. The view never changes the code itself; its button asks for an edit at the block's
 * position.
 */
import { Extension, mergeAttributes, Node } from '@tiptap/core'
import { type EditorState, NodeSelection, Plugin } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { NodeViewWrapper, type ReactNodeViewProps, ReactNodeViewRenderer } from '@tiptap/react'
import { Pencil } from 'lucide-react'
import type { ReactNode } from 'react'
import { IconButton } from '../../ui'
import { BlockBoundary } from '../blocks/block-boundary'
import { MarkdownLatexBlock } from '../blocks/latex-block'
import { MarkdownMermaidBlock } from '../blocks/mermaid-block'
import { LATEX_LANGUAGES } from './code-languages'
import { readFence, writeFence } from './fences'
import { HoverActions, HoverActionsHost } from './hover-actions'
import { type RichBlockType, requestRichBlockEdit } from './insert-blocks'

interface RichBlockKind {
  name: RichBlockType
  /** The language of the fence that it is written as. */
  language: string
  /** Those of the fences that it is read from. */
  languages: string[]
  editTitle: string
  draw: (code: string) => ReactNode
}

/** A block that shows what its code describes, and is selected, dragged and deleted as a whole. */
function richBlockNode(kind: RichBlockKind) {
  const { name, language, languages } = kind
  const htmlType = `${language}-block`
  return Node.create({
    name,
    group: 'block',
    atom: true,
    selectable: true,
    draggable: true,
    addAttributes: () => ({
      code: {
        default: '',
        // Without a parser of its own, the code "1" would be read as a number.
        parseHTML: element => element.getAttribute('data-code') ?? element.textContent,
        renderHTML: ({ code }) => ({ 'data-code': code }),
      },
    }),
    parseHTML: () => [{ tag: `div[data-type="${htmlType}"]` }],
    renderHTML: ({ HTMLAttributes }) => ['div', mergeAttributes(HTMLAttributes, { 'data-type': htmlType })],
    markdownTokenName: 'code',
    // The language is compared in lower case, so a fence marked `Mermaid` matches `mermaid`. A
    // fence in another language, or with none, yields an empty list and makes no block here.
    parseMarkdown: (token, { createNode }) =>
      languages.includes(token.lang?.toLowerCase()) ? createNode(name, { code: readFence(token) }) : [],
    // Writes `language` whichever of `languages` the fence was read from, so an alias is not kept.
    renderMarkdown: ({ attrs }) => writeFence(language, attrs?.code ?? ''),
    addNodeView: () => ReactNodeViewRenderer(props => <RichBlockView {...props} kind={kind} />),
  })
}

function RichBlockView({ kind, node, editor, getPos }: ReactNodeViewProps & { kind: RichBlockKind }) {
  const { code } = node.attrs
  return (
    <NodeViewWrapper data-rich-block={kind.language} data-drag-handle="" className="my-3">
      <HoverActionsHost className="min-h-12">
        <HoverActions>
          <IconButton
            label={kind.editTitle}
            icon={<Pencil />}
            className="[&_svg]:size-3.5"
            // The editor keeps its focus and its selection.
            onMouseDown={event => {
              event.preventDefault()
              event.stopPropagation()
            }}
            onClick={event => {
              event.stopPropagation()
              // The position is asked for at the click and not while drawing, since edits above
              // the block move it.
              requestRichBlockEdit(editor, getPos())
            }}
          />
        </HoverActions>
        <BlockBoundary name={kind.language} code={code} language={kind.language}>
          {kind.draw(code)}
        </BlockBoundary>
      </HoverActionsHost>
    </NodeViewWrapper>
  )
}

export const MermaidBlockNode = richBlockNode({
  name: 'mermaidBlock',
  language: 'mermaid',
  languages: ['mermaid'],
  editTitle: 'Edit Mermaid diagram',
  draw: code => <MarkdownMermaidBlock code={code} showExpandButton={false} tapToOpen={false} minHeight={180} />,
})

export const LatexBlockNode = richBlockNode({
  name: 'latexBlock',
  language: 'latex',
  languages: LATEX_LANGUAGES,
  editTitle: 'Edit LaTeX block',
  draw: code => <MarkdownLatexBlock code={code} />,
})

/**
 * These are node names, so a further kind of rich block needs its name here to be outlined.
 */
const SELECTED_WHOLE = ['mermaidBlock', 'latexBlock', 'image']

function markCoveredBlocks({ doc, selection }: EditorState) {
  // A caret covers nothing, and a block selected on its own is a NodeSelection, which gets no mark
  // here.
  if (selection.empty || selection instanceof NodeSelection) return null
  const marks: Decoration[] = []
  // Returning nothing lets the walk go down into children, so a nested picture is found too. A
  // node decoration has to span its node exactly: a picture of size 1 at 7 is marked from 7 to 8.
  doc.nodesBetween(selection.from, selection.to, (node, at) => {
    if (SELECTED_WHOLE.includes(node.type.name))
      marks.push(Decoration.node(at, at + node.nodeSize, { class: 'is-selected' }))
  })
  return DecorationSet.create(doc, marks)
}

/** Outlines the diagrams, formulas and pictures that a selection of text runs across. */
export const richBlockInteractions = Extension.create({
  name: 'richBlockInteractions',
  addProseMirrorPlugins: () => [new Plugin({ props: { decorations: markCoveredBlocks } })],
})
