/*
 * Turns the flat list of headings and blocks into nested sections, in one pass per depth from 6 to
 * 1. Headings inside quotes or lists stay as they are.
 */
import type { Root, RootContent } from 'mdast'

interface SectionNode {
  type: 'section'
  depth: number
  children: (RootContent | SectionNode)[]
  data: { hName: 'div'; hProperties: Record<string, unknown> }
}

interface Parent {
  children: (RootContent | SectionNode)[]
}

/** Puts each heading and what belongs to it into a section. The deepest ones come first and end up inside the others. */
export const wrapCollapsibleSections = () => (tree: Root) => {
  // One counter serves all passes, so deeper headings get the lower numbers: with A at depth 1
  // followed by B at depth 2, B is section-1 and A is section-2.
  let count = 0
  const nextId = () => `section-${++count}`
  for (let depth = 6; depth >= 1; depth--) wrapHeadingsAtDepth(tree as Parent, depth, nextId)
}

export function wrapHeadingsAtDepth(parent: Parent, depth: number, nextId: () => string) {
  const wrapped: Parent['children'] = []
  let open: SectionNode | undefined
  for (const node of parent.children) {
    const level = node.type === 'heading' || node.type === 'section' ? node.depth : undefined
    // A heading of the same or a higher rank ends the open section; a deeper section falls through
    // and is pushed into it.
    if (level !== undefined && level <= depth) open = undefined
    if (node.type === 'heading' && node.depth === depth) {
      const hProperties = { 'data-section-id': nextId(), 'data-heading-level': depth, className: 'markdown-section' }
      open = { type: 'section', depth, children: [node], data: { hName: 'div', hProperties } }
      wrapped.push(open)
    } else {
      if (node.type === 'section') wrapHeadingsAtDepth(node, depth, nextId)
      ;(open?.children ?? wrapped).push(node)
    }
  }
  parent.children = wrapped
}
