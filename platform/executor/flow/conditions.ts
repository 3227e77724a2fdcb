import { type FlowStep, isTrue } from '../../../common/apps/flow-steps'
import { ConditionClass } from '../../../common/apps/task-document'
import { framesOf } from '../../chrome/page-actions'
import { findItem, findOnce, type Place, placeOf, visibleText } from './elements'
import type { RunContext } from './run-context'
import { evaluateCode } from './scripts'
import { resolveText } from './texts'

type Test = (run: RunContext, branch: FlowStep) => Promise<unknown>

const hasElement =
  (fromItem: boolean): Test =>
  async (run, { value, iframe }) =>
    (await findOnce(await placeOf(run, value, iframe, fromItem))) !== null

const TESTS: Record<number, Test> = {
  [ConditionClass.NONE]: async () => true,
  [ConditionClass.PAGE_CONTAINS_TEXT]: async (run, { value, iframe }) =>
    (await pageText({ page: run.page, iframe })).includes(await resolveText(value, run)),
  [ConditionClass.PAGE_CONTAINS_ELEMENT]: hasElement(false),
  [ConditionClass.LOOP_ITEM_CONTAINS_TEXT]: async (run, { value }) =>
    (run.item?.text ?? (await visibleText(await findItem(run)))).includes(await resolveText(value, run)),
  [ConditionClass.LOOP_ITEM_CONTAINS_ELEMENT]: hasElement(true),
  [ConditionClass.JAVASCRIPT_RESULT]: (run, branch) => evaluateCode(run, 'page', branch),
  [ConditionClass.COMMAND_RESULT]: (run, branch) => evaluateCode(run, 'command', branch),
  [ConditionClass.LOOP_ITEM_JAVASCRIPT_RESULT]: (run, branch) => evaluateCode(run, 'item', branch),
  [ConditionClass.PYTHON_EVAL]: (run, branch) => evaluateCode(run, 'python', branch),
} satisfies Record<ConditionClass, Test>

/** A test that fails does not hold. */
export async function branchHolds(run: RunContext, branch: FlowStep): Promise<boolean> {
  const test = TESTS[branch.class] ?? (() => Promise.reject(new Error(`不认识的条件类型 ${branch.class}`)))
  return isTrue(await run.attempt(branch.title, () => test(run, branch)))
}

export async function pageText({ page, iframe }: Omit<Place, 'xpath'>): Promise<string> {
  const texts = framesOf(page, iframe).map(frame => frame.evaluate('document.body?.innerText').catch(() => ''))
  return (await Promise.all(texts)).join('\n')
}
