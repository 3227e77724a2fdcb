import type { Frame } from 'playwright-core'
import { type FlowStep, kindOf, OptionType } from '../../../common/apps/step-kinds'
import { ask, countMatches } from '../../chrome/page-actions'
import { pathInPage } from '../../chrome/xpath'
import { placeOf } from './elements'
import type { LoopItem, Place, RunContext, StepHost } from './run-context'

const ScrollType = { NONE: 0, SCREEN: 1, BOTTOM: 2, UNTIL_UNCHANGED: 3 } as const

/** How long a list may take to appear, and a slow site to send more. */
const PATIENCE_SECONDS = 3

/** What moves when somebody turns the wheel over an element, or over the middle of the page. */
const FIND_SCROLLER = `path => {
  const page = document.scrollingElement ?? document.documentElement
  const item = path && document.evaluate(path, document, null, 9).singleNodeValue
  if (!item && page.scrollHeight > innerHeight) return page
  let area = item ? item.parentElement : document.elementFromPoint(innerWidth / 2, innerHeight / 2)
  const moves = () => area.scrollHeight > area.clientHeight && /auto|scroll/.test(getComputedStyle(area).overflowY)
  while (area && area !== document.body && area !== page && !moves()) area = area.parentElement
  return area && area !== document.body ? area : page
}`

interface Item {
  top: number
  left: number
  height: number
  /** Only the beginning. */
  text: string
}

/** Where a step scrolls. */
class ScrollArea {
  private readonly scroller: string

  constructor(
    private readonly frame: Frame,
    private readonly list?: string,
  ) {
    this.scroller = `(${FIND_SCROLLER})(${list ? pathInPage(list) : 'null'})`
  }

  /** Answers whether anything has moved. */
  move(to: 'top' | 'screen' | 'bottom'): Promise<boolean> {
    const top = { top: '0', screen: 'before + area.clientHeight', bottom: 'area.scrollHeight' }[to]
    return this.ask(`const before = area.scrollTop
      area.scrollTo({ top: ${top}, behavior: 'instant' })
      return area.scrollTop !== before`)
  }

  extent(): Promise<string> {
    return this.ask('return area.scrollHeight + " " + document.getElementsByTagName("*").length')
  }

  /** The places of the list's items as they would be without any scrolling, in the page's order. */
  async items(): Promise<Item[]> {
    if (!this.list) return []
    return this.ask(`const { scrollTop } = area
      const found = document.evaluate(${pathInPage(this.list)}, document, null, 7)
      return Array.from({ length: found.snapshotLength }, (_, index) => {
        const item = found.snapshotItem(index)
        const { top, left, height } = item.getBoundingClientRect?.() ?? { top: 0, left: 0, height: 0 }
        return { top: top + scrollTop, left, height, text: item.textContent.slice(0, 200) }
      })`)
  }

  private ask<Answer>(body: string): Promise<Answer> {
    return ask(this.frame, `(area => { ${body} })(${this.scroller})`)
  }
}

/** A loop over elements scrolls what holds them, every other step the page. */
async function scrollAreaOf(host: StepHost, step: FlowStep): Promise<ScrollArea> {
  const target = step.option === OptionType.LOOP ? kindOf(step.option)?.target?.(step) : null
  const place = target ? await placeOf(host, target) : null
  const element = place?.xpath && (await host.lookFor(() => host.findOnce(place), PATIENCE_SECONDS))
  return element ? new ScrollArea(element.frame, place.xpath) : new ScrollArea(host.tabs.page.mainFrame())
}

export async function scroll(host: StepHost, step: FlowStep, given?: ScrollArea): Promise<void> {
  const { scrollType, scrollCount, scrollWaitTime } = step
  if (scrollType === ScrollType.NONE) return
  const area = given ?? (await scrollAreaOf(host, step))
  const once = async () => {
    await area.move(scrollType === ScrollType.SCREEN ? 'screen' : 'bottom')
    await host.wait(scrollWaitTime)
  }
  if (scrollType !== ScrollType.UNTIL_UNCHANGED) {
    for (let done = 0; done < scrollCount; done++) await once()
    return
  }
  let hasMore = true
  while (hasMore) {
    const before = await area.extent()
    await once()
    const isNew = async () => (await area.extent()) !== before || null
    hasMore = (await host.lookFor(isNew, PATIENCE_SECONDS)) ?? false
  }
}

/** Scrolls for a loop. Some lists hold only the items in view: answers whether this one has given up its first. */
export async function scrollsAway(run: RunContext, loop: FlowStep): Promise<boolean> {
  if (loop.scrollType === ScrollType.NONE) return false
  const area = await scrollAreaOf(run, loop)
  const [before] = await area.items()
  await scroll(run, loop, area)
  const [after] = before ? await area.items() : []
  return !!before && !!after && before.top < after.top && before.text !== after.text
}

/** A list that has grown by scrolling is short again when its page comes back. */
export async function growList(
  run: RunContext,
  loop: FlowStep,
  { frame, xpath }: { frame: Frame; xpath: string },
  length: number,
): Promise<void> {
  const area = await scrollAreaOf(run, loop)
  for (let count = 0; count < length; ) {
    // Chrome may have come back to the end already, where nothing moves and the page hears of nothing.
    await area.move('top')
    await area.move('bottom')
    const grown = await run.lookFor(async () => {
      const now = await countMatches(frame, xpath)
      return now > count ? now : null
    }, PATIENCE_SECONDS)
    if (grown === null) return
    count = grown
  }
}

/** The items of such a list, from its beginning on. One is new when it lies below all before it. */
export async function* itemsInView(run: RunContext, loop: FlowStep, list: Place): AsyncGenerator<LoopItem> {
  const { scrollType, scrollCount, scrollWaitTime, skipCount } = loop
  /** In each column, by its left side. */
  const lowest = new Map<number, number>()
  const isNew = ({ top, left, height }: Item) =>
    height > 0 && top > (lowest.get(Math.round(left)) ?? Number.NEGATIVE_INFINITY) + height / 2
  let count = 0
  await (await scrollAreaOf(run, loop)).move('top')
  for (let screens = 0; ; screens++) {
    await run.wait(scrollWaitTime)
    const area = await scrollAreaOf(run, loop)
    for (;;) {
      const items = await area.items()
      const index = items.findIndex(isNew)
      const item = items[index]
      if (!item) break
      lowest.set(Math.round(item.left), item.top)
      if (++count > skipCount) yield { ...list, xpath: `(${list.xpath})[${index + 1}]` }
    }
    if (scrollType === ScrollType.SCREEN && screens >= scrollCount) return
    if (!(await area.move('screen'))) return
  }
}
