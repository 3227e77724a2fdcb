import type { Element, ElementContent, Root, RootContent } from 'hast'
import type { PluggableList } from 'unified'

/** No text can hold this element itself: the sanitiser, which runs before, doesn't know it. */
export const FORMULA_TAG = 'typeset-formula'

const textOf = (node: ElementContent): string =>
  node.type === 'element' ? node.children.map(textOf).join('') : node.type === 'text' ? node.value : ''

const hasClass = (node: RootContent | undefined, name: string) =>
  node?.type === 'element' && Array.isArray(node.properties.className) && node.properties.className.includes(name)

/** On a line of its own it is centred, and scrolls when it is too wide. */
const isLoneFormula = ({ tagName, children }: Element) =>
  tagName === 'p' && children.length === 1 && hasClass(children[0], 'math-inline')

function markFormulas(parent: Root | Element) {
  for (const node of parent.children) {
    if (node.type !== 'element') continue
    const block = hasClass(node.tagName === 'pre' ? node.children[0] : node, 'math-display') || isLoneFormula(node)
    if (block || hasClass(node, 'math-inline'))
      Object.assign(node, { tagName: FORMULA_TAG, properties: { source: textOf(node), block }, children: [] })
    else markFormulas(node)
  }
}

/** A fence of the language "math" is none of these: it is a block of its own, with its own view. */
export const FORMULAS: PluggableList = [() => markFormulas]
