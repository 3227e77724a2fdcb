import type { FlowStep } from '../../../common/apps/step-kinds'
import { OptionType } from '../../../common/apps/task-document'
import { getDefaultTitle } from '../../../common/apps/task-graph'
import { countMatches } from '../../chrome/page-actions'
import { EndRun, LeaveLoop, RunFailure } from './interruptions'
import { isOnItem } from './loops'
import { addressesOf } from './open-page'
import { MissingElement, type RunContext } from './run-context'
import { actionOf } from './step-actions'
import { resolveText } from './texts'

const LAST_DOWNLOADS_SECONDS = 600

/** The whole flow. It fails when it has plainly not done its job, though no single step was more than a warning. */
export async function runFlow(steps: FlowStep[], run: RunContext): Promise<void> {
  // Half of a flow can do more harm than none.
  allSteps(steps).forEach(actionOf)
  try {
    await runSequence(run, steps)
  } catch (error) {
    if (!(error instanceof EndRun)) throw error
  }
  // One empty cell says nothing; an empty column says that the page has changed.
  for (const [name, xpath] of run.absentParts)
    if (xpath) await run.attempt(`字段“${name}”`, () => Promise.reject(new MissingElement(xpath)))
  const { tabs, rows, firstMissing, firstLoss, reporter, localFiles } = run
  await run.attempt('下载', () => tabs.downloadsFinished(LAST_DOWNLOADS_SECONDS))
  if (tabs.hasAskedForFile && !localFiles.hasUploaded)
    reporter.warn('网页要选择文件，但没有得到文件。请在流程里加一步“输入文字”，把文件的路径填进文件框')
  if (tabs.hasTriedAddress && !tabs.hasReachedAddress) throw new RunFailure('网页无法打开，请检查网址和网络连接')
  if (rows.columns.length === 0 || rows.haveContent) return
  if (firstLoss) throw new RunFailure(`没有采集到数据：${firstLoss}`)
  if (firstMissing)
    throw new RunFailure(`没有采集到数据：页面上找不到所需的元素（${firstMissing}）。网页可能已经改版，或者需要先登录`)
  const [warning] = reporter.warnings
  if (warning) throw new RunFailure(`没有采集到数据：${warning}`)
}

const allSteps = (steps: FlowStep[]): FlowStep[] => steps.flatMap(step => [step, ...allSteps(step.steps)])

async function runSequence(run: RunContext, steps: FlowStep[]): Promise<void> {
  for (const [position, step] of steps.entries()) {
    if (run.item?.isMissing && isOnItem(step)) throw new LeaveLoop()
    if (step.option !== OptionType.OPEN_PAGE) {
      await runStep(run, step)
      continue
    }
    // What follows a list of addresses is done for each of them.
    const addresses = await run.attempt(step.title, () => addressesOf(run, step))
    if (!addresses) run.tabs.hasTriedAddress = true
    for (const address of addresses ?? []) {
      await runStep(run, step, address)
      await runSequence(run, steps.slice(position + 1))
    }
    return
  }
}

/** What every step has around its own work. */
async function runStep(run: RunContext, step: FlowStep, address?: string): Promise<void> {
  const { title, option } = step
  run.signal.throwIfAborted()
  const kind = option === OptionType.CONDITION_BRANCH ? '条件分支' : getDefaultTitle(option)
  run.reporter.log(kind === title ? title : `${kind}：${title}`)
  if (step.waitElement.trim()) await run.attempt(title, () => waitForElement(run, step))
  // Pages may ask a moment after the click, so the answer holds until the step's pause is over.
  run.tabs.acceptsDialogs = step.alertHandleType === 1
  const runSteps = (steps: FlowStep[]) => runSequence(run, steps)
  await run.attempt(title, () => actionOf(step)(run, step, { address, runSteps }))
  await run.wait(step.wait * (step.waitType === 1 ? 0.5 + Math.random() : 1))
  run.tabs.acceptsDialogs = false
}

async function waitForElement(run: RunContext, step: FlowStep): Promise<void> {
  const xpath = await resolveText(step.waitElement, run)
  const look = async () => {
    const main = run.page.mainFrame()
    const frame = step.waitElementIframeIndex > 0 ? main.childFrames()[step.waitElementIframeIndex - 1] : main
    return frame && (await countMatches(frame, xpath)) > 0 ? true : null
  }
  if (!(await run.lookFor(look, step.waitElementTime))) throw new Error(`等待的元素没有出现 ${xpath}`)
}
