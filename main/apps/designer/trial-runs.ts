import type { Dialog } from 'playwright-core'
import type { TrialRequest } from '../../../common/apps/designer-messages'
import { linesOf } from '../../../common/apps/flow-steps'
import type { FlowStep, StepField } from '../../../common/apps/step-kinds'
import { ConditionClass, LoopType, OptionType } from '../../../common/apps/task-document'
import {
  type ElementAddress,
  firstItemOf,
  markedElement,
  readTrial,
  type Trial,
} from '../../../common/apps/trial-target'
import { testBranch } from '../../../platform/executor/flow/conditions'
import { LocalFiles } from '../../../platform/executor/flow/local-files'
import { evaluateCode } from '../../../platform/executor/flow/scripts'
import { actionOf } from '../../../platform/executor/flow/step-actions'
import { resolveText } from '../../../platform/executor/flow/texts'
import type { EngineState } from '../browser/engine-state'
import type { PlaywrightEngine } from '../browser/playwright-engine'
import { NOT_THERE, TrialHost } from './trial-host'

const VERDICTS: readonly number[] = [ConditionClass.JAVASCRIPT_RESULT, ConditionClass.LOOP_ITEM_JAVASCRIPT_RESULT]

/** Shows or carries out one step in the designer's Chrome, as a run would. */
export class TrialRun {
  readonly step: FlowStep
  private readonly trial: Trial
  private readonly host: TrialHost

  constructor(
    private readonly engine: PlaywrightEngine,
    private readonly state: EngineState,
    request: Pick<TrialRequest, 'node' | 'parentNode'>,
  ) {
    this.trial = readTrial(request)
    this.step = withoutTimes(this.trial.step)
    this.host = new TrialHost(engine, state, new LocalFiles(new Set(this.step.value.split('\n')), true))
  }

  /** Brings the step's element into view. Of a condition with a script it answers whether it holds. */
  async mark(): Promise<TrialRequest['result']> {
    const { step, host } = this
    const element = markedElement(this.trial)
    if (element && !(await this.find(element))) host.warn(NOT_THERE)
    if (step.option === OptionType.LOOP && step.loopType === LoopType.JAVASCRIPT_RESULT)
      await host.attempt(step.title, () => evaluateCode(host, 'page', step))
    if (step.option !== OptionType.CONDITION_BRANCH || !VERDICTS.includes(step.class)) return undefined
    await this.enterLoop()
    const holds = await host.attempt(step.title, () => testBranch(host, step))
    return holds === undefined ? -1 : holds ? 1 : 0
  }

  async run(): Promise<void> {
    const { step, host, state } = this
    const { context } = state.chrome
    const answer = (dialog: Dialog) => (step.alertHandleType === 1 ? dialog.accept() : dialog.dismiss()).catch(() => {})
    await this.enterLoop()
    // Otherwise the user answers.
    if (step.alertHandleType > 0) context.on('dialog', answer)
    await host.attempt(step.title, async () => actionOf(step)(host, step, { runSteps: async () => {} }))
    context.off('dialog', answer)
  }

  /** What the user should know of how it went. */
  get complaints(): readonly string[] {
    return this.host.complaints
  }

  private async find({ xpath, others = [], iframe }: ElementAddress): Promise<boolean> {
    for (const path of [xpath, ...others])
      if (await this.engine.findElementAcrossAllWindows({ xpath: path, iframe })) return true
    return false
  }

  private async enterLoop(): Promise<void> {
    const { host } = this
    const { loop } = this.trial
    if (!loop) return
    const { xpath, iframe } = firstItemOf(loop) ?? { xpath: '', iframe: false }
    const place = { page: host.tabs.page, xpath: await resolveText(xpath, host), iframe }
    const isOverTexts = loop.loopType === LoopType.TEXT_LIST || loop.loopType === LoopType.URL_LIST
    const [text = ''] = isOverTexts ? linesOf(await resolveText(loop.textList, host)) : []
    host.item = isOverTexts ? { ...place, text, authorsLines: loop.textList } : place
  }
}

const NO_SCRIPT_LIMITS = { beforeJSWaitTime: 0, afterJSWaitTime: 0 }

/** The limits that a run sets for scripts and pages don't count while the user looks on. */
const withoutTimes = (step: FlowStep): FlowStep => ({
  ...step,
  ...NO_SCRIPT_LIMITS,
  waitTime: 0,
  params: step.params.map((field): StepField => ({ ...field, ...NO_SCRIPT_LIMITS, JSWaitTime: 0 })),
})
