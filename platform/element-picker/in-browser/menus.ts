/*
 * Builds the menus that open on picked elements and turns the chosen entry into a message for the
 * flow editor. A click on one element opens `menuOfOne`, from which `show` leads on to its list or
 * its parent, and `pickMore` to further elements. Values are mostly worked out when an entry is
 * clicked, not when the menu opens, so typed text and the page's present state count. Nearly all
 * messages are put together in `pickOf`, where the caller's additions win over its own values. All
 * menus receive the same `loop` path and pass it on.
 */
import type { FlowchartElementMessage, PickerAction } from '../../../common/apps/designer-messages'
import { LoopType } from '../../../common/apps/task-document'
import { cutText } from '../../../common/cut-text'
import { controlOf, describe } from './descriptions'
import { isInFrame, listFields, NodeType, shownValue, singleField, usualNodeType } from './fields'
import { itemAround, type List, listAround, pathInItem } from './lists'
import { create } from './overlay'
import { elementsAt, keepPlace, positionOf, presentOf } from './xpaths'

const BY_LABEL = 3
/**
 * Covers an input without a type, too, since only the types that take no text are excluded.
 */
const TEXT_BOX =
  'textarea, [contenteditable=""], [contenteditable=true], input:not([type=button], [type=submit], [type=reset], [type=image], [type=checkbox], [type=radio], [type=file])'

/** What a menu's entries can do. */
export interface MenuActions {
  send(pick: FlowchartElementMessage): void
  /** Frames other elements, and opens another menu for them. */
  show(elements: Element[], entries: HTMLElement[]): void
  /** The next click adds to these. */
  pickMore(elements: Element[]): void
  cancel(): void
}

export const heading = (textContent: string) => create('p', { textContent })

/** A site can make its scripts click here, but not with real input. */
function entry(textContent: string, choose: () => void): HTMLElement {
  const button = create('button', { textContent, role: 'menuitem' })
  button.addEventListener('click', event => event.isTrusted && choose())
  return button
}

/** What the flow editor is told of an element. Inside a loop its path starts at the item, unless the action begins a loop. */
function pickOf(type: PickerAction, picked: Element, loop: string, more?: Partial<FlowchartElementMessage>) {
  // The position below is that of the picked element, while the paths of a click lead to the
  // control around it.
  const present = presentOf(picked)
  const element = /click/i.test(type) ? controlOf(present) : present
  // An action that begins a loop brings a `loopType`, and then the element is described from the
  // document, even inside the present loop.
  const around = more?.loopType === undefined ? itemAround(element, loop) : null
  const allXPaths = around
    ? [pathInItem(element, around, 'control')]
    : describe(element, more?.parameters ? 'data' : 'control')
  // `more` is spread last, so a list's own `xpath`, `allXPaths` and `useLoop` replace the ones
  // worked out here.
  return {
    type,
    xpath: allXPaths[0],
    allXPaths,
    useLoop: around !== null,
    iframe: isInFrame,
    history: history.length,
    position: positionOf(present),
    ...more,
  }
}

/** `loop` leads to the items of the flow's loop around the next step. */
export function menuOfOne(element: Element, loop: string, actions: MenuActions): HTMLElement[] {
  keepPlace(element)
  // `more` is a function so that it runs at the click, when the text box holds what was typed and
  // an option has been chosen.
  const choice = (label: string, type: PickerAction, more?: () => Partial<FlowchartElementMessage>) =>
    entry(label, () => actions.send(pickOf(type, element, loop, more?.())))
  // The `parameters` also make `pickOf` describe the element as data, by lasting attributes and
  // classes and not by its words.
  const collect = (label: string, nodeType: number) =>
    choice(label, 'singleCollect', () => ({ parameters: [singleField(element, loop, nodeType)] }))
  // Read once as the menu opens, and used for both the heading and the two loops over this
  // element.
  const content = cutText(shownValue(element), 100)
  const again = () => ({ loopType: LoopType.SINGLE_ELEMENT, content })
  const list = listAround(element, loop)
  const nodeType = usualNodeType(element)
  const entries = [heading(`${element.localName}　${content}`)]

  const inputs: HTMLElement[] = []
  if (element.matches(TEXT_BOX)) {
    const box = create('textarea', { rows: 2, placeholder: '要输入的文字' })
    // This is `false` for other boxes, and spreading `false` into the message adds nothing.
    const secrecy = element.matches('[type=password]') && { isPassword: true }
    if (secrecy) box.style.setProperty('-webkit-text-security', 'disc')
    inputs.push(
      box,
      choice('输入文字', 'inputText', () => ({ value: box.value, ...secrecy })),
      choice('逐行循环输入', 'batchInputText', () => ({ value: box.value, loopType: LoopType.TEXT_LIST })),
    )
  }
  if (element instanceof HTMLSelectElement) {
    const options = create('select', { ariaLabel: '选项' })
    // The label serves as the value as well, so `options.value` below is the label that `BY_LABEL`
    // calls for. The order is kept, so an index means the same option in both lists.
    options.append(...[...element.options].map(({ label, selected }) => new Option(label, label, selected, selected)))
    const change = () => {
      element.selectedIndex = options.selectedIndex
      // Setting `selectedIndex` from a script fires no events, so they are sent by hand for the
      // site's own listeners to react.
      for (const type of ['input', 'change']) element.dispatchEvent(new Event(type, { bubbles: true }))
      return { optionMode: BY_LABEL, optionValue: options.value }
    }
    inputs.push(options, choice('切换到这个选项', 'changeOption', change))
  }

  // Entries that don't apply are null, undefined or false here, and the filter at the end drops
  // them.
  return [
    ...entries,
    ...inputs,
    collect(nodeType === NodeType.PICTURE_ADDRESS ? '采集图片地址' : '采集文字', nodeType),
    element.closest('a[href]') && collect('采集链接地址', NodeType.LINK_ADDRESS),
    choice('点击', 'singleClick'),
    choice('移动到这里', 'mouseMove'),
    choice('循环点击这个元素', 'loopClickSingle', again),
    choice('循环点击下一页', 'loopClickNextPage', again),
    create('hr'),
    list &&
      entry(`选中同类元素（${list.items.length} 个）`, () =>
        actions.show(partsOf(list), menuOfList(element, loop, list, actions)),
      ),
    entry('再选一个元素', () => actions.pickMore([element])),
    element.parentElement?.parentElement &&
      entry('扩大选区', () => {
        // The parent is looked up at the click and gets a full menu of its own, so the selection
        // can be widened step by step.
        const parent = presentOf(element).parentElement ?? element
        actions.show([parent], menuOfOne(parent, loop, actions))
      }),
    entry('取消', actions.cancel),
  ].filter(one => one instanceof HTMLElement)
}

