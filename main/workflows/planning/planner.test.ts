/*
 * Runs the planner against small made-up app catalogs and checks the plans that come out. The
 * helpers at the top build manifests, and plan opens a fresh catalog for each call, so no case
 * sees another's apps. The cases cover how one app receives addresses, how two apps are chained,
 * how an open question is answered, and how a model's choice is accepted or refused.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { ParamMapping } from '../../../common/workflows/app-manifest'
import { manifestWith, openPartners } from '../testing'
import { WorkflowPlannerService, type WorkflowPlanRequest } from './workflow-planner'

// Restores the real timers even when a test fails midway, so that the faked setTimeout can't leak
// into the next one.
afterEach(() => vi.useRealTimers())

const [A, B, C] = ['https://a.example', 'https://b.example', 'https://c.example']
const batchOf = (maxItems?: number) =>
  manifestWith({ required: ['urls'] }, { batch: { supported: true, itemsParam: 'urls', maxItems } })
/**
 * The defaults come before the spread, so a case states only the members that matter to it.
 */
const mapped = (mapping: Partial<ParamMapping>) =>
  manifestWith(
    { optional: ['q'] },
    { orchestration: { param_mapping: [{ from: '', downstream_param: 'q', ...mapping }] } },
  )
const FIRST = manifestWith({ optional: ['url'], outputs: ['items'] })

async function plan(apps: Record<string, unknown>, goal: string, more: Partial<WorkflowPlanRequest> = {}) {
  const planner = new WorkflowPlannerService((await openPartners(apps)).catalog)
  return planner.planWithDisambiguation({ wkpCode: 'W1', goal, ...more })
}

// With a limit of 2, three addresses are split into [A, B] and [C], one run each; without a limit
// they go into a single run. An input for one address gets a run per address, and an app without
// an address input gets none.
it.each([
  [batchOf(2), [A, B, C], 'for_each_app_run', { urls: [[A, B], [C]] }],
  [batchOf(), [A, B, C], 'app_run', { urls: [A, B, C] }],
  [manifestWith({ required: ['url'] }), [A, B], 'for_each_app_run', { url: [A, B] }],
  [manifestWith({ optional: ['url', 'page'] }), [A], 'app_run', { url: A, page: 'default page' }],
  [manifestWith(), [A], 'app_run', {}],
])("gives one app the goal's addresses as it takes them (%#)", async (manifest, urls, type, runParams) => {
  const { steps, confidence } = await plan({ shop: manifest }, `shop ${urls.join(' ')}`)
  expect([confidence, steps.map(step => [step.type, step.runParams])]).toEqual(['high', [[type, runParams]]])
})

// The undefined cases have a mapping that must not bind: it names another app, asks for batch on
// an input that isn't the batch input, or reads an output the first app lacks. Then a single step
// is left, with no question.
it.each([
  [manifestWith({ required: ['item_id'] }), { fromPath: 'outputs.items[]', toParam: 'item_id', mode: 'for_each' }],
  [batchOf(), { fromPath: 'outputs.items[].url', toParam: 'urls', mode: 'batch' }],
  [mapped({ from: 'first.result.items[].name' }), { fromPath: 'outputs.items[].name', mode: 'for_each' }],
  [mapped({ from: 'outputs.items', from_app: 'first' }), { fromPath: 'outputs.items', mode: 'single' }],
  [mapped({ from: 'items', from_app: 'another' }), undefined],
  [mapped({ from: 'items', mode: 'batch' }), undefined],
  [mapped({ from: 'rows' }), undefined],
])('chains two apps only by their contracts (%#)', async (second, binding) => {
  const { steps, bindings, openQuestions } = await plan({ first: FIRST, second }, 'first then second')
  expect(bindings).toMatchObject(binding ? [binding] : [])
  expect([steps.length, openQuestions]).toEqual([binding ? 2 : 1, []])
})

// An answer is keyed by app code and input name, here "first.url". Planning the same request twice
// must give the same planId.
it('asks for the address that a chain would replace by an example, until it is answered', async () => {
  const planner = new WorkflowPlannerService((await openPartners({ first: FIRST, second: batchOf() })).catalog)
  const request = { wkpCode: 'W1', goal: `first ${A} then second` }
  const open = planner.plan(request)
  expect(open).toMatchObject({ confidence: 'medium', openQuestions: [{ id: 'first.url', targetStepId: 'step_1' }] })
  expect(() => planner.toDefinition(open)).toThrow('工作流仍有缺失参数：url')
  expect(planner.plan(request).planId).toBe(open.planId)
  const answered = planner.plan({ ...request, answers: { 'first.url': A } })
  expect(planner.toDefinition(answered).steps[0]?.runParams).toEqual({ url: A })
})

// In turn: text around the object is ignored and a code given twice counts once; a pair that can't
// be chained is refused; a broken json block isn't made up for by a good object after it; and a
// model that never answers runs into the time limit.
it.each([
  ['So: {"appCodes":["two"],"steps":[{"appCode":"two"}],"rationale":"更合适"}', 'two', 'LLM 消歧选择：更合适。'],
  ['{"appCodes":["two","one"]}', 'one', '已回退规则规划。'],
  ['```json\n{no}\n``` {"appCodes":["two"]}', 'one', '已回退规则规划。'],
  [undefined, 'one', '已回退规则规划。'],
])('lets the model choose between equal apps, and gets %s', async (answer, appCode, note) => {
  const app = manifestWith({ optional: ['url'] })
  const complete = async () => {
    if (answer) return answer
    // The clock is moved in a microtask because the planner sets its timer only after this call
    // has returned; moved at once, it would pass before there is a timer to fire.
    return new Promise<string>(() => queueMicrotask(() => vi.advanceTimersByTime(30_000)))
  }
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const { steps, rationale, openQuestions } = await plan({ one: app, two: app }, `测试 one ${A}`, {
    planningLlm: { complete },
  })
  expect(steps).toMatchObject([{ appCode }])
  expect(rationale.endsWith(note)).toBe(true)
  // The model's plan for "two" still has to ask for its address, while the rule plan for "one"
  // leaves nothing open.
  expect(openQuestions.map(({ id }) => id)).toEqual(appCode === 'two' ? ['two.url'] : [])
})
