import 'katex/dist/katex.min.css'
import type { Element, Root } from 'hast'
import rehypeKatex from 'rehype-katex'
import type { PluggableList } from 'unified'

/** A fence of the language "math" is a block of its own, with its own view. */
const keepMathFences = () => (tree: Root) => visit(tree)

function visit(parent: Root | Element) {
  for (const node of parent.children) {
    if (node.type !== 'element') continue
    const { className } = node.properties
    if (Array.isArray(className) && className.length === 1 && className[0] === 'language-math')
      className[0] = 'language-latex'
    visit(node)
  }
}

/** For the typesetter. Half a formula, as it arrives, is no error that needs red. */
export const FORMULA_OPTIONS = { errorColor: 'var(--muted-foreground)', maxSize: 50, trust: false }

export const FORMULAS: PluggableList = [keepMathFences, [rehypeKatex, FORMULA_OPTIONS]]
