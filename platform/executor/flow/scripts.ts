import type { Frame } from 'playwright-core'
import type { FlowStep } from '../../../common/apps/flow-steps'
import { type ElementResult, runScript } from '../../chrome/page-actions'
import { runCommand } from './commands'
import { findItem } from './elements'
import { within } from './interruptions'
import type { RunContext } from './run-context'

export type CodeKind = 'page' | 'item' | 'command' | 'python'

export const runPageScript = (
  run: RunContext,
  target: ElementResult | Frame,
  code: string,
  seconds: number,
): Promise<unknown> => within(seconds, runScript(target, code, run.fields))

/** The value of a node's code. */
export async function evaluateCode(
  run: RunContext,
  kind: CodeKind,
  { code, waitTime, iframe }: Pick<FlowStep, 'code' | 'waitTime' | 'iframe'>,
): Promise<unknown> {
  if (kind === 'command') return runCommand(run, code, waitTime)
  if (kind === 'python') return run.python.evaluate(code, waitTime)
  if (kind === 'item') return runPageScript(run, await findItem(run), code, waitTime)
  const frame = iframe ? run.page.mainFrame().childFrames()[0] : run.page.mainFrame()
  if (!frame) throw new Error('页面上没有 iframe')
  return runPageScript(run, frame, code, waitTime)
}

type Scripts = Pick<FlowStep, 'beforeJS' | 'beforeJSWaitTime' | 'afterJS' | 'afterJSWaitTime'>

/** The script before or after a step or a field. Its failure is only a warning. */
export async function runSideScript(
  run: RunContext,
  side: 'beforeJS' | 'afterJS',
  scripts: Scripts,
  title: string,
  element: ElementResult | null,
): Promise<void> {
  if (!scripts[side].trim()) return
  await run.attempt(`${title}（${side === 'beforeJS' ? '执行前' : '执行后'}的脚本）`, async () => {
    // A click may have led away from its element.
    const isThere = element && (await element.locator.count().catch(() => 0)) > 0
    await runPageScript(run, isThere ? element : run.page.mainFrame(), scripts[side], scripts[`${side}WaitTime`])
  })
}
