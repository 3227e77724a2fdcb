/*
 * Turns picked elements into the fields that a collecting step stores, each with its XPaths and a
 * few example values. A single element is described from the document, or from the loop's item
 * when it stands in one. For a list, the picked part of one item is walked for its texts, links
 * and pictures, and each find becomes a path that is tried on the first items for examples. The
 * examples are read by the same functions whichever way a field came about.
 */
import type { PickedField } from '../../../common/apps/designer-messages'
import { describe, wordsOf } from './descriptions'
import { type ItemAround, itemAround, pathInItem } from './lists'
import { elementsAt, presentOf } from './xpaths'

export const NodeType = { TEXT: 0, LINK_ADDRESS: 2, FORM_VALUE: 3, PICTURE_ADDRESS: 4 } as const

/** Without the texts of the elements inside it. */
const OWN_TEXT = 1

const MOST_FIELDS = 20
const MOST_EXAMPLES = 5

/**
 * Comparing the two windows is allowed even when the outer page is of another site.
 */
export const isInFrame = window !== window.top

/** As the executor will read it. */
export function shownValue(element: Element | undefined, nodeType: number = NodeType.TEXT): string {
  // The link may be the element itself or one around it. `href` gives the full address, also where
  // the page wrote a relative one.
  if (nodeType === NodeType.LINK_ADDRESS) return element?.closest<HTMLAnchorElement>('a[href]')?.href ?? ''
  // This stands before the form value, so an image gives its address for every node type but the
  // link's.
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

/** Inside a loop it is read from each item. */
export function singleField(picked: Element, loop: string, nodeType = usualNodeType(picked)): PickedField {
  const element = presentOf(picked)
  const around = itemAround(element, loop)
  if (around) return partField(element, around, nodeType)
  const isSecret = element.matches('input[type=password]')
  return fieldOf(describe(element, 'data'), nodeType, false, [isSecret ? '' : shownValue(element, nodeType)])
}

function partField(part: Element, around: ItemAround, nodeType: number, contentType = 0): PickedField {
  const path = pathInItem(part, around, 'data')
  // The path was found in one item and is tried on up to five. An item without such a part gives
  // an empty text, and an empty path means the item itself.
  const examples = around.items.slice(0, MOST_EXAMPLES).map(item => {
    const element = path ? elementsAt(`.${path}`, item)[0] : item
    return contentType === OWN_TEXT ? ownTextOf(element) : shownValue(element, nodeType)
  })
  // `fieldOf` sets the content type to 0, so it is replaced after the spread.
  return { ...fieldOf([path], nodeType, true, examples), contentType }
}

const ownTextOf = (element?: Element): string =>
  [...(element?.childNodes ?? [])]
    .flatMap(node => (node instanceof Text ? node.data : []))
    .join('')
    .trim()

/** Bold words belong to the sentence around them, a heading above it doesn't. */
const hasLinesOfItsOwn = ({ children }: Element): boolean =>
  [...children].some(child => !/^inline|^none/.test(getComputedStyle(child).display) && wordsOf(child) !== '')

/** A field for each text, link and picture that the picked part of an item shows. */
export function listFields(picked: Element, around: ItemAround): PickedField[] {
  const parts: [element: Element, nodeType: number, contentType?: number][] = []
  // `isInText` says that an element above already gives this text. In `<p>Price <b>5</b></p>` only
  // the p becomes a field. In `<div>Sale<h3>Name</h3></div>` the heading has a line of its own, so
  // the div gives just "Sale" and the h3 gives a second field.
  const visit = (element: Element, isInText: boolean) => {
    // Nothing inside a hidden element is visited either.
    if (!element.checkVisibility()) return
    const hasText = ownTextOf(element) !== ''
    const isMixed = hasText && !isInText && hasLinesOfItsOwn(element)
    if (isMixed) parts.push([element, NodeType.TEXT, OWN_TEXT])
    else if (element.matches('img') || (hasText && !isInText)) parts.push([element, usualNodeType(element)])
    for (const child of element.children) visit(child, isInText || (hasText && !isMixed))
    // Comes after the children, so a link's address follows the texts and pictures inside it.
    if (element.matches('a[href]')) parts.push([element, NodeType.LINK_ADDRESS])
  }
  visit(picked, false)
  // A part with nothing to show still gives one field, for itself.
  if (parts.length === 0) parts.push([picked, usualNodeType(picked)])
  return parts
    .slice(0, MOST_FIELDS)
    .map(([part, nodeType, contentType]) => partField(part, around, nodeType, contentType))
}
