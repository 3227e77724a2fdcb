import { type FlowStep, kindOf, OptionType, pointOf } from '../../../common/apps/step-kinds'
import {
  type ClickType,
  chooseOption,
  clickElement,
  type ElementResult,
  fillElement,
  hover,
  isFileBox,
  OptionMode,
  pointAt,
  splitEnter,
  uploadFiles,
} from '../../chrome/page-actions'
import { pastPicker } from '../../chrome/past-picker'
import { branchHolds } from './conditions'
import { customAction } from './custom-actions'
import { findOrFail, loopText, placeOf } from './elements'
import { extractField } from './extract'
import { RunFailure } from './interruptions'
import { runLoop } from './loops'
import { addressesOf, openPage } from './open-page'
import type { StepHost } from './run-context'
import { runSideScript } from './scripts'
import { scroll } from './scroll'
import { resolveInput, resolveText } from './texts'

const PAGE_AFTER_INPUT_SECONDS = 10

/** What a step needs to know of the flow around it. */
export interface FlowAround {
  /** Carries out steps that lie below this one. */
  runSteps(steps: FlowStep[]): Promise<void>
  /** Of a step that opens several addresses, the one whose turn it is. */
  address?: string
}

/** A step that can't do its work fails with the reason, in Chinese. The host tells the user, and the flow goes on. */
type StepAction = (host: StepHost, step: FlowStep, flow: FlowAround) => Promise<void>

/** For a step that works on the page as a whole, or finds its elements itself. */
const onPage =
  (act: StepAction): StepAction =>
  async (host, step, flow) => {
    await runSideScript(host, 'beforeJS', step, step.title, null)
    await act(host, step, flow)
    await runSideScript(host, 'afterJS', step, step.title, null)
  }

/** For a step that works on the `target` of its kind, and is not done without it. */
const onElement =
  (act: (host: StepHost, step: FlowStep, element: ElementResult) => Promise<void>): StepAction =>
  async (host, step) => {
    const target = kindOf(step.option)?.target?.(step)
    if (!target) throw new RunFailure(`“${step.title}”没有说明要操作哪个元素`)
    const element = await findOrFail(host, await placeOf(host, target))
    await runSideScript(host, 'beforeJS', step, step.title, element)
    await act(host, step, element)
    await runSideScript(host, 'afterJS', step, step.title, element)
  }

/** What each kind of step does, in a run and in the editor's trial run alike. Null for what is never a step of a flow. */
const STEP_ACTIONS: Record<OptionType, StepAction | null> = {
  [OptionType.ROOT]: null,
  [OptionType.OPEN_PAGE]: onPage(async (host, step, { address }) =>
    openPage(host, step, address ?? (await addressesOf(host, step))[0] ?? ''),
  ),
  [OptionType.CLICK_ELEMENT]: onElement(async (host, step, element) => {
    const point = pointOf(step.xpath)
    const clickCount = step.clickWay === 2 ? 2 : 1
    const click = () => (point ? pointAt(element.page, point, clickCount) : clickElement(element, clickTypeOf(step)))
    const frames = point ? element.page.frames() : [element.frame]
    await host.tabs.follow(() => pastPicker(frames, click), step.maxWaitTime, element.page)
    await host.tabs.downloadsFinished(step.downloadWaitTime)
    await scroll(host, step)
  }),
  [OptionType.COLLECT_DATA]: onPage(async (host, { clear, params, newLine }) => {
    if (clear) host.values.clear()
    for (const field of params) host.values.set(field.name, await extractField(host, field))
    if (newLine) host.addRow()
  }),
  [OptionType.INPUT_TEXT]: onElement(async (host, step, element) => {
    const { text, enter } = splitEnter(step.useLoop ? await loopText(host, step.index) : step.value)
    const resolved = step.useLoop ? text : await resolveInput(text, step, host)
    const files = (await isFileBox(element)) && (await host.localFiles.toUpload(resolved))
    const fill = () => (files ? uploadFiles(element, files) : fillElement(element, resolved, enter))
    await (enter || files ? host.tabs.follow(fill, PAGE_AFTER_INPUT_SECONDS) : fill())
  }),
  [OptionType.CUSTOM_ACTION]: onPage(customAction),
  [OptionType.CHANGE_OPTION]: onElement(async (host, step, element) => {
    const wanted = step.useLoop ? await loopText(host, step.index) : await resolveText(step.optionValue, host)
    const byLoop = /^\d+$/.test(wanted.trim()) ? [OptionMode.INDEX] : [OptionMode.LABEL, OptionMode.VALUE]
    await host.tabs.follow(async () => {
      for (const mode of step.useLoop ? byLoop : [step.optionMode])
        if (await chooseOption(element, mode, wanted)) return
      throw new Error('下拉框里没有这个选项')
    }, PAGE_AFTER_INPUT_SECONDS)
  }),
  [OptionType.MOUSE_MOVE]: onElement(async (_host, { xpath }, element) => {
    const point = pointOf(xpath)
    await (point ? pointAt(element.page, point) : hover(element))
  }),
  [OptionType.LOOP]: onPage(({ run }, step, { runSteps }) => runLoop(run, step, () => runSteps(step.steps))),
  [OptionType.IF_CONDITION]: onPage(async ({ run }, { steps }, { runSteps }) => {
    for (const branch of steps) if (await branchHolds(run, branch)) return runSteps([branch])
  }),
  [OptionType.CONDITION_BRANCH]: onPage((_host, { steps }, { runSteps }) => runSteps(steps)),
  [OptionType.SINGLE_PARAM]: onPage(async (host, { params, index }) => {
    if (params[index]) await extractField(host, params[index])
  }),
  [OptionType.INTERNAL_BRANCH]: null,
}

/** Fails for a kind that only another version of the program knows. Leaving the step out would pass for a success. */
export function actionOf({ option, title }: FlowStep): StepAction {
  const action = Object.hasOwn(STEP_ACTIONS, option) && STEP_ACTIONS[option]
  if (!action) throw new RunFailure(`不认识“${title || option}”这种步骤，请更新程序后再运行`)
  return action
}

function clickTypeOf({ clickWay, newTab }: FlowStep): ClickType {
  if (clickWay === 2) return 'double'
  if (newTab === 1) return 'newTab'
  return clickWay === 1 ? 'script' : 'click'
}
