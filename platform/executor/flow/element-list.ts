import { isByPosition, otherPaths } from '../../../common/apps/element-paths'
import type { FlowStep } from '../../../common/apps/step-kinds'
import { type ItemsAround, itemsAround } from '../../chrome/page-actions'
import { lossOf } from '../../chrome/page-answers'
import { find, locateOrFail, placeOf } from './elements'
import type { LoopItem, RunContext } from './run-context'
import { growList, itemsInView, scrollsAway } from './scroll'

const SECONDS_FOR_LIST = 30

class ChangedList extends Error {
  constructor(number: number) {
    super(`回到列表时，它和刚才不同，所以从第 ${number} 项起没有处理。请在打开详情的“点击元素”里选“新标签页打开”`)
  }
}

/** The elements that match, one after the other, also when a round changes their list, leaves its page or loses its tab. */
export async function* matches(run: RunContext, loop: FlowStep): AsyncGenerator<LoopItem> {
  const { xpath, allXPaths, iframe, useLoop, skipCount } = loop
  // Whatever list stands in the place of an empty one is another.
  const others = otherPaths(xpath, allXPaths).filter(path => !isByPosition(path))
  let list = await placeOf(run, { xpath, iframe, fromItem: useLoop, others })
  if (await scrollsAway(run, loop)) {
    yield* itemsInView(run, loop, list)
    return
  }
  list = (await locateOrFail(run, list)).place
  const address = list.page.url()
  let visit = run.tabs.returns
  let last: ItemsAround | undefined
  let length = 0
  for (let number = Math.max(0, skipCount) + 1; ; number++) {
    const isLost = lossOf(list.page) !== undefined
    if (isLost) list = { ...list, page: await run.tabs.openAgain(list.page, address, SECONDS_FOR_LIST) }
    const isBack = isLost || visit !== run.tabs.returns
    visit = run.tabs.returns
    // A list that was left and opened again has to build itself anew, and its frames are new ones.
    const frame = isBack || list.iframe ? (await find(run, list))?.frame : list.page.mainFrame()
    if (!frame) {
      if (isBack && last?.next !== undefined) throw new ChangedList(number)
      return
    }
    let items = await itemsAround(frame, list.xpath, number)
    // "Done" and "delete" take an item out of its list, and the next one moves up. A page that comes back may only be short.
    const tellsApart = !isBack || last?.here !== last?.next
    if (last && items.count < length && items.before === last.next && tellsApart) {
      items = await itemsAround(frame, list.xpath, --number)
      length--
    } else if (last && isBack) {
      // The one after this is needed to know the list again next time.
      const needed = Math.min(number + 1, length)
      if (items.count < needed) {
        await growList(run, loop, { ...list, frame }, needed)
        items = await itemsAround(frame, list.xpath, number)
      }
      const isCut = number > items.count && number <= length
      // A table may be back at its first page. One text alone may have changed, such as "unread".
      if (isCut || (items.before !== last.here && items.here !== last.next)) throw new ChangedList(number)
    }
    if (number > items.count) return
    last = items
    length = Math.max(length, items.count)
    yield { ...list, xpath: `(${list.xpath})[${number}]` }
  }
}
