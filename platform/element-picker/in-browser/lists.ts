import { classesOf, describe, hasClass, testsOf, type Use, wordsOf } from './descriptions'
import { elementsAt, nameOf, positionOf } from './xpaths'

/** The items of a loop, and the one that holds the element. */
export interface ItemAround {
  item: Element
  items: Element[]
}

export interface List extends ItemAround {
  /** The most lasting first. */
  xpaths: string[]
  /** Whether they start at the item of the flow's own loop. */
  isInItem: boolean
  /** Whether that loop goes over these items. */
  isLoopAround: boolean
  /** From each item to what is like the picked element. */
  part: string
}

/** Parts of an item, also where they stand beside each other like items. */
const CELLS = 'td, th, [role=cell], [role=gridcell], [role=columnheader], [role=rowheader]'
const MOST_PARTS = 60
const MOST_COMPARED = 30

/** What an element is made of. Of table rows also how many cells they have, since an advertisement may fill a whole row. */
function kindsIn(element: Element): Set<string> {
  const parts = [...element.querySelectorAll('*')].slice(0, MOST_PARTS)
  const cells = element instanceof HTMLTableRowElement ? [...element.cells] : []
  return new Set([
    ...classesOf(element).map(name => `.${name}`),
    ...parts.map(part => `${part.localName}.${classesOf(part)[0] ?? ''}`),
    ...cells.map((cell, index) => `${cell.localName} ${index}`),
  ])
}

/** A badge or a second price makes no other kind of item; a heading or an advertisement does. */
function isAlike(element: Element, kinds: Set<string>, other: Element): boolean {
  if (element.localName !== other.localName) return false
  const otherKinds = kindsIn(other)
  const shared = [...kinds].filter(kind => otherKinds.has(kind)).length
  const most = Math.max(kinds.size, otherKinds.size)
  // Of two plain lines, one may have a badge.
  return most < 2 || shared * 2 >= most
}

const childrenAlike = (parent: Element, like: Element, kinds = kindsIn(like)): Element[] =>
  [...parent.children].filter(child => child === like || isAlike(like, kinds, child))

/** The element's like beside it. A grid has them in several rows that hold nothing else. */
function alikeAround(element: Element): Element[] {
  const parent = element.parentElement
  if (!parent) return []
  const kinds = kindsIn(element)
  const row = childrenAlike(parent, element, kinds)
  const around = parent.parentElement
  if (!around || element.childElementCount === 0) return row
  const rows = childrenAlike(around, parent).map(one => ({ one, items: childrenAlike(one, element, kinds) }))
  const isGrid =
    rows.some(({ items }) => items.length > 1) &&
    rows.every(({ one, items }) => items.length * 2 > one.childElementCount)
  return isGrid ? rows.flatMap(({ items }) => items) : row
}

/** The longest list that the element is part of. `loop` leads to the items of the flow's loop around the next step. */
export function listAround(element: Element, loop: string): List | null {
  let items: Element[] = []
  for (let at: Element | null = element; at && at !== document.body; at = at.parentElement) {
    if (at.matches(CELLS)) continue
    const alike = alikeAround(at)
    if (alike.length > 1 && alike.length >= items.length) items = alike
  }
  const item = items.find(one => one.contains(element))
  if (!item) return null
  const around = itemAround(element, loop)
  const isLoopAround = around !== null && isSame(around.items, items)
  const isInItem =
    !isLoopAround && around !== null && around.item !== item && items.every(one => around.item.contains(one))
  const xpaths = isLoopAround ? [loop] : pathsTo(item, items, isInItem ? around : null)
  const found = isInItem ? elementsAt(`.${xpaths[0]}`, around.item) : elementsAt(xpaths[0] ?? '')
  const part = pathInItem(element, { item, items: found }, 'data')
  const parts = found.flatMap(one => elementsAt(`.${part}`, one).slice(0, 1))
  if (part === '' || parts.length === found.length) return { xpaths, item, items: found, part, isInItem, isLoopAround }
  // Most items may have no such badge, and then the badges are a list of their own.
  return {
    xpaths: xpaths.map(path => path + part),
    item: element,
    items: parts,
    part: '',
    isInItem,
    isLoopAround: false,
  }
}

export function itemAround(element: Element, loop: string): ItemAround | null {
  const items = loop ? elementsAt(loop) : []
  const item = items.find(one => one.contains(element))
  return item ? { item, items } : null
}

const isSame = (one: Element[], other: Element[]): boolean =>
  one.length === other.length && one.every((element, index) => element === other[index])

