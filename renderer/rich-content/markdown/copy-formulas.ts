import type { ClipboardEvent } from 'react'

const FORMULA = '.katex'

const formulaAround = (node: Node) => (node instanceof Element ? node : node.parentElement)?.closest(FORMULA)

/**
 * Copies a selection with the sources of its formulas. The browser would take their signs one by one, and twice: those
 * to be seen and those for screen readers.
 */
export function copyFormulas(event: ClipboardEvent): void {
  const selection = getSelection()
  if (!selection?.rangeCount) return
  const range = selection.getRangeAt(0).cloneRange()
  const first = formulaAround(range.startContainer)
  const last = formulaAround(range.endContainer)
  if (first) range.setStartBefore(first)
  if (last) range.setEndAfter(last)
  const copy = document.createElement('div')
  copy.append(range.cloneContents())
  const formulas = copy.querySelectorAll(FORMULA)
  if (formulas.length === 0) return
  for (const formula of formulas) formula.replaceWith(`$$${formula.querySelector('annotation')?.textContent}$$`)
  // A document in its frame would load again, and icons have no size outside of this page.
  for (const element of copy.querySelectorAll('iframe, .select-none, svg[aria-hidden]')) element.remove()

  event.preventDefault()
  event.clipboardData.setData('text/plain', readAsSelected(copy, event.currentTarget, selection))
  event.clipboardData.setData('text/html', copy.innerHTML)
}

/** The text that the browser itself would copy, if this stood in the place and were selected. Nobody gets to see it. */
function readAsSelected(copy: HTMLElement, place: Element, selection: Selection): string {
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection
  copy.style.cssText = 'position: fixed; opacity: 0'
  place.append(copy)
  selection.selectAllChildren(copy)
  const text = selection.toString()
  copy.remove()
  if (anchorNode && focusNode) selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset)
  return text
}
