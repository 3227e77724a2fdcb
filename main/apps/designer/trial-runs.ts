import type { Dialog, Page } from 'playwright-core'
import type { TrialRequest } from '../../../common/apps/designer-messages'
import { type FlowStep, linesOf, partOfLine, type StepField } from '../../../common/apps/flow-steps'
import { ConditionClass, CustomCodeMode, LoopType, OptionType } from '../../../common/apps/task-document'
import type { TrialTarget } from '../../../common/apps/trial-target'
import { withScheme } from '../../../common/web-address'
import {
  chooseOption,
  clickElement,
  type ElementResult,
  fillElement,
  findByXPath,
  pointOf,
  splitEnter,
} from '../../../platform/chrome/page-actions'
import { reasonOf } from '../../../platform/chrome/reason-of'
import { log } from '../../logging/product-log'
import type { EngineState } from '../browser/engine-state'
import { type PlaywrightEngine, waitOnMarker } from '../browser/playwright-engine'

const SCRIPT_CONTENT = 9

/** Shows or carries out one node in the designer's Chrome. It collects nothing and writes nothing. */
export class TrialRun {
  private readonly step: FlowStep

  constructor(
    private readonly engine: PlaywrightEngine,
    private readonly state: EngineState,
    private readonly target: TrialTarget,
  ) {
    this.step = target.step
  }

  /** Brings the node's element into view. Of a condition with a script it answers whether it holds. */
  async mark(): Promise<TrialRequest['result']> {
    const { option, loopType, code } = this.step
    const element = await this.findElement()
    if (option === OptionType.LOOP && loopType === LoopType.JAVASCRIPT_RESULT) await this.runOnBody(code)
    if (option !== OptionType.CONDITION_BRANCH) return undefined
    if (this.step.class === ConditionClass.JAVASCRIPT_RESULT) return verdictOf(await this.runOnBody(code))
    if (this.step.class !== ConditionClass.LOOP_ITEM_JAVASCRIPT_RESULT) return undefined
    return verdictOf(await this.engine.executeScript(code, element))
  }

  async run(): Promise<void> {
    const { step, target } = this
    switch (step.option) {
      case OptionType.OPEN_PAGE: {
        const [address = 'about:blank'] = linesOf(step.useLoop ? target.parent.textList : step.links)
        return this.navigate('Navigation error:', page => page.goto(withScheme(address)))
      }
      case OptionType.CLICK_ELEMENT:
        return this.betweenScripts(element => this.click(element))
      case OptionType.MOUSE_MOVE:
        return this.betweenScripts(({ locator, page }) => {
          const point = pointOf(step.xpath)
          return point ? page.mouse.move(point.x, point.y) : locator.hover()
        })
      case OptionType.INPUT_TEXT: {
        const { text, enter } = splitEnter(step.useLoop ? this.loopText() : step.value)
        const filled = await this.withScriptValues(text)
        await waitOnMarker(filled)
        return this.betweenScripts(element => fillElement(element, filled, enter))
      }
      case OptionType.CHANGE_OPTION: {
        const wanted = step.useLoop ? this.loopText() : step.optionValue
        return this.betweenScripts(element => chooseOption(element, step.optionMode, wanted))
      }
      case OptionType.COLLECT_DATA:
        for (const field of step.params) await this.runFieldScripts(field, false)
        return
      case OptionType.SINGLE_PARAM: {
        const field = step.params[step.index]
        return field && this.runFieldScripts(field, field.contentType === SCRIPT_CONTENT)
      }
      case OptionType.CUSTOM_ACTION:
        return this.runCustomAction()
    }
  }

  private async findElement(): Promise<ElementResult | null> {
    const { element } = this.target
    return element && this.engine.findElementAcrossAllWindows(element)
  }

  private async betweenScripts(act: (element: ElementResult) => Promise<unknown>): Promise<void> {
    const element = await this.findElement()
    await this.engine.executeScript(this.step.beforeJS, element)
    if (element) await act(element)
    await this.engine.executeScript(this.step.afterJS, element)
  }

  private async click(element: ElementResult): Promise<void> {
    const { xpath, clickWay, newTab, alertHandleType } = this.step
    const { page } = element
    const point = pointOf(xpath)
    const type = clickWay === 2 ? 'double' : newTab === 1 ? 'newTab' : 'click'
    const answer = (dialog: Dialog) => (alertHandleType === 1 ? dialog.accept() : dialog.dismiss()).catch(() => {})
    // Before the click, which doesn't return while its dialog is open.
    if (alertHandleType > 0) page.once('dialog', answer)
    await this.engine.clickPastPicker(page, () =>
      point ? page.mouse.click(point.x, point.y) : clickElement(element, type),
    )
    page.off('dialog', answer)
  }

  private async runFieldScripts(field: StepField, withOwnScript: boolean): Promise<void> {
    const element = await this.engine.findElementAcrossAllWindows(this.target.elementOf(field))
    if (!element) return
    for (const code of [field.beforeJS, withOwnScript ? field.JS : '', field.afterJS])
      await this.engine.executeScript(code, element)
  }

  private async runCustomAction(): Promise<void> {
    const { codeMode, code, iframe } = this.step
    if (codeMode === CustomCodeMode.RUN_JAVASCRIPT) await this.runOnBody(code)
    if (codeMode === CustomCodeMode.REFRESH_PAGE) await this.navigate('Refresh error:', page => page.reload())
    if (codeMode !== CustomCodeMode.LOOP_ITEM_JAVASCRIPT) return
    const item = await this.engine.findElementAcrossAllWindows({ xpath: this.target.itemXPath, iframe })
    await this.engine.executeScript(code, item)
  }

  private async runOnBody(code: string): Promise<unknown> {
    return this.engine.executeScript(code, await findByXPath(this.state.currentPage, '//body', false))
  }

  /** When the current page fails, the newest one is tried. */
  private async navigate(failure: string, go: (page: Page) => Promise<unknown>): Promise<void> {
    const { state } = this
    try {
      await state.navigate(go)
    } catch {
      state.currentPage = state.pages.at(-1) ?? state.currentPage
      await state.navigate(go).catch(error => log.error(`${failure} ${reasonOf(error)}`))
    }
  }

  private loopText(): string {
    return partOfLine(linesOf(this.target.parent.textList)[0] ?? '', this.step.index)
  }

  private async withScriptValues(text: string): Promise<string> {
    let filled = ''
    // Every second part is a script.
    for (const [position, part] of text.split(/JS\("(.*?)"\)/is).entries())
      filled += position % 2 ? String(await this.engine.executeScript(part)) : part
    return filled
  }
}

const verdictOf = (value: unknown): TrialRequest['result'] => (value === -1 ? -1 : value ? 1 : 0)