/** What is true of all the items. Headings and advertisements between them differ in it, also those of tomorrow. */
function stepTo(first: Element, items: Element[]): string {
  const passes = (element: Element, test: string) => elementsAt(`self::*[${test}]`, element).length > 0
  const isTrueOfAll = (test: string) => items.every(item => passes(item, test))
  const parts = [...first.querySelectorAll('*')].slice(0, MOST_PARTS)
  // The part with the most text is the one that no item goes without.
  const byText = parts.toSorted((one, other) => wordsOf(other).length - wordsOf(one).length)
  const isRow = first instanceof HTMLTableRowElement
  const fewestCells = Math.min(...items.map(item => item.querySelectorAll(':scope > td').length))
  const ownClasses = classesOf(first).map(hasClass).filter(isTrueOfAll)
  const partClasses = byText
    .flatMap(part => classesOf(part).map(name => `.//${nameOf(part)}[${hasClass(name)}]`))
    .filter(isTrueOfAll)
  const partNames = byText.map(part => `.//${nameOf(part)}`).filter(isTrueOfAll)

  const tests =
    isRow && fewestCells > 0
      ? [`td[${fewestCells}]`]
      : [ownClasses[0], partClasses[0]].filter(test => test !== undefined)
  const siblings = [...new Set(items.map(item => item.parentElement))].flatMap(parent => [...(parent?.children ?? [])])
  let others = siblings.filter(
    one => one.localName === first.localName && !items.includes(one) && tests.every(test => passes(one, test)),
  )
  for (const test of [...ownClasses, ...partClasses, ...partNames]) {
    const left = others.filter(other => passes(other, test))
    if (left.length < others.length) tests.push(test)
    others = left
  }
  return nameOf(first) + tests.map(test => `[${test}]`).join('')
}

function pathsTo(item: Element, items: Element[], around: ItemAround | null): string[] {
  const parent = item.parentElement ?? item
  const isGrid = items.some(one => one.parentElement !== parent)
  const container = (isGrid && parent.parentElement) || parent
  const way = isGrid ? `/${nameOf(parent)}/` : '/'
  const step = stepTo(item, items)
  if (around) return [pathInItem(container, around, 'data') + way + step]
  const inContainer = describe(container, 'data').map(path => path + way + step)
  const all = [...inContainer.slice(0, -1), `//${step}`, ...inContainer.slice(-1)]
  const found = elementsAt(all.at(-1) ?? '')
  return all.filter(path => isSame(elementsAt(path), found))
}

/** Whether two texts could stand in one column. */
const isNumeric = (element: Element): boolean => {
  const words = wordsOf(element)
  return words.replace(/\D/g, '').length >= words.replace(/\P{L}/gu, '').length
}

/**
 * The path from any item to its part of this kind, which is empty where it has none. The item's own order counts only
 * where nothing else tells the part.
 */
export function pathInItem(part: Element, { item, items }: ItemAround, use: Use): string {
  if (part === item) return ''
  const name = nameOf(part)
  const possible = [...testsOf(part, use).map(test => `//${name}[${test}]`), `//${name}`]
  const position = positionOf(part, item)
  for (let box = part.parentElement; box && box !== item; box = box.parentElement) {
    for (const around of classesOf(box)) {
      const path = `//${nameOf(box)}[${hasClass(around)}]`
      possible.push(`${path}//${name}`, path + positionOf(part, box))
    }
  }
  const alike = [...(part.parentElement?.children ?? [])].filter(({ localName }) => localName === part.localName)
  const fromEnd = alike.length - 1 - alike.indexOf(part)
  possible.push(position, position.replace(/\[\d+\]$/, `[last()${fromEnd > 0 ? `-${fromEnd}` : ''}]`))

  const compared = [item, ...items.filter(other => other !== item).slice(0, MOST_COMPARED)]
  const classes = classesOf(part).join(' ')
  const judged = possible.flatMap(path => {
    const found = compared.map(one => elementsAt(`.${path}`, one))
    if (found[0]?.[0] !== part) return []
    const odd = found.filter(
      ([first, ...more]) =>
        first && (more.length > 0 || classesOf(first).join(' ') !== classes || isNumeric(first) !== isNumeric(part)),
    )
    // Another thing in the column is worse than an empty cell.
    return { path, faults: odd.length * 2 + found.filter(({ length }) => length === 0).length }
  })
  judged.sort((one, other) => one.faults - other.faults)
  return judged[0]?.path ?? position
}