/**
 * Takes at most one element from each item, and none from an item that lacks the part. Without a
 * part, the items themselves are taken.
 */
const partsOf = ({ items, part }: List) =>
  items.flatMap(item => (part ? elementsAt(`.${part}`, item).slice(0, 1) : [item]))

function menuOfList(picked: Element, loop: string, list: List, actions: MenuActions) {
  const { xpaths, isInItem, isLoopAround, part } = list
  // The paths lead to the items and `part` from an item to what was picked, so the loop goes over
  // whole items even when only a part is framed.
  const newLoop = {
    xpath: xpaths[0],
    allXPaths: xpaths,
    useLoop: isInItem,
    loopType: LoopType.UNFIXED_ELEMENT_LIST,
    part,
    isLoopAround,
  }
  return [
    heading(`已选中 ${list.items.length} 个同类元素`),
    entry('采集每个元素的数据', () => {
      const element = presentOf(picked)
      // The page may have drawn its list anew.
      const around = isInItem ? list : (itemAround(element, xpaths[0] ?? '') ?? list)
      // Fields are read from the picked part alone, with paths that start at the item.
      const parameters = listFields(element, around)
      actions.send(pickOf('multiCollectWithPattern', picked, loop, { ...newLoop, parameters }))
    }),
    ...loopEntries(picked, loop, newLoop, actions),
    create('hr'),
    part !== '' &&
      entry('扩大到整个条目', () => {
        // The paths already lead to the items, so emptying `part` is enough. The new menu then no
        // longer offers this entry.
        const whole = { ...list, part: '' }
        keepPlace(list.item)
        actions.show(partsOf(whole), menuOfList(list.item, loop, whole, actions))
      }),
    entry('取消', actions.cancel),
  ].filter(one => one instanceof HTMLElement)
}

export function menuOfSeveral(elements: [Element, ...Element[]], loop: string, actions: MenuActions): HTMLElement[] {
  for (const element of elements) keepPlace(element)
  const [first] = elements
  // One path for each element, its most lasting. `describe` ends with the bare position, so there
  // is one even where nothing else tells the element.
  const pathList = elements.flatMap(element => describe(presentOf(element), 'data').slice(0, 1))
  return [
    heading(`已选中 ${elements.length} 个元素`),
    entry('采集这些元素', () => {
      // Each element is judged by itself: one inside the loop's item gets a relative path, another
      // a path from the document.
      const parameters = elements.map(one => singleField(one, loop))
      actions.send(pickOf('multiCollectNoPattern', first, loop, { parameters }))
    }),
    ...loopEntries(first, loop, { pathList, loopType: LoopType.FIXED_ELEMENT_LIST }, actions),
    create('hr'),
    entry('再选一个元素', () => actions.pickMore(elements)),
    entry('取消', actions.cancel),
  ]
}

/**
 * Both kinds of list end here. `newLoop` carries the `loopType`, by which `pickOf` knows that a
 * loop begins, and either the paths to the items or a `pathList` with one path for each element.
 */
const loopEntries = (
  first: Element,
  loop: string,
  newLoop: Partial<FlowchartElementMessage>,
  { send }: MenuActions,
) => [
  entry('循环点击每个元素', () => send(pickOf('loopClickEvery', first, loop, newLoop))),
  entry('循环移动到每个元素', () => send(pickOf('loopMouseMove', first, loop, newLoop))),
]
