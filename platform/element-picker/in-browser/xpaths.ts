import { byLocalNames } from '../../chrome/xpath'

const HTML = 'http://www.w3.org/1999/xhtml'
const LONGEST_TEXT = 30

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
const nameOf = ({ namespaceURI, localName }: Element): string =>
  namespaceURI === HTML && /^[\w-]+$/.test(localName) ? localName : `*[local-name()=${literal(localName)}]`

/** XPath has no escapes. */
const literal = (text: string): string =>
  text.includes('"') ? `concat("${text.split('"').join(`", '"', "`)}")` : `"${text}"`

/** The way down to an element, each step with its number among its like. */
function stepsTo(element: Element, from: Element | null): { name: string; number: number }[] {
  const steps = []
  for (let at: Element | null = element; at && at !== from; at = at.parentElement) {
    const { localName } = at
    const alike = [...(at.parentNode?.children ?? [])].filter(sibling => sibling.localName === localName)
    steps.unshift({ name: nameOf(at), number: alike.indexOf(at) + 1 })
  }
  return steps
}

const pathOf = (steps: ReturnType<typeof stepsTo>, withoutNumberAt = -1): string =>
  steps.map(({ name, number }, level) => `/${name}${level === withoutNumberAt ? '' : `[${number}]`}`).join('')

export const positionOf = (element: Element, from: Element | null = null): string =>
  pathOf(stepsTo(element, from)) || '/.'

const places = new WeakMap<Element, string>()

/** Pages draw themselves anew, some every second, also while a menu is open. */
export function keepPlace(element: Element): void {
  if (element.isConnected) places.set(element, positionOf(element))
}

/** What stands in the element's place now. */
export const presentOf = (element: Element): Element =>
  element.isConnected ? element : (elementsAt(places.get(element) ?? '')[0] ?? element)

/**
 * The XPaths that find this element alone, the most lasting first. A control is best known by its words, which stay
 * when it moves from page to page; data is not, since its words are what changes.
 */
export function xpathsOf(element: Element, use: 'control' | 'data'): string[] {
  const any = `//${nameOf(element)}`
  const by = (test: string, value?: string | null) => (value ? [`${any}[${test}=${literal(value)}]`] : [])
  const words = element.textContent?.replace(/[ \t\r\n]+/g, ' ').trim() ?? ''
  const byId = by('@id', element.getAttribute('id'))
  const byText = by('normalize-space()', words.length <= LONGEST_TEXT ? words : '')
  const byClass = by('@class', element.getAttribute('class'))
  const byPosition = positionOf(element)
  const all = use === 'control' ? [byId, byText, byClass, byPosition] : [byId, byClass, byPosition, byText]
  return all.flat().filter(xpath => {
    const found = elementsAt(xpath)
    return xpath === byPosition || (found.length === 1 && found[0] === element)
  })
}

/** The longest list that the element is part of: its path without the one number in which the members differ. */
export function listAround(element: Element): { xpath: string; elements: Element[] } | null {
  const steps = stepsTo(element, null)
  let best = null
  for (let level = steps.length - 1; level >= 0; level--) {
    const xpath = pathOf(steps, level)
    const elements = elementsAt(xpath)
    const alike = elements.filter(other => other.classList[0] === element.classList[0]).length
    const isList = alike > 1 && alike * 2 >= elements.length
    if (isList && elements.length > (best?.elements.length ?? 0)) best = { xpath, elements }
  }
  return best
}
