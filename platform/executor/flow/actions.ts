/*
 * Carries out single steps of a flow in the browser. Two tables lead from a step's type to its
 * action, and those of the second are handed the element they work on. With `useLoop` an action
 * takes its text from the loop's current item, otherwise from the step itself. Actions that may
 * lead to another page do their work inside `run.tabs.follow`. For opening pages, addressesOf
 * makes the list and openPage takes one address of it at a time, checking it before the visit.
 */
import { type FlowStep, linesOf, partOfLine } from '../../../common/apps/flow-steps'
import { OptionType } from '../../../common/apps/task-document'
import { isWebAddress, withScheme } from '../../../common/web-address'
import {
  type ClickType,
  chooseOption,
  clickElement,
  type ElementResult,
  fillElement,
  OptionMode,
  pointOf,
  splitEnter,
} from '../../chrome/page-actions'
import { pastPicker } from '../../chrome/past-picker'
import { runCustomAction } from './custom-actions'
import { findItem, visibleText } from './elements'
import { extractField } from './extract'
import type { RunContext } from './run-context'
import { scroll } from './scroll'
import { resolveInput, resolveText } from './texts'

const BLANK = 'about:blank'
const PAGE_AFTER_INPUT_SECONDS = 10

/** The steps that work on the page as a whole, or find their elements themselves. */
export const ACTIONS: Partial<Record<OptionType, (run: RunContext, step: FlowStep) => Promise<void>>> = {
  [OptionType.CUSTOM_ACTION]: runCustomAction,
  // Fields are read one after another, and of two with the same name the later wins. Without
  // `newLine` the values stay in the run, so several steps can fill one row.
  async [OptionType.COLLECT_DATA](run, { clear, params, newLine }) {
    if (clear) run.values.clear()
    for (const field of params) run.values.set(field.name, await extractField(run, field))
    if (newLine) run.addRow()
  },
}

type ElementAction = (run: RunContext, step: FlowStep, element: ElementResult) => Promise<void>

/** The steps that work on the element of their `xpath`. */
export const ELEMENT_ACTIONS: Partial<Record<OptionType, ElementAction>> = {
  async [OptionType.CLICK_ELEMENT](run, step, element) {
    const point = pointOf(step.xpath)
    const clickCount = step.clickWay === 2 ? 2 : 1
    const click = () =>
      point ? element.page.mouse.click(point.x, point.y, { clickCount }) : clickElement(element, clickTypeOf(step))
    // A click at a point may land in any frame, so all of them are passed on; an element's click
    // concerns its own frame alone.
    const frames = point ? element.page.frames() : [element.frame]
    await run.tabs.follow(() => pastPicker(frames, click), step.maxWaitTime, element.page)
    await run.tabs.downloadsFinished(step.downloadWaitTime)
    await scroll(run, step)
  },

  async [OptionType.INPUT_TEXT](run, step, element) {
    // Enter is split off before resolveInput fills in the text, so a value put in there has no say
    // in whether Enter is pressed. Text from a loop is typed without being resolved.
    const { text, enter } = splitEnter(step.useLoop ? await loopText(run, step.index) : step.value)
    const resolved = step.useLoop ? text : await resolveInput(text, step, run)
    const fill = () => fillElement(element, resolved, enter)
    await (enter ? run.tabs.follow(fill, PAGE_AFTER_INPUT_SECONDS) : fill())
  },

  async [OptionType.CHANGE_OPTION](run, step, element) {
    const wanted = step.useLoop ? await loopText(run, step.index) : await resolveText(step.optionValue, run)
    // A loop's text doesn't say what it refers to: "3" is taken as an index, while "Red" is tried
    // as a label and then as a value. Outside a loop only the step's own mode is tried.
    const byLoop = /^\d+$/.test(wanted.trim()) ? [OptionMode.INDEX] : [OptionMode.LABEL, OptionMode.VALUE]
    await run.tabs.follow(async () => {
      for (const mode of step.useLoop ? byLoop : [step.optionMode])
        if (await chooseOption(element, mode, wanted)) return
      throw new Error('下拉框里没有这个选项')
    }, PAGE_AFTER_INPUT_SECONDS)
  },

  async [OptionType.MOUSE_MOVE](_run, step, { page, locator }) {
    const point = pointOf(step.xpath)
    await (point ? page.mouse.move(point.x, point.y) : locator.hover({ force: true }))
  },
}

/**
 * The order decides where settings meet: a double click ignores `newTab`, and `newTab` goes before
 * a click by script.
 */
function clickTypeOf({ clickWay, newTab }: FlowStep): ClickType {
  if (clickWay === 2) return 'double'
  if (newTab === 1) return 'newTab'
  return clickWay === 1 ? 'script' : 'click'
}

/** In a loop over elements, that is the element's own text. */
const loopText = async (run: RunContext, index: number): Promise<string> =>
  partOfLine(run.item?.text ?? (await visibleText(await findItem(run))), index)

const ownAddresses = ({ links, url }: FlowStep): string => (['', BLANK].includes(links.trim()) ? url || links : links)

export async function addressesOf(run: RunContext, step: FlowStep): Promise<string[]> {
  const addresses = step.useLoop ? [await loopText(run, 0)] : linesOf(await resolveInput(ownAddresses(step), step, run))
  if (addresses.length === 0) throw new Error('没有填写网址')
  return addresses.map(withScheme)
}

/**
 * Chrome shows any file of the user's, also those that are closed to agents. So a scheme such as "file:" has to be the
 * author's own word, not that of a caller or a web page.
 */
function mayOpen(run: RunContext, step: FlowStep, address: string): boolean {
  // For any other scheme, "file:" has to occur in the text as it was before resolveInput filled it
  // in. Where the input was given from outside, or a loop's item has no lines of the author's,
  // there is nothing to compare with and the answer is false.
  if (address === BLANK || /^(https?|data):/i.test(address)) return true
  const authorsText = step.useLoop ? run.item?.authorsLines : step.isInputGiven ? undefined : ownAddresses(step)
  return authorsText?.includes(address.slice(0, address.indexOf(':') + 1)) ?? false
}

export async function openPage(run: RunContext, step: FlowStep, address: string): Promise<void> {
  if (!mayOpen(run, step, address)) return run.tabs.refuse(address, '本机地址只能写在流程里，不能来自运行参数或网页')
  // Cookies are set before the visit, so that its first request carries them. Only the first
  // equals sign divides a line: "a=b=c" gives the name "a" and the value "b=c". Lines without a
  // name are skipped. Each cookie is added by itself, so one that fails costs a warning and not
  // the others.
  for (const line of isWebAddress(address) ? step.cookies.split('\n') : []) {
    const split = line.indexOf('=')
    if (split < 1) continue
    const cookie = { name: line.slice(0, split).trim(), value: line.slice(split + 1).trim() }
    await run.page
      .context()
      .addCookies([{ ...cookie, url: new URL('/', address).href }])
      .catch(() => run.reporter.warn(`${step.title}：有 Cookie 无法设置`))
  }
  await run.tabs.visit(address, step.maxWaitTime)
  await scroll(run, step)
}
