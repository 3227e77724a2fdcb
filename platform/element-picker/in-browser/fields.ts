import type { PickedField } from '../../../common/apps/designer-messages'
import { elementsAt, positionOf, presentOf, xpathsOf } from './xpaths'

export const NodeType = { TEXT: 0, LINK_ADDRESS: 2, FORM_VALUE: 3, PICTURE_ADDRESS: 4 } as const

const MOST_FIELDS = 20
const MOST_EXAMPLES = 5

export const isInFrame = window !== window.top

/** As the executor will read it. */
export function shownValue(element: Element | undefined, nodeType: number = NodeType.TEXT): string {
  if (nodeType === NodeType.LINK_ADDRESS) return element?.closest<HTMLAnchorElement>('a[href]')?.href ?? ''
  if (element instanceof HTMLImageElement) return element.currentSrc || element.src
  if (nodeType === NodeType.FORM_VALUE) return String(element && Reflect.get(element, 'value'))
  // biome-ignore lint/performance/useDomNodeTextContent: a field holds what a person sees
  return ((element instanceof HTMLElement ? element.innerText : element?.textContent) ?? '').trim()
}

export function usualNodeType(element: Element): number {
  if (element.matches('img')) return NodeType.PICTURE_ADDRESS
  return element.matches('input, textarea, select') ? NodeType.FORM_VALUE : NodeType.TEXT
}

/** The link gives it its name. */
function fieldOf(allXPaths: string[], nodeType: number, relative: boolean, examples: string[]): PickedField {
  return {
    name: '',
    nodeType,
    contentType: 0,
    relative,
    relativeXPath: allXPaths[0] ?? '',
    iframe: isInFrame,
    allXPaths,
    exampleValues: examples.map((value, num) => ({ num, value })),
  }
}

export function singleField(picked: Element, nodeType = usualNodeType(picked)): PickedField {
  const element = presentOf(picked)
  const isSecret = element.matches('input[type=password]')
  return fieldOf(xpathsOf(element, 'data'), nodeType, false, [isSecret ? '' : shownValue(element, nodeType)])
}

/** A field for each text, link and picture that the picked member of a list shows. */
export function listFields(picked: Element, members: Element[]): PickedField[] {
  const parts: [Element, number][] = []
  const visit = (element: Element, isInText: boolean) => {
    if (!element.checkVisibility()) return
    const hasText = [...element.childNodes].some(node => node instanceof Text && node.data.trim() !== '')
    if (element.matches('img') || (hasText && !isInText)) parts.push([element, usualNodeType(element)])
    for (const child of element.children) visit(child, isInText || hasText)
    if (element.matches('a[href]')) parts.push([element, NodeType.LINK_ADDRESS])
  }
  visit(picked, false)
  if (parts.length === 0) parts.push([picked, usualNodeType(picked)])
  return parts.slice(0, MOST_FIELDS).map(([element, nodeType]) => {
    const path = positionOf(element, picked)
    const examples = members
      .slice(0, MOST_EXAMPLES)
      .map(member => shownValue(elementsAt(`.${path}`, member)[0], nodeType))
    return fieldOf([path], nodeType, true, examples)
  })
}
