import type { Page } from 'playwright-core'
import type { ElementResult } from '../../../platform/chrome/page-actions'
import { reasonOf } from '../../../platform/chrome/reason-of'
import type { LocalFiles } from '../../../platform/executor/flow/local-files'
import {
  type LoopItem,
  MissingElement,
  type Place,
  type RunContext,
  type StepHost,
} from '../../../platform/executor/flow/run-context'
import type { StepTabs } from '../../../platform/executor/flow/tabs'
import { log } from '../../logging/product-log'
import type { EngineState } from '../browser/engine-state'
import type { PlaywrightEngine } from '../browser/playwright-engine'

export const NOT_THERE = '网页上找不到这一步的元素。请确认打开的是这一步要用的网页，或者重新选择元素'

/** Lets a step work in the designer's Chrome. It collects nothing, writes nothing and waits for nothing. */
export class TrialHost implements StepHost {
  /** Of the loop around the step, the first item stands in for all. */
  item?: LoopItem
  readonly values = new Map<string, unknown>()
  readonly foundUnder = new Map<string, string>()
  readonly absentParts = new Map<string, string>()
  /** What the user should know of the trial. */
  readonly complaints: string[] = []
  readonly tabs: StepTabs

  constructor(
    private readonly engine: PlaywrightEngine,
    state: EngineState,
    /** The editor opens only the account's own apps. */
    readonly localFiles: LocalFiles,
  ) {
    this.tabs = new TrialTabs(state)
  }

  get run(): RunContext {
    throw new Error('这一步只有在运行整个应用时才会执行')
  }

  /** The user may have gone on to another tab since the step was picked. */
  findOnce(place: Place): Promise<ElementResult | null> {
    return this.engine.findElementAcrossAllWindows(place)
  }

  lookFor<Found>(look: () => Promise<Found | null>): Promise<Found | null> {
    return look()
  }

  /** Only a run knows fields and Python. */
  async valueOf({ text }: { text: string }): Promise<unknown> {
    return text
  }

  async attempt<Value>(what: string, work: () => Promise<Value>): Promise<Value | undefined> {
    try {
      return await work()
    } catch (error) {
      log.warn(`[designer] trial run, ${what}: ${reasonOf(error)}`)
      this.warn(error instanceof MissingElement ? NOT_THERE : reasonOf(error))
      return undefined
    }
  }

  addRow(): void {}

  log(line: string): void {
    log.info(`[designer] ${line}`)
  }

  warn(text: string): void {
    this.complaints.push(text)
  }

  async wait(): Promise<void> {}
}

class TrialTabs implements StepTabs {
  constructor(private readonly state: EngineState) {}

  get page(): Page {
    return this.state.currentPage
  }

  get address(): string {
    return this.page.url()
  }

  visit(address: string): Promise<void> {
    return this.navigate('Navigation error:', page => page.goto(address))
  }

  async refuse(_address: string, reason: string): Promise<void> {
    throw new Error(reason)
  }

  reload(): Promise<void> {
    return this.navigate('Refresh error:', page => page.reload())
  }

  follow(act: () => Promise<void>): Promise<void> {
    return act()
  }

  async downloadsFinished(): Promise<void> {}

  /** When the current page fails, the newest one is tried. */
  private async navigate(failure: string, go: (page: Page) => Promise<unknown>): Promise<void> {
    const { state } = this
    try {
      await state.navigate(go)
    } catch {
      state.currentPage = state.pages.at(-1) ?? state.currentPage
      await state.navigate(go).catch(error => {
        throw new Error(`${failure} ${reasonOf(error)}`)
      })
    }
  }
}
