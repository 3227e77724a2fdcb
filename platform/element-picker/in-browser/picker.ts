import { type PageOrder, type PageReport, PICKER_EVENTS } from '../page-messages'
import { isInFrame } from './fields'
import { heading, type MenuActions, menuOfOne, menuOfSeveral } from './menus'
import { Overlay } from './overlay'
import { elementsAt, keepPlace } from './xpaths'

/** In case the program never says that its click is over. */
const LONGEST_ASIDE_MS = 15_000
const LONGEST_ANSWER_MS = 1_000
const PRESSES = ['pointerdown', 'pointerup', 'mousedown', 'mouseup', 'click', 'dblclick'] as const
const VERDICTS = { 1: '条件成立', 0: '条件不成立', [-1]: '脚本运行出错' }

/** Runs in every frame. Answers how it takes orders, or null where a picker is at work already. */
export function startPicker(report: (report: PageReport) => Promise<unknown>): ((order: PageOrder) => void) | null {
  if (!dispatchEvent(new Event(PICKER_EVENTS.rollCall, { cancelable: true }))) return null
  addEventListener(PICKER_EVENTS.rollCall, event => event.preventDefault())

  const overlay = new Overlay()
  let pickedSoFar: Element[] = []
  let menuAt = { x: 0, y: 0 }
  let asideUntil = 0

  const actions: MenuActions = {
    send(pick) {
      actions.cancel()
      report({ kind: 'pick', pick })
    },
    show(elements, entries) {
      overlay.select(elements)
      overlay.openMenu(entries, menuAt)
    },
    pickMore(elements) {
      pickedSoFar = elements
      overlay.closeMenu()
    },
    cancel() {
      pickedSoFar = []
      overlay.closeMenu()
      overlay.hover(null)
      overlay.select([])
    },
  }

  /** The site's element that a person has aimed at. */
  const targetOf = ({ isTrusted, target }: Event) =>
    isTrusted && Date.now() > asideUntil && target instanceof Element && target !== overlay.host ? target : null

  const onPress = async (event: MouseEvent) => {
    const target = targetOf(event)
    // Enter in a form is a click without a press, and the root element owns the scroll bars.
    const isByKey = event.type === 'click' && event.detail === 0
    if (!target || event.button !== 0 || isByKey || target === document.documentElement) return
    event.preventDefault()
    event.stopImmediatePropagation()
    // A disabled control hears of no click.
    if (event.type !== (target.matches(':disabled') ? 'pointerup' : 'click')) return
    menuAt = { x: event.clientX, y: event.clientY }
    const [first = target, ...others] = new Set([...pickedSoFar, target])
    pickedSoFar = []
    // No XPath leads into the inner tree of a component.
    const isInside = event.composedPath()[0] !== target
    keepPlace(target)
    const loop = await loopAround(report)
    const entries =
      others.length > 0 ? menuOfSeveral([first, ...others], loop, actions) : menuOfOne(target, loop, actions)
    if (isInside) entries.unshift(heading('组件内部选不到，已选中整个组件'))
    actions.show([first, ...others], entries)
  }

  for (const type of PRESSES) addEventListener(type, onPress, true)
  addEventListener('mouseover', event => overlay.hover(targetOf(event)), true)
  addEventListener('mouseout', ({ relatedTarget }) => relatedTarget || overlay.hover(null), true)
  addEventListener('keydown', ({ key }) => key === 'Escape' && actions.cancel(), true)
  addEventListener(PICKER_EVENTS.standAside, () => {
    actions.cancel()
    asideUntil = Date.now() + LONGEST_ASIDE_MS
  })
  addEventListener(PICKER_EVENTS.resume, () => {
    asideUntil = 0
  })
  // The click has led away from this page, and the user has come back to it.
  addEventListener('pageshow', ({ persisted }) => {
    if (persisted) asideUntil = 0
  })
  if (!isInFrame) introduceTab(report)

  return order => {
    actions.cancel()
    if (order.kind !== 'mark') return
    const { element, result } = order
    if (element && (element.iframe || !isInFrame))
      overlay.select(firstFound([element.xpath, ...(element.others ?? [])]))
    if (result !== undefined && !isInFrame) overlay.tell(VERDICTS[result])
  }
}

const firstFound = (xpaths: string[]): Element[] =>
  xpaths.map(xpath => elementsAt(xpath)).find(found => found.length > 0) ?? []

/** The flow editor knows the loop; without its answer the element is picked as one outside. */
async function loopAround(report: (report: PageReport) => Promise<unknown>): Promise<string> {
  const late = new Promise(resolve => setTimeout(resolve, LONGEST_ANSWER_MS))
  const answer = await Promise.race([report({ kind: 'pressed' }), late])
  return typeof answer === 'string' ? answer : ''
}

function introduceTab(report: (report: PageReport) => void): void {
  const isLoading = document.readyState === 'loading'
  const hello = () => {
    const [navigation] = performance.getEntriesByType('navigation')
    const isNew = isLoading && location.protocol !== 'about:' && navigation?.toJSON().type === 'navigate'
    report({ kind: 'hello', title: document.title, url: location.href, isNew })
  }
  if (isLoading) addEventListener('DOMContentLoaded', hello, { once: true })
  else hello()
  document.addEventListener('visibilitychange', () => document.hidden || report({ kind: 'shown' }))
}
