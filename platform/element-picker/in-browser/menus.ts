import type { FlowchartElementMessage, PickerAction } from '../../../common/apps/designer-messages'
import { LoopType } from '../../../common/apps/task-document'
import { cutText } from '../../../common/cut-text'
import { isInFrame, listFields, NodeType, shownValue, singleField, usualNodeType } from './fields'
import { create } from './overlay'
import { elementsAt, keepPlace, listAround, presentOf, xpathsOf } from './xpaths'

const BY_LABEL = 3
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

function pickOf(
  type: PickerAction,
  element: Element,
  more?: Partial<FlowchartElementMessage>,
): FlowchartElementMessage {
  const allXPaths = xpathsOf(presentOf(element), more?.parameters ? 'data' : 'control')
  return { type, xpath: allXPaths[0], allXPaths, iframe: isInFrame, history: history.length, ...more }
}

export function menuOfOne(element: Element, actions: MenuActions): HTMLElement[] {
  keepPlace(element)
  const choice = (label: string, type: PickerAction, more?: () => Partial<FlowchartElementMessage>) =>
    entry(label, () => actions.send(pickOf(type, element, more?.())))
  const collect = (label: string, nodeType: number) =>
    choice(label, 'singleCollect', () => ({ parameters: [singleField(element, nodeType)] }))
  const content = cutText(shownValue(element), 100)
  const again = () => ({ loopType: LoopType.SINGLE_ELEMENT, content })
  const list = listAround(element)
  const nodeType = usualNodeType(element)
  const entries = [heading(`${element.localName}　${content}`)]

  const inputs: HTMLElement[] = []
  if (element.matches(TEXT_BOX)) {
    const box = create('textarea', { rows: 2, placeholder: '要输入的文字' })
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
    options.append(...[...element.options].map(({ label, selected }) => new Option(label, label, selected, selected)))
    const change = () => {
      element.selectedIndex = options.selectedIndex
      for (const type of ['input', 'change']) element.dispatchEvent(new Event(type, { bubbles: true }))
      return { optionMode: BY_LABEL, optionValue: options.value }
    }
    inputs.push(options, choice('切换到这个选项', 'changeOption', change))
  }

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
      entry(`选中同类元素（${list.elements.length} 个）`, () =>
        actions.show(elementsAt(list.xpath), menuOfList(element, list.xpath, actions)),
      ),
    entry('再选一个元素', () => actions.pickMore([element])),
    element.parentElement?.parentElement &&
      entry('扩大选区', () => {
        const parent = presentOf(element).parentElement ?? element
        actions.show([parent], menuOfOne(parent, actions))
      }),
    entry('取消', actions.cancel),
  ].filter(one => one instanceof HTMLElement)
}

function menuOfList(picked: Element, xpath: string, actions: MenuActions) {
  const membersNow = () => elementsAt(xpath)
  const loop = { xpath, allXPaths: [xpath], loopType: LoopType.UNFIXED_ELEMENT_LIST }
  return [
    heading(`已选中 ${membersNow().length} 个同类元素`),
    entry('采集每个元素的数据', () => {
      const parameters = listFields(presentOf(picked), membersNow())
      actions.send(pickOf('multiCollectWithPattern', picked, { ...loop, parameters }))
    }),
    ...loopEntries(picked, loop, actions),
    create('hr'),
    entry('取消', actions.cancel),
  ]
}

export function menuOfSeveral(first: Element, elements: Element[], actions: MenuActions): HTMLElement[] {
  for (const element of elements) keepPlace(element)
  const pathList = elements.flatMap(element => xpathsOf(presentOf(element), 'data').slice(0, 1))
  return [
    heading(`已选中 ${elements.length} 个元素`),
    entry('采集这些元素', () =>
      actions.send(pickOf('multiCollectNoPattern', first, { parameters: elements.map(one => singleField(one)) })),
    ),
    ...loopEntries(first, { pathList, loopType: LoopType.FIXED_ELEMENT_LIST }, actions),
    create('hr'),
    entry('再选一个元素', () => actions.pickMore(elements)),
    entry('取消', actions.cancel),
  ]
}

const loopEntries = (first: Element, loop: Partial<FlowchartElementMessage>, { send }: MenuActions) => [
  entry('循环点击每个元素', () => send(pickOf('loopClickEvery', first, loop))),
  entry('循环移动到每个元素', () => send(pickOf('loopMouseMove', first, loop))),
]
