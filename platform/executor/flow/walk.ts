import type { FlowStep } from '../../../common/apps/flow-steps'
import { OptionType } from '../../../common/apps/task-document'
import { getDefaultTitle } from '../../../common/apps/task-graph'
import { countMatches, type ElementResult, pointOf } from '../../chrome/page-actions'
import { ACTIONS, addressesOf, ELEMENT_ACTIONS, openPage } from './actions'
import { branchHolds } from './conditions'
import { find, lookFor, placeOf } from './elements'
import { EndRun, LeaveLoop, RunFailure } from './interruptions'
import { isOnItem, runLoop } from './loops'
import type { RunContext } from './run-context'
import { runSideScript } from './scripts'
import { resolveText } from './texts'

const LAST_DOWNLOADS_SECONDS = 600

/** The whole flow. It fails when it has plainly not done its job, though no single step was more than a warning. */
export async function runFlow(steps: FlowStep[], run: RunContext): Promise<void> {
  try {
    await runSequence(run, steps)
  } catch (error) {
    if (!(error instanceof EndRun)) throw error
  }
  const { tabs, rows, firstMissing } = run
  await run.attempt('下载', () => tabs.downloadsFinished(LAST_DOWNLOADS_SECONDS))
  if (tabs.hasTriedAddress && !tabs.hasReachedAddress) throw new RunFailure('网页无法打开，请检查网址和网络连接')
  if (rows.columns.length > 0 && rows.all.length === 0 && firstMissing)
    throw new RunFailure(`没有采集到数据：页面上找不到所需的元素（${firstMissing}）。网页可能已经改版，或者需要先登录`)
}

async function runSequence(run: RunContext, steps: FlowStep[]): Promise<void> {
  for (const [position, step] of steps.entries()) {
    if (run.item?.isMissing && isOnItem(step)) throw new LeaveLoop()
    if (step.option !== OptionType.OPEN_PAGE) {
      await runStep(run, step, element => perform(run, step, element))
      continue
    }
    // What follows a list of addresses is done for each of them.
    const addresses = await run.attempt(step.title, () => addressesOf(run, step))
    if (!addresses) run.tabs.hasTriedAddress = true
    for (const address of addresses ?? []) {
      await runStep(run, step, () => openPage(run, step, address))
      await runSequence(run, steps.slice(position + 1))
    }
    return
  }
}

async function perform(run: RunContext, step: FlowStep, element: ElementResult | null): Promise<void> {
  if (element) return ELEMENT_ACTIONS[step.option]?.(run, step, element)
  const runChildren = () => runSequence(run, step.steps)
  if (step.option === OptionType.LOOP) return runLoop(run, step, runChildren)
  if (step.option === OptionType.CONDITION_BRANCH) return runChildren()
  if (step.option !== OptionType.IF_CONDITION) return ACTIONS[step.option]?.(run, step)
  for (const branch of step.steps) if (await branchHolds(run, branch)) return runSequence(run, [branch])
}

/** What every step has around its own work. */
async function runStep(
  run: RunContext,
  step: FlowStep,
  work: (element: ElementResult | null) => Promise<void>,
): Promise<void> {
  const { title, option } = step
  run.signal.throwIfAborted()
  const kind = option === OptionType.CONDITION_BRANCH ? '条件分支' : getDefaultTitle(option)
  run.reporter.log(kind === title ? title : `${kind}：${title}`)
  if (step.waitElement.trim()) await run.attempt(title, () => waitForElement(run, step))
  // Pages may ask a moment after the click, so the answer holds until the step's pause is over.
  run.tabs.acceptsDialogs = step.alertHandleType === 1
  await run.attempt(title, async () => {
    const needsElement = option in ELEMENT_ACTIONS
    const element = needsElement ? await elementOf(run, step) : null
    if (needsElement && !element) return
    await runSideScript(run, 'beforeJS', step, title, element)
    await work(element)
    await runSideScript(run, 'afterJS', step, title, element)
  })
  await run.wait(step.wait * (step.waitType === 1 ? 0.5 + Math.random() : 1))
  run.tabs.acceptsDialogs = false
}

async function elementOf(run: RunContext, step: FlowStep): Promise<ElementResult | null> {
  // For typing and choosing, `useLoop` means the loop's text.
  const place = pointOf(step.xpath)
    ? await placeOf(run, '/*', false, false)
    : await placeOf(run, step.xpath, step.iframe, isOnItem(step))
  const element = await find(run, place)
  if (!element) run.reportMissing(step.title, place.xpath)
  return element
}

async function waitForElement(run: RunContext, step: FlowStep): Promise<void> {
  const xpath = await resolveText(step.waitElement, run)
  const look = async () => {
    const main = run.page.mainFrame()
    const frame = step.waitElementIframeIndex > 0 ? main.childFrames()[step.waitElementIframeIndex - 1] : main
    return frame && (await countMatches(frame, xpath)) > 0 ? true : null
  }
  if (!(await lookFor(run, look, step.waitElementTime))) throw new Error(`等待的元素没有出现 ${xpath}`)
}
