/*
 * Runs the code that a flow's author has written, in the page, on the loop's item, as a command or
 * in Python. Both evaluateCode and runSideScript send page code through runPageScript, which hands
 * over the values read so far and applies the time limit.
 */
import type { Frame } from 'playwright-core'
import type { FlowStep } from '../../../common/apps/step-kinds'
import { type ElementResult, isThere, runScript } from '../../chrome/page-actions'
import { runCommand } from './commands'
import { findItem } from './elements'
import { within } from './interruptions'
import type { StepHost } from './run-context'

export type CodeKind = 'page' | 'item' | 'command' | 'python'

export const runPageScript = (
  host: StepHost,
  target: ElementResult | Frame,
  code: string,
  seconds: number,
): Promise<unknown> => within(seconds, runScript(target, code, Object.fromEntries(host.values)))

/** The value of a node's code. */
export async function evaluateCode(
  host: StepHost,
  kind: CodeKind,
  { code, waitTime, iframe }: Pick<FlowStep, 'code' | 'waitTime' | 'iframe'>,
): Promise<unknown> {
  // Commands and Python go through `host.run`, while page code needs only the host and so works in
  // a trial too.
  if (kind === 'command') return runCommand(host.run, code, waitTime)
  if (kind === 'python') return host.run.python.evaluate(code, waitTime)
  if (kind === 'item') return runPageScript(host, await findItem(host), code, waitTime)
  // Takes the first direct child of the main frame; other iframes and nested ones are not tried.
  const frame = iframe ? host.tabs.page.mainFrame().childFrames()[0] : host.tabs.page.mainFrame()
  if (!frame) throw new Error('页面上没有 iframe')
  return runPageScript(host, frame, code, waitTime)
}

type Scripts = Pick<FlowStep, 'beforeJS' | 'beforeJSWaitTime' | 'afterJS' | 'afterJSWaitTime'>

/** The script before or after a step or a field. Its failure is only a warning. */
export async function runSideScript(
  host: StepHost,
  side: 'beforeJS' | 'afterJS',
  scripts: Scripts,
  title: string,
  element: ElementResult | null,
): Promise<void> {
  if (!scripts[side].trim()) return
  await host.attempt(`${title}（${side === 'beforeJS' ? '执行前' : '执行后'}的脚本）`, async () => {
    // A click may have led away from its element.
    const target = element && (await isThere(element)) ? element : host.tabs.page.mainFrame()
    // The side also names its time limit: "beforeJS" reads `beforeJSWaitTime`.
    await runPageScript(host, target, scripts[side], scripts[`${side}WaitTime`])
  })
}
