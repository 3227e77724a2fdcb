import { byLocalNames } from '../../chrome/xpath'

const HTML = 'http://www.w3.org/1999/xhtml'

/** A path that is to start at an element other than the document begins with a dot. */
export function elementsAt(xpath: string, from: Node = document): Element[] {
  try {
    const path = document.contentType === 'text/html' ? xpath : byLocalNames(xpath)
    const found = document.evaluate(path, from, null, XPathResult.ORDERED_NODE_SNAPSHOT_TYPE)
    const nodes = Array.from({ length: found.snapshotLength }, (_, index) => found.snapshotItem(index))
    return nodes.filter(node => node instanceof Element)
  } catch {
    // The editor sends what the user has typed so far.
    return []
  }
}

/** Pictures in SVG and tags with a colon can't be named plainly. */
export const nameOf = ({ namespaceURI, localName }: Element): string =>
  namespaceURI === HTML && /^[\w-]+$/.test(localName) ? localName : `*[local-name()=${literal(localName)}]`

/** XPath has no escapes. */
export const literal = (text: string): string =>
  text.includes('"') ? `concat("${text.split('"').join(`", '"', "`)}")` : `"${text}"`

/** The way down to an element, each step with its number among its like. */
export function positionOf(element: Element, from: Element | null = null): string {
  let path = ''
  for (let at: Element | null = element; at && at !== from; at = at.parentElement) {
    const { localName } = at
    const alike = [...(at.parentNode?.children ?? [])].filter(sibling => sibling.localName === localName)
    path = `/${nameOf(at)}[${alike.indexOf(at) + 1}]${path}`
  }
  return path
}

const places = new WeakMap<Element, string>()

/** Pages draw themselves anew, some every second, also while a menu is open. */
export function keepPlace(element: Element): void {
  if (element.isConnected) places.set(element, positionOf(element))
}

/** What stands in the element's place now. */
export const presentOf = (element: Element): Element =>
  element.isConnected ? element : (elementsAt(places.get(element) ?? '')[0] ?? element)
