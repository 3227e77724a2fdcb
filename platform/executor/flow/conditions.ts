/*
 * Decides whether a branch of a flow is taken. The branch's `class` picks a test, which looks at
 * the page, at the current loop item or at the result of the branch's own code, and `isTrue` turns
 * its answer into a yes or no. `branchHolds` wraps this in `host.attempt`, so a test without an
 * answer counts as false.
 */
import { isTrue } from '../../../common/apps/flow-steps'
import type { FlowStep } from '../../../common/apps/step-kinds'
import { ConditionClass } from '../../../common/apps/task-document'
import { pageText, visibleText } from '../../chrome/page-actions'
import { findItem, placeOf } from './elements'
import { RunFailure } from './interruptions'
import type { StepHost } from './run-context'
import { evaluateCode } from './scripts'
import { resolveText } from './texts'

type Test = (host: StepHost, branch: FlowStep) => Promise<unknown>

/**
 * Looks once and does not wait, so an element that appears a moment later is not seen. With
 * `fromItem` the path is put below the loop item, but an item without an XPath leaves it to search
 * the whole page.
 */
const hasElement =
  (fromItem: boolean): Test =>
  async (host, { value, iframe }) =>
    (await host.findOnce(await placeOf(host, { xpath: value, iframe, fromItem }))) !== null

const TESTS: Record<number, Test> = {
  [ConditionClass.NONE]: async () => true,
  [ConditionClass.PAGE_CONTAINS_TEXT]: async (host, { value, iframe }) =>
    (await pageText(host.tabs.page, iframe)).includes(await resolveText(value, host)),
  [ConditionClass.PAGE_CONTAINS_ELEMENT]: hasElement(false),
  // An item that carries a text, even an empty one, is tested by that text. Only without one is
  // the element looked up, and that throws when it is gone.
  [ConditionClass.LOOP_ITEM_CONTAINS_TEXT]: async (host, { value }) =>
    (host.item?.text ?? (await visibleText(await findItem(host)))).includes(await resolveText(value, host)),
  [ConditionClass.LOOP_ITEM_CONTAINS_ELEMENT]: hasElement(true),
  [ConditionClass.JAVASCRIPT_RESULT]: (host, branch) => evaluateCode(host, 'page', branch),
  [ConditionClass.COMMAND_RESULT]: (host, branch) => evaluateCode(host, 'command', branch),
  [ConditionClass.LOOP_ITEM_JAVASCRIPT_RESULT]: (host, branch) => evaluateCode(host, 'item', branch),
  [ConditionClass.PYTHON_EVAL]: (host, branch) => evaluateCode(host, 'python', branch),
} satisfies Record<ConditionClass, Test>

export async function testBranch(host: StepHost, branch: FlowStep): Promise<boolean> {
  const test = TESTS[branch.class]
  // `satisfies` covers the known classes, but the number comes with the flow. A plain error would
  // only be a warning.
  if (!test) throw new RunFailure(`不认识的条件类型 ${branch.class}`)
  return isTrue(await test(host, branch))
}

/** A test that fails does not hold. */
export const branchHolds = async (host: StepHost, branch: FlowStep): Promise<boolean> =>
  (await host.attempt(branch.title, () => testBranch(host, branch))) ?? false
