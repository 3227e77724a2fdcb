import { elementsAt, literal, nameOf, positionOf } from './xpaths'

/** A control is known by its words, which stay when it moves. Data is not, since its words are what changes. */
export type Use = 'control' | 'data'

const LONGEST_TEXT = 50
const LABELS = 'legend, caption, label, dt, th'
/** What stands in one may be data itself, such as a product's name. */
const HEADINGS = `h1, h2, h3, h4, h5, h6, summary, ${LABELS}`
const CONTROLS =
  'a, button, summary, [role=button], [role=link], [role=tab], [role=menuitem], [role=option], [role=combobox]'
/** Classes that tell in which state an element is. */
const STATES =
  /^(is-|has-|js-)?(active|selected|current|hover(ed)?|focus(ed)?|open(ed)?|closed?|show(n)?|hidden|visible|disabled|enabled|checked|collapsed|expanded|first|last|odd|even|new|loaded|loading|lazy(load(ed)?)?|animated|fade|in)$/i

/** Numbers count what changes, or are made anew with each page. And in a stored path, no site may write a reference. */
const isLasting = (text: string): boolean => isQuotable(text) && !/\d/.test(text)
const isQuotable = (text: string): boolean =>
  text.trim() !== '' && text.length <= LONGEST_TEXT && !/[\r\n]|(eval|js|point)\(|Field\[/i.test(text)

export const wordsOf = (element: Element): string => element.textContent?.replace(/[ \t\r\n]+/g, ' ').trim() ?? ''

export const classesOf = ({ classList }: Element): string[] =>
  [...classList].filter(name => isLasting(name) && !STATES.test(name))

export const hasClass = (name: string): string => `contains(concat(" ",@class," "),${literal(` ${name} `)})`

const hasWords = (words: string): string => `normalize-space()=${literal(words)}`

/** What takes the click when somebody clicks on a control's picture or words. */
export const controlOf = (element: Element): Element =>
  element.matches('input, select, textarea') ? element : (element.closest(CONTROLS) ?? element)

/** What is true of the element and may be so of few others, the most lasting first. */
export function testsOf(element: Element, use: Use): string[] {
  const by = (...names: string[]) =>
    names.flatMap(name => {
      const value = element.getAttribute(name) ?? ''
      return isLasting(value) ? [`@${name}=${literal(value)}`] : []
    })
  const names = by('id', 'name', 'data-testid', 'itemprop')
  // The buttons of one choice share a name.
  const value = element.matches('[type=radio], [type=checkbox]') ? by('value')[0] : undefined
  const byName = names.map(test => (value && test.startsWith('@name') ? `${test} and ${value}` : test))
  const byClass = classesOf(element).map(hasClass)
  if (use === 'data') return [...byName, ...byClass]
  return [...byName, ...by('aria-label', 'placeholder', 'title', 'alt'), ...wordTests(element), ...byClass]
}

/** "Inbox (856)" is "Inbox ()" tomorrow, too. */
function wordTests(element: Element): string[] {
  const words = wordsOf(element)
  if (isLasting(words)) return [hasWords(words)]
  const letters = words.replace(/\d/g, '')
  return isQuotable(words) && /\p{L}.*\p{L}/u.test(letters)
    ? [`translate(normalize-space(),"0123456789","")=${literal(letters)}`]
    : []
}

/** The words beside it that say what it is. */
function labelled(element: Element): string[] {
  const name = nameOf(element)
  const [label] = element instanceof HTMLInputElement ? (element.labels ?? []) : []
  const before = element.previousElementSibling
  const paths: string[] = []
  if (label && isLasting(wordsOf(label))) {
    const path = `//label[${hasWords(wordsOf(label))}]`
    paths.push(label.contains(element) ? `${path}//${name}` : `//${name}[@id=${path}/@for]`)
  }
  if (before && isLasting(wordsOf(before)) && (before.matches('dt, th, label') || /[:：]$/.test(wordsOf(before))))
    paths.push(`//${nameOf(before)}[${hasWords(wordsOf(before))}]/following-sibling::${name}[1]`)
  return paths
}

/** The only one in the document, by its id, its heading or its class. */
function boxPath(box: Element, element: Element, use: Use): string | undefined {
  const name = nameOf(box)
  const id = box.getAttribute('id') ?? ''
  const heading =
    box instanceof HTMLTableRowElement ? box.cells[0] : box.querySelector(use === 'data' ? LABELS : HEADINGS)
  const paths = isLasting(id) ? [`//${name}[@id=${literal(id)}]`] : []
  if (heading && !heading.contains(element) && isLasting(wordsOf(heading))) {
    let level = 0
    for (let at = heading.parentElement; at && at !== box.parentElement; at = at.parentElement)
      if (at.localName === box.localName) level++
    paths.push(`//${nameOf(heading)}[${hasWords(wordsOf(heading))}]/ancestor::${name}[${level}]`)
  }
  paths.push(...classesOf(box).map(test => `//${name}[${hasClass(test)}]`))
  return paths.find(path => findsOnly(path, box))
}

function findsOnly(path: string, element: Element): boolean {
  const found = elementsAt(path)
  return found.length === 1 && found[0] === element
}

interface Box {
  box: Element
  path: string
}

/** The nearest first. */
function boxesAround(element: Element, use: Use): Box[] {
  const boxes: Box[] = []
  for (let box = element.parentElement; box && box !== document.body; box = box.parentElement) {
    const path = boxPath(box, element, use)
    if (path) boxes.push({ box, path })
  }
  return boxes
}

/** Where several pass the test, the right one is known by what surrounds it, or by being the first or the last. */
function alone(element: Element, test: string, boxes: Box[]): string | undefined {
  const path = `${nameOf(element)}[${test}]`
  const found = elementsAt(`//${path}`)
  if (found.length < 2) return `//${path}`
  const others = found.filter(other => other !== element)
  const around = boxes.find(({ box }) => !others.some(other => box.contains(other)))
  if (around) return `${around.path}//${path}`
  if (/^translate|@class/.test(test)) return undefined
  if (found[0] === element) return `/descendant::${path}[1]`
  return found.at(-1) === element ? `/descendant::${path}[last()]` : undefined
}

/** The XPaths that find this element alone, the most lasting first and its bare position last. */
export function describe(element: Element, use: Use): string[] {
  const boxes = boxesAround(element, use)
  const paths = testsOf(element, use).flatMap(test => alone(element, test, boxes) ?? [])
  const [nearest] = boxes
  const all = [
    ...paths.filter(path => !isByClass(path)),
    ...labelled(element),
    ...paths.filter(isByClass),
    ...(use === 'control' ? weakPaths(element) : []),
    ...(nearest ? [nearest.path + positionOf(element, nearest.box)] : []),
  ]
  return [...new Set(all.filter(path => findsOnly(path, element))), positionOf(element)]
}

const isByClass = (path: string): boolean => path.slice(path.lastIndexOf('//')).includes('@class')

/** They hold today, and perhaps tomorrow. */
function weakPaths(element: Element): string[] {
  const id = element.getAttribute('id') ?? ''
  const tests = [
    ...(isQuotable(wordsOf(element)) ? [hasWords(wordsOf(element))] : []),
    ...(isQuotable(id) ? [`@id=${literal(id)}`] : []),
  ]
  return tests.map(test => `//${nameOf(element)}[${test}]`)
}
